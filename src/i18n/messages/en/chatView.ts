export default {
  'chatView.queueFlushFailMessage': 'Queued messages that the agent could not take yet: {count}. {reasonLabel}',
  'chatView.queueFlushFailReasonFull': 'Too many messages already wait for its next step.',
  'chatView.queueFlushFailReasonNoTurn': 'It had just finished.',
  'chatView.queueFlushFailReasonTooLong': 'Together they are too long.',
};
