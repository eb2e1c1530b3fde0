/**
 * Shows a loaded skill by {name}, as a short label or a full sentence.
 */
export default {
  'skillBadge.loadedLabel': 'Skill: {name}',
  'skillBadge.loadedFallback': 'The agent has loaded the skill {name}.',
};
