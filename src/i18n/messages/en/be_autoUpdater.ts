/**
 * Asks before installing an update, warning that the restart interrupts running agents.
 */
export default {
  'be_autoUpdater.installTitle': 'Install version {version}?',
  'be_autoUpdater.installDetail': 'Qor closes and opens again. What an agent is doing now is interrupted.',
  'be_autoUpdater.install': 'Install',
};
