/**
 * Texts for a sub-agent's card: its status, its conversation, which is loaded and may fail to
 * load, and the tool count. summaryLabel is the sentence for one that left no text.
 */
export default {
  'subAgentCard.statusRunning': 'Working',
  'subAgentCard.statusWaiting': 'Waiting for you',
  'subAgentCard.statusDone': 'Done',
  'subAgentCard.statusError': 'Failed',
  'subAgentCard.statusInterrupted': 'Interrupted',
  'subAgentCard.summaryLabel': 'This sub-agent left no text.',
  'subAgentCard.transcriptLoading': 'Loading the conversation…',
  'subAgentCard.transcriptLoadFailed': 'The conversation of this sub-agent could not be loaded.',
  'subAgentCard.toolCalls': 'tool calls: {count}',
};
