/**
 * Names the reasoning levels; reasoningLevelOptions builds these keys from rung.key.
 */
export default {
  'reasoningLevel.low': '낮음',
  'reasoningLevel.medium': '보통',
  'reasoningLevel.high': '높음',
  'reasoningLevel.xhigh': '매우 높음',
  'reasoningLevel.max': '최대',
};
