/**
 * Messages about a chat that did not proceed as asked: saving, shortening, retrying or a refused
 * send. In the fallback text {to} follows "model" with no space, so a filled value must bring its
 * own leading space, while an empty one leaves "Trying another model…".
 */
export default {
  'useChatState.notSaved':
    'This could not be saved. It is lost when you leave this conversation or close Qor. Check the free space on your disk; the next message saves it too.',
  'useChatState.autoCompactFailed': 'The conversation could not be shortened automatically. The answer goes on.',
  'useChatState.llmStatusFallback': 'Trying another model{to}…',
  'useChatState.llmStatusRetry': 'Trying again ({attempt} of {max})…',
  'useChatState.refusedBusy': 'The agent is still answering. Send this again when it is done.',
  'useChatState.refusedNoGesture': 'Not sent: this took too long. Press Enter again.',
  'useChatState.refusedPaneEnded': 'This page or terminal is closed, and its chat with it.',
  'useChatState.refusedTransition': 'The conversation is just being changed. Try again in a moment.',
  'useChatState.stoppedBeforeStart': 'Stopped before the agent read this message.',
  'useChatState.unknownError': 'The answer failed, and no reason was given.',
};
