export default {
  'app.bootSettingsUnavailable':
    'Qor가 설정을 읽지 못해 앱을 시작할 수 없습니다. 창을 새로 고치고, 계속되면 Qor를 다시 시작하세요.',
  'app.modelCatalogUnavailable':
    'Qor가 모델 카탈로그를 불러오지 못해 앱을 시작할 수 없습니다. 창을 새로 고치고, 계속되면 Qor를 다시 시작하세요.',
};
