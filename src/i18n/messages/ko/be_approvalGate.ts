/**
 * Korean approval notifications; the staged form adds {origin} between action and title.
 */
export default {
  'be_approvalGate.notificationTitle': '결정이 필요합니다',
  'be_approvalGate.conversationNotification': '{action} · {title}',
  'be_approvalGate.stagedConversationNotification': '{action} · {origin} · {title}',
};
