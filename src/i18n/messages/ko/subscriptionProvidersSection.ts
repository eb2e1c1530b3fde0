/**
 * Words the state of a subscription login. The runtime states differ in what the user can do: the
 * program cannot start, is not installed, has not been chosen or is not checked yet. The pending
 * states wait for a code or a browser.
 */
export default {
  'subscriptionProvidersSection.statusChecking': '구독을 확인하는 중…',
  'subscriptionProvidersSection.chatgptPlanInUse': '구독',
  'subscriptionProvidersSection.chatgptPlanManageUsage': '사용량 관리',
  'subscriptionProvidersSection.statusRuntimeUnavailable': '프로그램을 시작할 수 없습니다',
  'subscriptionProvidersSection.statusCliNotFound': '이 컴퓨터에 설치되지 않음',
  'subscriptionProvidersSection.statusRuntimeNotConfigured': '먼저 프로그램을 선택하세요',
  'subscriptionProvidersSection.statusRuntimeUnverified': '프로그램을 아직 확인하지 않았습니다',
  'subscriptionProvidersSection.statusDeviceCodePending': '코드 입력 대기 중',
  'subscriptionProvidersSection.statusBrowserPending': '브라우저 로그인 대기 중',
};
