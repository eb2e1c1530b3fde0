export default {
  'subscriptionProvidersSection.statusChecking': 'Checking the subscription…',
  'subscriptionProvidersSection.chatgptPlanInUse': 'Subscription',
  'subscriptionProvidersSection.chatgptPlanManageUsage': 'Manage usage',
};
