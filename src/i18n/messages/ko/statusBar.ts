/**
 * Labels the toast buttons and counts the toasts still waiting.
 */
export default {
  'statusBar.toastDetailsAction': '보기',
  'statusBar.toastSuppressAction': '다시 보지 않기',
  'statusBar.toastDismissAriaLabel': '이 알림 닫기',
  'statusBar.toastsWaiting': '{count}개 더 있음',
};
