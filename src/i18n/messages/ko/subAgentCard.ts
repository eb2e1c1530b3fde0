/**
 * Words the state and transcript of a sub-agent. Despite its name, summaryLabel says that the
 * sub-agent left no text.
 */
export default {
  'subAgentCard.statusRunning': '작업 중',
  'subAgentCard.statusWaiting': '답변 대기 중',
  'subAgentCard.statusDone': '완료',
  'subAgentCard.statusError': '실패',
  'subAgentCard.statusInterrupted': '중단됨',
  'subAgentCard.summaryLabel': '이 하위 에이전트가 남긴 텍스트가 없습니다.',
  'subAgentCard.transcriptLoading': '대화를 불러오는 중…',
  'subAgentCard.transcriptLoadFailed': '이 하위 에이전트의 대화를 불러오지 못했습니다.',
  'subAgentCard.toolCalls': '도구 호출 {count}회',
};
