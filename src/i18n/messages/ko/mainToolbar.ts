/**
 * Holds the Korean label of the toolbar's new chat button.
 */
export default {
  'mainToolbar.newChat': '새 채팅',
};
