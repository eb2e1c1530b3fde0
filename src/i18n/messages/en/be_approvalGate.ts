/**
 * Words the notification for a pending decision; the staged form puts {origin} between action and
 * title.
 */
export default {
  'be_approvalGate.notificationTitle': 'Your decision is needed',
  'be_approvalGate.conversationNotification': '{action} · {title}',
  'be_approvalGate.stagedConversationNotification': '{action} · {origin} · {title}',
};
