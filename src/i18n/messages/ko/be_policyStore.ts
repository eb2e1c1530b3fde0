export default {
  'be_policyStore.managedPolicyUserCannotChange': '관리되는 정책이므로 변경할 수 없습니다.',
};
