/**
 * Labels a side chat's target and invites a first question.
 */
export default {
  'sideChatTarget.label': '이 채팅의 대상',
  'sideChatTarget.remove': '제거',
  'sideChatTarget.empty.browser': '이 페이지에 대해 물어보세요.',
  'sideChatTarget.empty.terminal': '이 터미널에 대해 물어보세요.',
};
