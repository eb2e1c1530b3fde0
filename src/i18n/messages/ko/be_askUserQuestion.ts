/**
 * Korean descriptions that teach the model the question card's arguments. Positions count from 0,
 * so recommending the first of three choices means 0 and the last means 2. Choices may be empty
 * where free text is allowed, and an unanswered question means going on by its best judgement.
 */
export default {
  'be_askUserQuestion.allowFreeTextDesc':
    'true이면 사용자가 선택지 대신 또는 선택지와 함께 답을 직접 입력할 수 있습니다.',
  'be_askUserQuestion.allowMultipleDesc': '여러 선택지를 고를 수 있으면 true입니다.',
  'be_askUserQuestion.altIndicesDesc': '추천 선택지의 좋은 대안이 되는 선택지 위치입니다(0부터).',
  'be_askUserQuestion.choicesDesc':
    '서로 다른 짧은 답을 최대 세 개 적습니다. allowFreeText가 있을 때만 비워 둘 수 있습니다. "기타" 같은 선택지 대신 allowFreeText를 쓰십시오.',
  'be_askUserQuestion.placeholderDesc': '직접 입력란이 비어 있을 때 보이는 안내이며 최대 40자입니다.',
  'be_askUserQuestion.questionItemDesc': '대화의 나머지를 몰라도 이해할 수 있는 분명한 질문 하나입니다.',
  'be_askUserQuestion.questionsDesc': '카드에 담을 질문이며 최대 {max}개입니다. 함께 알아야 할 것은 함께 물으십시오.',
  'be_askUserQuestion.recommendedIndexDesc': '추천하는 선택지의 위치입니다(0부터).',
  'be_askUserQuestion.summaryHintDesc': '요약에서 답을 가리키는 짧은 이름입니다.',
  'be_askUserQuestion.toolDescription':
    '짧은 질문을 카드로 사용자에게 묻고 답을 기다립니다. 사용자가 정해야 하고 다음 작업이 달라지는 결정에만 쓰고, 직접 알아낼 수 있는 것은 묻지 마십시오. 사용자가 답하지 않으면 가장 나은 판단으로 계속하십시오.',
};
