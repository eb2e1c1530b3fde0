export default {
  'be_policyStore.managedPolicyUserCannotChange': 'This policy is managed. You cannot change it.',
};
