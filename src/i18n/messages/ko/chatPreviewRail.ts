export default {
  'chatPreviewRail.sideChat.unavailable': '이 창에서는 사이드 채팅을 사용할 수 없습니다.',
};
