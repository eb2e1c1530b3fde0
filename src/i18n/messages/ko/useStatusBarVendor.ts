/**
 * Stands in the status bar when there is no model.
 */
export default {
  'useStatusBarVendor.notConfigured': '모델 없음',
};
