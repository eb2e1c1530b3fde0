/**
 * Labels a shortened tool result in Korean and its loading and expanded states. When the original
 * is gone, the tooltip suggests running the tool again, since the full text cannot be shown.
 */
export default {
  'compactedToolResult.expandButton': '결과 보기',
  'compactedToolResult.collapseButton': '숨기기',
  'compactedToolResult.loading': '불러오는 중…',
  'compactedToolResult.missingTooltip': '컨텍스트를 아끼기 위해 줄인 결과입니다',
  'compactedToolResult.originalLost': '원본이 더 이상 없음',
  'compactedToolResult.originalLostIconTooltip': '전체 결과가 보관되지 않았습니다. 필요하면 도구를 다시 실행하세요.',
  'compactedToolResult.lineCount': '{count}줄',
  'compactedToolResult.displayLimit': '처음 {limit}줄만 표시됩니다',
};
