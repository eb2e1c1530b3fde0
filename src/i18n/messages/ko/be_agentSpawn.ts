/**
 * Korean tool and parameter descriptions that teach the model to delegate work. A sub-agent cannot
 * see the conversation, so the instructions must carry the whole task, or the reply when resumeId
 * continues a waiting one. Background runs let the caller go on at once, and agent_status gives
 * progress and results later. Names such as agent_list stay untranslated because the model must
 * use them literally.
 */
export default {
  'be_agentSpawn.agentDescription':
    'agent_list에 나온 에이전트 프로필 이름입니다. 프로필의 지침, 도구, 모델이 적용됩니다.',
  'be_agentSpawn.backgroundDescription':
    'true이면 하위 에이전트가 작업하는 동안 바로 다음으로 넘어갑니다. 끝나면 보고하며, 진행 상황은 agent_status로 확인합니다.',
  'be_agentSpawn.backgroundStarted':
    '하위 에이전트가 백그라운드에서 작업 중입니다. 진행 상황과 결과는 agent_status로 확인하십시오.',
  'be_agentSpawn.emptySummaryFallback':
    '하위 에이전트가 텍스트 없이 끝났습니다(작업 상태 {taskState}). childSessionId는 {resumeId}입니다.',
  'be_agentSpawn.instructionsDescription':
    '작업 전체 내용입니다. 하위 에이전트는 이 대화를 볼 수 없습니다. resumeId가 있으면 답변이나 다음 지시를 적습니다.',
  'be_agentSpawn.resumeIdDescription': '입력을 기다리는 하위 에이전트를 계속하기 위한 resumeId입니다.',
  'be_agentSpawn.statusRestoredHint':
    '마지막 시작 이후 추적 중인 실행은 없지만, 이 대화의 하위 에이전트 {count}개가 저장되어 있습니다. agent_list에서 볼 수 있습니다.',
  'be_agentSpawn.statusToolDescription':
    '이 대화의 하위 에이전트가 무엇을 하고, 무엇을 기다리며, 무엇을 찾았는지 알려 줍니다.',
  'be_agentSpawn.titleDescription': '사용자에게 작업을 알려 주는 짧은 제목입니다.',
  'be_agentSpawn.toolDescription':
    '범위가 정해진 작업을 새로운 맥락에서 혼자 일하는 하위 에이전트에 맡기고 결과를 받습니다. 많은 자료를 찾거나 동시에 할 수 있는 일에 알맞습니다.',
  'be_agentSpawn.toolsDescription':
    '사용할 수 있는 도구를 제한할 때 그 이름들입니다. 생략하면 현재 대화의 도구를 사용합니다.',
};
