/**
 * Maps five reasoning levels to display names; the key suffix is the level.
 */
export default {
  'reasoningLevel.low': 'Low',
  'reasoningLevel.medium': 'Medium',
  'reasoningLevel.high': 'High',
  'reasoningLevel.xhigh': 'Very high',
  'reasoningLevel.max': 'Maximum',
};
