export default {
  'subscriptionProvidersSection.statusChecking': '구독을 확인하는 중…',
};
