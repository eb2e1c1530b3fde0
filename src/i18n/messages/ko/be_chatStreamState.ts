/**
 * Labels numbered answers in Korean and explains a turn in which the model produced nothing.
 */
export default {
  'be_chatStreamState.answerLabel': '답변 {index}',
  'be_chatStreamState.emptyAssistantResponse': '모델이 답변을 내놓지 않았습니다.',
};
