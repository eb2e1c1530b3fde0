export default {
  'be_permissionAudit.restartedTitle': '권한 기록이 손상되었습니다',
  'be_permissionAudit.restartedBody':
    '{date}의 기록을 검증할 수 없어 새 기록을 시작했습니다. 이전 기록은 Qor의 "audit" 폴더에 {file} 파일로 보관했습니다.',
  'be_permissionAudit.emptiedBody': '{date}의 기록이 사라져 새 기록을 시작했습니다. 누군가 삭제했을 수 있습니다.',
};
