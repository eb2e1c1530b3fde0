/**
 * Fills the place of a plugin view while it loads, when it is gone, or when views cannot be shown.
 */
export default {
  'be_pluginUiHost.pluginUiLoadingDesc': 'Preparing the plugin…',
  'be_pluginUiHost.pluginViewNotFound':
    'This view is not there any more. Its plugin may have been removed or turned off.',
  'be_pluginUiHost.cardsUnavailable': 'This version of Qor cannot show the views of plugins.',
};
