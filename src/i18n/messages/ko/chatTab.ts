/**
 * Names the chat tab in Korean.
 */
export default {
  'chatTab.title': '채팅',
};
