export default {
  'be_conversationLoop.generateTextSystemPrompt':
    'You write one text on request. Answer with that text alone, without introduction or remarks.',
};
