/**
 * Takes the place of a model name when none is configured.
 */
export default {
  'useStatusBarVendor.notConfigured': 'No model',
};
