/**
 * Words a website's permission request in Korean. The permission names are bare nouns so they can
 * be listed in {permissions}; a camera request reads "{origin}에서 다음 권한을 요청합니다: 카메라".
 */
export default {
  'browserWorkspace.title': '웹 페이지',
  'browserWorkspace.permissionPrompt.title': '사이트 권한',
  'browserWorkspace.permissionPrompt.message': '{origin}에서 다음 권한을 요청합니다: {permissions}',
  'browserWorkspace.permissionPrompt.block': '차단',
  'browserWorkspace.permissionPrompt.allowOnce': '이번만 허용',
  'browserWorkspace.permission.camera': '카메라',
  'browserWorkspace.permission.microphone': '마이크',
  'browserWorkspace.permission.geolocation': '위치',
  'browserWorkspace.permission.notifications': '알림',
  'browserWorkspace.permission.fullscreen': '전체 화면',
};
