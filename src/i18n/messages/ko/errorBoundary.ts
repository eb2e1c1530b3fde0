/**
 * Tells the user in Korean that a part or the screen failed.
 */
export default {
  'errorBoundary.compactFallback': '이 부분을 표시할 수 없습니다.',
  'errorBoundary.fullFallback': '화면이 작동을 멈췄습니다. 대화와 파일에는 영향이 없습니다.',
  'errorBoundary.retryButton': '다시 시도',
  'errorBoundary.reloadButton': '창 새로 고침',
};
