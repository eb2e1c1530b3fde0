/**
 * Words the shared states of the settings pages. statePending means a login under way, while
 * stateNeedsSetup means that nothing is set up yet.
 */
export default {
  'settingsContent.saved': '저장됨',
  'settingsContent.saveErrorMessage': '“{tab}” 설정을 저장하지 못했습니다',
  'settingsContent.pageMissing': '이 버전의 Qor에는 아직 이 설정 화면이 없습니다.',
  'settingsContent.stateConnected': '연결됨',
  'settingsContent.statePending': '로그인 중',
  'settingsContent.stateNeedsSetup': '설정 안 됨',
  'settingsContent.stateAttention': '확인 필요',
  'settingsContent.stateOff': '꺼짐',
};
