/**
 * Gives the model two hints about skills; {skills} takes the fitting ones.
 */
export default {
  'be_subagentRunner.modeSkillsLoadHint': 'Load a skill with skill_load before you do what it is for.',
  'be_subagentRunner.modeSkillsRecommendation': 'Skills that fit this way of working: {skills}',
};
