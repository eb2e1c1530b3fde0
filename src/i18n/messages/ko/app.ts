export default {
  'app.bootSettingsUnavailable':
    'Qor가 설정을 읽지 못해 앱을 시작할 수 없습니다. 창을 새로 고치고, 계속되면 Qor를 다시 시작하세요.',
  'app.modelCatalogUnavailable':
    'Qor가 모델 카탈로그를 불러오지 못해 앱을 시작할 수 없습니다. 창을 새로 고치고, 계속되면 Qor를 다시 시작하세요.',
  'app.pluginAuthLoginFailedWithCode': '확장 로그인에 실패했습니다. 코드: {code}. {detail}',
  'app.pluginAuthLoginFailedNoCode': '확장 로그인에 실패했습니다. {detail}',
  'app.pluginAuthLoginFailedNonCorpNetwork':
    '회사 네트워크나 VPN이 필요합니다. 회사 네트워크에 연결한 뒤 다시 시도하세요.',
  'app.pluginAuthLoginFailedGeneric': '확장 페이지를 열어 다시 로그인해 보세요.',
  'app.paneChatUnavailable': '이 터미널이나 페이지는 이 창에서 더 이상 사용할 수 없습니다.',
  'app.surfaceProjectUnknown': '프로젝트 목록을 아직 사용할 수 없어 터미널이나 페이지를 열지 않았습니다.',
  'app.surfaceMoveProjectGone': '해당 프로젝트가 더 이상 열려 있지 않아 터미널이나 페이지를 옮기지 않았습니다.',
  'app.surfaceProjectNotOpen': '이 탭의 프로젝트가 열려 있지 않아 탭을 사이드 패널에 그대로 두었습니다.',
  'app.paneChatOpenFailed': '터미널이나 페이지를 열지 못했습니다. 작업 공간에서 선택해 다시 시도하세요.',
  'app.newPaneNoRoom': '분할 창을 더 놓을 공간이 없습니다. 먼저 하나를 닫으세요.',
};
