/**
 * Repeats the button labels of be_windowTitlebarShell under keys of its own.
 */
export default {
  'customTitleBar.minimize': 'Minimize',
  'customTitleBar.maximize': 'Maximize',
  'customTitleBar.restore': 'Restore',
  'customTitleBar.close': 'Close',
};
