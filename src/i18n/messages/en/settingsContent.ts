/**
 * Wording for the settings pages: the save result, where {tab} names what failed to save, a page
 * that does not exist yet, and connection states.
 */
export default {
  'settingsContent.saved': 'Saved',
  'settingsContent.saveErrorMessage': '“{tab}” could not be saved',
  'settingsContent.pageMissing': 'This version of Qor has no page for these settings yet.',
  'settingsContent.stateConnected': 'Connected',
  'settingsContent.statePending': 'Signing in',
  'settingsContent.stateNeedsSetup': 'Not set up',
  'settingsContent.stateAttention': 'Needs attention',
  'settingsContent.stateOff': 'Off',
};
