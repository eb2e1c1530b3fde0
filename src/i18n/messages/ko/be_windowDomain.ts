/**
 * Gives an HTML preview window its default Korean title.
 */
export default {
  'be_windowDomain.htmlPreviewDefaultTitle': 'HTML 미리보기',
};
