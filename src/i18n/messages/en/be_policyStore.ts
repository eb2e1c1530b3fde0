/**
 * Reports a policy that is locked by management or cannot be read.
 */
export default {
  'be_policyStore.managedPolicyUserCannotChange': 'This policy is managed. You cannot change it.',
  'be_policyStore.invalidAdminPolicy': 'The policy of your administrator cannot be read',
};
