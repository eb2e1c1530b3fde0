export default {
  'be_conversationLoop.generateTextSystemPrompt':
    '요청받은 글 하나만 작성합니다. 머리말이나 설명 없이 그 글만 답하세요.',
};
