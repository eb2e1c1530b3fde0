/**
 * Words the list of denied agent actions. freshApproval promises another question before an action
 * is run again.
 */
export default {
  'recentlyDenied.title': '최근 거부된 작업',
  'recentlyDenied.description': '거부된 에이전트 작업입니다. 원하면 다시 실행할 수 있습니다.',
  'recentlyDenied.error': '목록을 읽거나 실행하지 못했습니다.',
  'recentlyDenied.empty': '거부된 작업이 없습니다.',
  'recentlyDenied.rerun': '다시 실행',
  'recentlyDenied.freshApproval': '실행하기 전에 한 번 더 묻습니다.',
  'recentlyDenied.unavailable': '더 이상 실행할 수 없습니다.',
};
