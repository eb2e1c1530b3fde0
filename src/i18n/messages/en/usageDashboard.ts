/**
 * Texts for the usage tables, grouped by provider or model, plus subscription usage. Loading,
 * failure and no usage are worded apart, so an error does not look like zero.
 */
export default {
  'usageDashboard.loading': 'Reading the usage…',
  'usageDashboard.loadError': 'The usage could not be read.',
  'usageDashboard.noData': 'No usage yet.',
  'usageDashboard.perVendor': 'By provider',
  'usageDashboard.perModel': 'By model',
  'usageDashboard.colVendor': 'Provider',
  'usageDashboard.colModel': 'Model',
  'usageDashboard.colTokens': 'Tokens',
  'usageDashboard.subscriptionUsageTitle': 'On your subscriptions',
  'usageDashboard.subscriptionRuntime': 'Subscription',
};
