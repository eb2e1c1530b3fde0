export default {
  'chatView.queueFlushFailMessage': '에이전트가 아직 받지 못한 대기 메시지: {count}개. {reasonLabel}',
  'chatView.queueFlushFailReasonFull': '다음 단계를 기다리는 메시지가 이미 너무 많습니다.',
  'chatView.queueFlushFailReasonNoTurn': '작업이 방금 끝났습니다.',
  'chatView.queueFlushFailReasonTooLong': '합친 메시지가 너무 깁니다.',
};
