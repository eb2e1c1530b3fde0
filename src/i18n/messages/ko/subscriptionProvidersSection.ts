export default {
  'subscriptionProvidersSection.statusChecking': '구독을 확인하는 중…',
  'subscriptionProvidersSection.chatgptPlanInUse': '구독',
  'subscriptionProvidersSection.chatgptPlanManageUsage': '사용량 관리',
};
