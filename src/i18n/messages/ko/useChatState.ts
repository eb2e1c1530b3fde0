export default {
  'useChatState.autoCompactFailed': '대화를 자동으로 줄이지 못했습니다. 답변은 계속됩니다.',
  'useChatState.llmStatusFallback': '다른 모델로 시도하는 중{to}…',
  'useChatState.llmStatusRetry': '다시 시도하는 중 ({attempt}/{max})…',
  'useChatState.stoppedBeforeStart': '에이전트가 이 메시지를 읽기 전에 중지되었습니다.',
  'useChatState.unknownError': '답변에 실패했으며, 이유는 전달되지 않았습니다.',
};
