export default {
  'mainDialog.pluginPickFolderTitle': '{plugin}에서 사용할 폴더 선택',
  'mainDialog.installLocalPluginTitle': '폴더에서 플러그인 설치',
  'mainDialog.installLocalPluginMessage': '플러그인 매니페스트가 있는 폴더를 선택해 주세요.',
  'mainDialog.exportConversationTitle': '대화 내보내기',
  'mainDialog.unauthorizedFrame': '이 작업을 요청할 수 없는 페이지입니다.',
};
