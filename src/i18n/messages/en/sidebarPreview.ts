/**
 * Labels a sidebar preview as a local file or as running.
 */
export default {
  'sidebarPreview.localFile': 'Local file',
  'sidebarPreview.running': 'Running',
};
