/**
 * Points to the bad {field} in {path} that blocks provider settings.
 */
export default {
  'providerSettingsError.title': '모델 제공자 설정을 사용할 수 없음',
  'providerSettingsError.detail':
    '{path}의 "{field}" 값이 올바르지 않습니다. 값을 수정하거나 삭제한 뒤 Qor를 다시 시작해 주세요.',
};
