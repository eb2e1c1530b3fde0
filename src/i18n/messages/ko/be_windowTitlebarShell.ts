/**
 * Labels the window title bar buttons in Korean.
 */
export default {
  'be_windowTitlebarShell.minimize': '최소화',
  'be_windowTitlebarShell.maximize': '최대화',
  'be_windowTitlebarShell.restore': '이전 크기로',
  'be_windowTitlebarShell.close': '닫기',
};
