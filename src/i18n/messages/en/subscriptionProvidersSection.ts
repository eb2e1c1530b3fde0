/**
 * Status lines for subscriptions that run through a local program. They cover the setup, where the
 * program is not chosen, installed, checked or startable, then a sign-in pending by code or in the
 * browser, and the plan in use.
 */
export default {
  'subscriptionProvidersSection.statusChecking': 'Checking the subscription…',
  'subscriptionProvidersSection.chatgptPlanInUse': 'Subscription',
  'subscriptionProvidersSection.chatgptPlanManageUsage': 'Manage usage',
  'subscriptionProvidersSection.statusRuntimeUnavailable': 'The program could not be started',
  'subscriptionProvidersSection.statusCliNotFound': 'Not installed on this computer',
  'subscriptionProvidersSection.statusRuntimeNotConfigured': 'Choose the program first',
  'subscriptionProvidersSection.statusRuntimeUnverified': 'The program has not been checked yet',
  'subscriptionProvidersSection.statusDeviceCodePending': 'Waiting for the code',
  'subscriptionProvidersSection.statusBrowserPending': 'Waiting for the sign-in in your browser',
};
