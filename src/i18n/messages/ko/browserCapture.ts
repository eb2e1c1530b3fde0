/**
 * Labels browser capture choices in Korean: visible area, full page or a dragged area.
 */
export default {
  'browserCapture.capture': '캡처',
  'browserCapture.viewport': '보이는 영역',
  'browserCapture.fullPage': '전체 페이지',
  'browserCapture.area': '영역 선택',
  'browserCapture.areaHint': '드래그하여 영역 캡처 · Esc로 취소',
  'browserCapture.failed': '캡처를 첨부하지 못했습니다. 이미지를 받을 수 있는 대화가 있는지 확인하세요.',
};
