/**
 * Korean text for the model about listing profiles and sub-agents; it steers towards resumeId
 * rather than a fresh start of the same task.
 */
export default {
  'be_agentList.existingGuidance':
    '이 대화에서 시작한 하위 에이전트입니다. 이어서 진행할 수 있는 것은 같은 작업을 새로 시작하지 말고 agent_spawn에 resumeId를 넣어 계속하십시오.',
  'be_agentList.toolDescription':
    'agent_spawn으로 작업을 맡길 수 있는 에이전트 프로필과 이 대화에서 시작한 하위 에이전트를 나열합니다.',
};
