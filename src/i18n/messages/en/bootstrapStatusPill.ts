/**
 * Pairs short labels for a status pill with the longer sentences that explain them. pillError and
 * pillFailed read the same but belong to different cases: the start packages as a whole, or single
 * packages, where one failure gives {id} and {error} and several give just {count}.
 */
export default {
  'bootstrapStatusPill.pillInstalling': 'Installing',
  'bootstrapStatusPill.installing': 'Packages are being installed.',
  'bootstrapStatusPill.pillError': 'Install failed',
  'bootstrapStatusPill.bootstrapError': 'The packages for the start could not be installed: {message}',
  'bootstrapStatusPill.pillSkipped': 'Not installed',
  'bootstrapStatusPill.skipped': 'The packages for the start were left out: {reason}',
  'bootstrapStatusPill.pillFailed': 'Install failed',
  'bootstrapStatusPill.singlePluginFailed': '{id} could not be installed: {error}',
  'bootstrapStatusPill.multiplePluginsFailed': '{count} packages could not be installed.',
  'bootstrapStatusPill.pillRetryAriaLabel': 'Try again.',
  'bootstrapStatusPill.dismissNotification': 'Close this notice.',
};
