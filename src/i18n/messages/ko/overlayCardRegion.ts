/**
 * Labels the buttons and states of overlay cards. later postpones a suggestion while never
 * declines it for good, so the two wordings must not blur.
 */
export default {
  'overlayCardRegion.viewResult': '결과 보기',
  'overlayCardRegion.confirm': '계속',
  'overlayCardRegion.continueInNewConversation': '새 채팅에서 계속',
  'overlayCardRegion.later': '나중에',
  'overlayCardRegion.never': '다시 제안하지 않기',
  'overlayCardRegion.running': '실행 중',
  'overlayCardRegion.previous': '이전 카드',
  'overlayCardRegion.next': '다음 카드',
  'overlayCardRegion.expand': '전체 내용 보기',
  'overlayCardRegion.collapse': '간단히 보기',
  'overlayCardRegion.dismiss': '닫기',
};
