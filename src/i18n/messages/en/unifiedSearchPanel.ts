/**
 * Texts for one search over two sources, memory and conversations. A failed read is worded apart
 * from an empty result, and opening a hit can fail because the conversation was deleted.
 */
export default {
  'unifiedSearchPanel.title': 'Search',
  'unifiedSearchPanel.placeholder': 'Search memory and conversations',
  'unifiedSearchPanel.notes': 'Memory',
  'unifiedSearchPanel.conversations': 'Conversations',
  'unifiedSearchPanel.searching': 'Searching…',
  'unifiedSearchPanel.nothing': 'Nothing found. Try other words.',
  'unifiedSearchPanel.failed': 'The memory of this project could not be read.',
  'unifiedSearchPanel.retry': 'Try again',
  'unifiedSearchPanel.openFailed': 'This conversation could not be opened. It may have been deleted.',
};
