/**
 * Supplies Korean titles and warnings for folder, export and diagnostics dialogs. The export title
 * says that .json can be imported again, so it must stay in step with the import format.
 */
export default {
  'mainDialog.rootIsHomeWarning':
    '홈 폴더입니다. 에이전트가 다른 프로그램의 파일을 포함해 이 안의 모든 내용을 읽을 수 있습니다.',
  'mainDialog.rootHoldsApplicationWarning': 'Qor 자체 폴더가 들어 있습니다. 에이전트는 그 부분을 열 수 없습니다.',
  'mainDialog.pluginPickFolderTitle': '{plugin}에서 사용할 폴더 선택',
  'mainDialog.installLocalPluginTitle': '폴더에서 플러그인 설치',
  'mainDialog.installLocalPluginMessage': '플러그인 매니페스트가 있는 폴더를 선택해 주세요.',
  'mainDialog.exportConversationTitle': '대화 내보내기(.json으로 저장하면 다시 가져올 수 있음)',
  'mainDialog.exportUsageTitle': '사용량 내보내기',
  'mainDialog.saveDiagnosticsTitle': '진단 번들 저장',
  'mainDialog.unauthorizedFrame': '이 작업을 요청할 수 없는 페이지입니다.',
};
