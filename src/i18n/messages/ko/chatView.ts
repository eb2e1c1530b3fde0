/**
 * Explains in Korean why a message could not be queued or delivered. The reason texts are full
 * sentences, made to follow the count in {reasonLabel}. Attachments, commands and overlong text
 * cannot wait in the queue, so those messages offer {shortcut}, which interrupts the agent.
 */
export default {
  'chatView.queueFlushFailMessage': '에이전트가 아직 받지 못한 대기 메시지: {count}개. {reasonLabel}',
  'chatView.queueFlushFailReasonFull': '다음 단계를 기다리는 메시지가 이미 너무 많습니다.',
  'chatView.queueFlushFailReasonNoTurn': '작업이 방금 끝났습니다.',
  'chatView.queueFlushFailReasonTooLong': '합친 메시지가 너무 깁니다.',
  'chatView.paneLabel': '채팅',
  'chatView.cannotQueueAttachments':
    '이미지나 리소스가 첨부된 메시지는 대기열에 넣을 수 없습니다. {shortcut} 키를 누르면 에이전트를 중단하고 바로 보냅니다.',
  'chatView.cannotQueueCommand':
    '명령은 대기열에 넣을 수 없습니다. {shortcut} 키를 누르면 에이전트를 중단하고 바로 실행합니다.',
  'chatView.cannotQueueLong':
    '대기열에는 {max}자까지만 넣을 수 있습니다. {shortcut} 키를 누르면 에이전트를 중단하고 바로 보냅니다.',
  'chatView.queueFull': '이미 메시지 {max}개가 대기 중입니다.',
  'chatView.sessionUnknown':
    '여기에 열린 대화를 읽지 못했습니다. 어떤 대화인지 확인될 때까지 아무것도 보내지 않습니다.',
  'chatView.sessionRetry': '다시 읽기',
};
