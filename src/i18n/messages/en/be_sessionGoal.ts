/**
 * Explains to the model how to set and steer a goal. The status words complete, pause and resume
 * are literal values inside the sentence, so they stay untranslated. A new goal replaces the
 * previous one.
 */
export default {
  'be_sessionGoal.goalDesc':
    'What is to be reached, so that it can be told when it is. It replaces the goal of before.',
  'be_sessionGoal.statusDesc':
    'complete when the goal is reached and you have checked it, pause to wait for the user, resume to go on.',
  'be_sessionGoal.toolDescription':
    'Set or steer the goal of this conversation. While a goal runs, you are given further turns to work on it. Set one only when the user asks for work towards a goal.',
};
