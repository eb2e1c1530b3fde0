export default {
  'sideChatTarget.label': '이 채팅의 대상',
  'sideChatTarget.remove': '제거',
};
