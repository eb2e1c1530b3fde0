/**
 * Labels the window buttons; maximize and restore name opposite actions.
 */
export default {
  'be_windowTitlebarShell.minimize': 'Minimize',
  'be_windowTitlebarShell.maximize': 'Maximize',
  'be_windowTitlebarShell.restore': 'Restore',
  'be_windowTitlebarShell.close': 'Close',
};
