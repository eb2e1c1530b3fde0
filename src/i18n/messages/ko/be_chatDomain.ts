/**
 * Provides Korean wording for exporting, deleting and resuming a conversation. Slots are matched
 * by name, so word order is free: the goal input puts {ceiling} before {round}, while its display
 * line shows {round}/{ceiling}.
 */
export default {
  'be_chatDomain.exportHeading': '# 대화',
  'be_chatDomain.exportSessionLine': '- ID: {sessionId}',
  'be_chatDomain.exportTimeLine': '- 내보낸 시간: {exportedAt}',
  'be_chatDomain.deleteTitle': '‘{title}’ 대화를 삭제할까요?',
  'be_chatDomain.deleteDetail': '대화와 함께 저장된 모든 내용이 삭제됩니다. 되돌릴 수 없습니다.',
  'be_chatDomain.deleteConfirm': '삭제',
  'be_chatDomain.deleteCancel': '취소',
  'be_chatDomain.goalRevivalInput':
    '이 대화의 목표를 향해 계속 작업하세요. 지금은 {ceiling}회 중 {round}회차입니다. 목표를 이루면 완료로 표시하세요. 사용자만 도울 수 있는 일이라면 필요한 것을 말하고 일시 중지하세요.\n\n{goal}',
  'be_chatDomain.goalRevivalDisplay': 'Qor가 목표를 향해 계속 작업합니다({round}/{ceiling}회차)',
};
