/**
 * Covers the side chat, project folder picking and file preview errors in Korean. The
 * changedMeanwhile text says a message was not sent because another conversation had been opened.
 */
export default {
  'chatPreviewRail.pickRootTitle': '프로젝트 폴더 선택',
  'chatPreviewRail.sideChat.changedMeanwhile': '전송되지 않음: 그사이 다른 대화가 열렸습니다.',
  'chatPreviewRail.sideChat.empty': '여기서 따로 질문해 보세요. 기본 대화에는 표시되지 않습니다.',
  'chatPreviewRail.sideChat.label': '사이드 채팅',
  'chatPreviewRail.sideChat.new': '새 사이드 채팅',
  'chatPreviewRail.sideChat.unavailable': '이 창에서는 사이드 채팅을 사용할 수 없습니다.',
  'chatPreviewRail.removeRootCleanupPending': '남은 항목을 정리하는 중입니다.',
  'chatPreviewRail.fileErrorTooLarge': '파일이 너무 커서 미리 볼 수 없습니다.',
};
