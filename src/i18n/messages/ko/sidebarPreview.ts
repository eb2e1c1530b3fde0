/**
 * Labels a sidebar preview as a local file or something running.
 */
export default {
  'sidebarPreview.localFile': '로컬 파일',
  'sidebarPreview.running': '실행 중',
};
