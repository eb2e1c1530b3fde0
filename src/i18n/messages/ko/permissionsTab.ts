/**
 * Words the permission settings and the restart that a changed sandbox needs. The restart text
 * promises that commands run as before until then, so it depends on the sandbox being prepared at
 * start.
 */
export default {
  'permissionsTab.homeFolderRefusedSessionOnly': '홈 폴더에 저장하지 못해 Qor를 닫을 때까지만 적용됩니다.',
  'permissionsTab.osSandboxEnvForced': '환경 변수 {envVar}로 설정되어 있습니다.',
  'permissionsTab.sandboxRestartTitle': '샌드박스 설정을 적용하려면 다시 시작하세요',
  'permissionsTab.sandboxRestartDescription':
    '샌드박스는 Qor가 시작될 때 준비됩니다. 그때까지 명령은 이전처럼 실행됩니다.',
  'permissionsTab.sandboxRestartLater': '나중에',
  'permissionsTab.sandboxRestartNow': '지금 다시 시작',
  'permissionsTab.pageTitle': '권한',
  'permissionsTab.modeInChat': '에이전트가 묻지 않고 할 수 있는 범위는 입력창 아래에서 정합니다.',
};
