/**
 * Reports installing or removing {target}; the failure texts add {error}, the success texts do
 * not.
 */
export default {
  'useStatusBarInstall.installSuccess': '{target} is installed.',
  'useStatusBarInstall.installFailure': '{target} could not be installed: {error}',
  'useStatusBarInstall.uninstallSuccess': '{target} is removed.',
  'useStatusBarInstall.uninstallFailure': '{target} could not be removed: {error}',
};
