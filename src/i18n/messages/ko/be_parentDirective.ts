/**
 * Guides an agent in Korean when a subagent is not running: start anew, or continue it through
 * resumeId.
 */
export default {
  'be_parentDirective.notResumableGuidance':
    '이 하위 에이전트는 실행 중도 아니고 입력을 기다리지도 않아 더 이상 지시할 수 없습니다. 이미 받은 결과를 사용하거나 새로 시작하십시오.',
  'be_parentDirective.queuedForResumeGuidance':
    '하위 에이전트가 지금은 실행 중이 아닙니다. agent_spawn에 resumeId를 넣어 계속하면 지시를 받습니다.',
};
