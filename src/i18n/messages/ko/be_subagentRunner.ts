/**
 * Recommends skills in Korean for a working mode and says to load them first.
 */
export default {
  'be_subagentRunner.modeSkillsLoadHint': '스킬이 필요한 작업을 하기 전에 skill_load로 불러오십시오.',
  'be_subagentRunner.modeSkillsRecommendation': '이 작업 방식에 맞는 스킬: {skills}',
};
