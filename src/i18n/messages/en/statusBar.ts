/**
 * Wording for notices: show details, suppress, close, and how many still wait.
 */
export default {
  'statusBar.toastDetailsAction': 'Show',
  'statusBar.toastSuppressAction': "Don't show again",
  'statusBar.toastDismissAriaLabel': 'Close this notice',
  'statusBar.toastsWaiting': '{count} more waiting',
};
