/**
 * Answers a request to activate a plugin. Refusals for a missing or unknown id list what is
 * available, where "none" fits an empty list: "Available: none". Limits per turn and per
 * conversation have separate texts.
 */
export default {
  'be_pluginExpansion.activated': 'The plugin {pluginId} is active.',
  'be_pluginExpansion.missingPluginId': 'Name the plugin in "pluginId". Available: {available}',
  'be_pluginExpansion.noneAvailable': 'none',
  'be_pluginExpansion.sessionLimitExceeded':
    'The plugin {pluginId} was not activated: this conversation has reached its limit of {max} requests.',
  'be_pluginExpansion.turnLimitExceeded':
    'The plugin {pluginId} was not activated: this turn has reached its limit of {max} requests.',
  'be_pluginExpansion.unknownPluginId': 'There is no plugin {pluginId}. Available: {available}',
};
