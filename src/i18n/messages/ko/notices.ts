/**
 * Explains that hidden notices stay hidden until they are restored.
 */
export default {
  'notices.showHiddenHint': '다시 보지 않기로 한 알림은 되돌릴 때까지 표시되지 않습니다.',
  'notices.showHiddenAgain': '숨긴 알림 다시 표시',
};
