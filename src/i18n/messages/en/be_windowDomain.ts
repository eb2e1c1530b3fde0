/**
 * Names an HTML preview window when no other title is given.
 */
export default {
  'be_windowDomain.htmlPreviewDefaultTitle': 'HTML preview',
};
