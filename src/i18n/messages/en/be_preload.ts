/**
 * Reports that a plugin action returned something that is not a valid result.
 */
export default {
  'be_preload.invalidPluginActionResult': 'The plugin action gave no valid result.',
};
