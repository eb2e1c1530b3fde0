/**
 * Texts for the web settings: the search engine and its API key, named by {label}. A key is
 * reported as stored or missing, and typing replaces a stored one.
 */
export default {
  'webTab.pageTitle': 'Web',
  'webTab.pageDescription': 'How the agent searches the web, and where web addresses open.',
  'webTab.searchEngineTitle': 'Search engine',
  'webTab.immediateApplyBadge': 'Applies at once',
  'webTab.apiKeyTitle': 'Key for {label}',
  'webTab.apiKeyLabel': '{label} API key',
  'webTab.keySet': 'Stored',
  'webTab.keyNotSet': 'Missing',
  'webTab.deleteButton': 'Remove key',
  'webTab.deleteFailed': 'The key could not be removed.',
  'webTab.replaceKeyPlaceholder': 'Type to replace the stored key',
};
