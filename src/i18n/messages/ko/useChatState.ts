/**
 * Explains chat states, unsaved conversations and refused messages. There is no space before {to}
 * in llmStatusFallback, so a separator has to come with the value. notSaved promises a new attempt
 * with the next message.
 */
export default {
  'useChatState.notSaved':
    '대화를 저장하지 못했습니다. 이 대화를 떠나거나 Qor를 닫으면 이 내용이 사라집니다. 디스크의 남은 공간을 확인하세요. 다음 메시지를 보낼 때 함께 저장됩니다.',
  'useChatState.autoCompactFailed': '대화를 자동으로 줄이지 못했습니다. 답변은 계속됩니다.',
  'useChatState.llmStatusFallback': '다른 모델로 시도하는 중{to}…',
  'useChatState.llmStatusRetry': '다시 시도하는 중 ({attempt}/{max})…',
  'useChatState.refusedBusy': '에이전트가 아직 답변 중입니다. 답변이 끝나면 다시 보내 주세요.',
  'useChatState.refusedNoGesture': '시간이 너무 오래 걸려 전송되지 않았습니다. Enter 키를 다시 눌러 주세요.',
  'useChatState.refusedPaneEnded': '이 페이지 또는 터미널이 닫혀 채팅도 종료되었습니다.',
  'useChatState.refusedTransition': '대화를 전환하는 중입니다. 잠시 후 다시 시도해 주세요.',
  'useChatState.stoppedBeforeStart': '에이전트가 이 메시지를 읽기 전에 중지되었습니다.',
  'useChatState.unknownError': '답변에 실패했으며, 이유는 전달되지 않았습니다.',
};
