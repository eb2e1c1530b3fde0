/**
 * States in Korean that a managed policy is locked or an administrator policy unreadable.
 */
export default {
  'be_policyStore.managedPolicyUserCannotChange': '관리되는 정책이므로 변경할 수 없습니다.',
  'be_policyStore.invalidAdminPolicy': '관리자 정책을 읽을 수 없습니다',
};
