/**
 * Labels a tool result that was shortened to save context. missingTooltip says that it was
 * shortened, while the originalLost texts say that the full result is gone and that running the
 * tool again is the way to get it.
 */
export default {
  'compactedToolResult.expandButton': 'Show result',
  'compactedToolResult.collapseButton': 'Hide',
  'compactedToolResult.loading': 'Loading…',
  'compactedToolResult.missingTooltip': 'This result was shortened to save context',
  'compactedToolResult.originalLost': 'original no longer kept',
  'compactedToolResult.originalLostIconTooltip': 'The full result was not kept. Run the tool again if you need it.',
  'compactedToolResult.lineCount': '{count} lines',
  'compactedToolResult.displayLimit': 'Only the first {limit} lines are shown',
};
