/**
 * Names a loaded skill, as a short label or a sentence.
 */
export default {
  'skillBadge.loadedLabel': '스킬: {name}',
  'skillBadge.loadedFallback': '에이전트가 {name} 스킬을 불러왔습니다.',
};
