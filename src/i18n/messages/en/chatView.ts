/**
 * Explains why a message was not queued, not taken or not sent. queueFlushFailMessage ends in
 * {reasonLabel}, and the three queueFlushFailReason texts are whole sentences for that slot: with
 * a count of 2 it can read "...could not take yet: 2. It had just finished." The cannotQueue texts
 * each offer {shortcut} as the way out, which also stops the agent.
 */
export default {
  'chatView.queueFlushFailMessage': 'Queued messages that the agent could not take yet: {count}. {reasonLabel}',
  'chatView.queueFlushFailReasonFull': 'Too many messages already wait for its next step.',
  'chatView.queueFlushFailReasonNoTurn': 'It had just finished.',
  'chatView.queueFlushFailReasonTooLong': 'Together they are too long.',
  'chatView.paneLabel': 'Chat',
  'chatView.cannotQueueAttachments':
    'A message with images or resources cannot wait in the queue. {shortcut} stops the agent and sends it now.',
  'chatView.cannotQueueCommand': 'A command cannot wait in the queue. {shortcut} stops the agent and runs it now.',
  'chatView.cannotQueueLong':
    'The queue takes messages of up to {max} characters. {shortcut} stops the agent and sends this one now.',
  'chatView.queueFull': '{max} messages are waiting already.',
  'chatView.sessionUnknown': 'The conversation that is open here could not be read. Nothing is sent until it is known.',
  'chatView.sessionRetry': 'Read again',
};
