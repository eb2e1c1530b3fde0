export default {
  'subscriptionProvidersSection.statusChecking': 'Checking the subscription…',
};
