export default {
  'useChatState.autoCompactFailed': 'The conversation could not be shortened automatically. The answer goes on.',
  'useChatState.llmStatusFallback': 'Trying another model{to}…',
  'useChatState.llmStatusRetry': 'Trying again ({attempt} of {max})…',
  'useChatState.stoppedBeforeStart': 'Stopped before the agent read this message.',
  'useChatState.unknownError': 'The answer failed, and no reason was given.',
};
