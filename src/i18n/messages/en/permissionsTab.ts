/**
 * Supplies the English wording for the permissions page: a change that lasts until the app closes
 * because the home folder refused the write, a sandbox setting forced by {envVar}, and the restart
 * prompt that applies a sandbox change.
 */
export default {
  'permissionsTab.homeFolderRefusedSessionOnly':
    'The change holds until Qor is closed: the home folder could not be written.',
  'permissionsTab.osSandboxEnvForced': 'Set by {envVar} in the environment.',
  'permissionsTab.sandboxRestartTitle': 'Restart to apply the sandbox setting',
  'permissionsTab.sandboxRestartDescription':
    'The sandbox is set up when Qor starts. Until then commands run as before.',
  'permissionsTab.sandboxRestartLater': 'Later',
  'permissionsTab.sandboxRestartNow': 'Restart now',
  'permissionsTab.pageTitle': 'Permissions',
  'permissionsTab.modeInChat': 'How much agents may do without asking is chosen below the composer.',
};
