/**
 * Words the checkpoint view; {slicedRangeEnd} counts messages from the start.
 */
export default {
  'viewModeBanner.title': '체크포인트 {compactNum}',
  'viewModeBanner.messageRange': '당시의 처음 메시지 {slicedRangeEnd}개입니다.',
  'viewModeBanner.exitButton': '현재로 돌아가기',
  'viewModeBanner.exitAriaLabel': '체크포인트를 닫고 현재 대화 보기',
};
