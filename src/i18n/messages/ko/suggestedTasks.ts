/**
 * Offers starter tasks, each with a button title and a prompt. The research, fix and plan prompts
 * end in a colon and a space so that the user can add the subject there; the explain prompt is
 * complete.
 */
export default {
  'suggestedTasks.heading': '이렇게 시작해 보세요',
  'suggestedTasks.loading': '제안을 불러오는 중',
  'suggestedTasks.error': '제안을 불러오지 못했습니다.',
  'suggestedTasks.retry': '다시 시도',
  'suggestedTasks.explainTitle': '이 프로젝트 설명하기',
  'suggestedTasks.explainPrompt':
    '이 프로젝트를 살펴보고 구조를 설명해 줘. 어떤 부분으로 이루어져 있고 어떻게 함께 동작하는지, 어디부터 읽으면 좋을지 알려 줘.',
  'suggestedTasks.researchTitle': '웹에서 주제 조사하기',
  'suggestedTasks.researchPrompt': '웹에서 이 주제를 조사하고 여러 출처를 비교해서 링크와 함께 짧게 요약해 줘: ',
  'suggestedTasks.fixTitle': '문제 찾아 고치기',
  'suggestedTasks.fixPrompt': '이 문제의 원인을 찾아 고치고, 해결되었는지 보여 줘: ',
  'suggestedTasks.planTitle': '큰 변경 계획하기',
  'suggestedTasks.planPrompt':
    '바로 시작하지 말고 이 변경을 먼저 계획해 줘. 무엇을 어떤 순서로 바꿔야 하고 무엇이 잘못될 수 있는지 알려 줘: ',
};
