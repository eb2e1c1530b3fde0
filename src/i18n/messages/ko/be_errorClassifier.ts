/**
 * Turns classified model-call failures into Korean sentences, most of which suggest a next step.
 * The unknown case instead exposes the underlying text through {raw}, so its cause is not lost.
 */
export default {
  'be_errorClassifier.invalidApiKey': '제공업체가 API 키를 거부했습니다. 모델 설정에서 키를 확인하세요.',
  'be_errorClassifier.rateLimitExceeded': '제공업체의 요청 한도에 도달했습니다. 잠시 후 다시 시도하세요.',
  'be_errorClassifier.contextLengthExceeded': '이 대화는 모델이 처리하기에 너무 깁니다.',
  'be_errorClassifier.modelNotFound': '제공업체에 없는 모델입니다. 모델 설정에서 다른 모델을 선택하세요.',
  'be_errorClassifier.networkError': '모델에 연결할 수 없습니다. 네트워크 연결과 제공업체 주소를 확인하세요.',
  'be_errorClassifier.answerBrokeOff': '답변 도중 모델과의 연결이 끊어졌습니다.',
  'be_errorClassifier.unknownError': '모델 호출에 실패했습니다: {raw}',
};
