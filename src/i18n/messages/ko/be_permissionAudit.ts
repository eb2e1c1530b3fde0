/**
 * Warns in Korean about the permission record being unwritable, damaged or missing. The folder
 * name "audit" stays in English so that it matches the name on disk.
 */
export default {
  'be_permissionAudit.closedTitle': '에이전트가 도구를 사용할 수 없습니다',
  'be_permissionAudit.closedBody':
    '작업을 기록할 수 없습니다: {reason}. {folder} 폴더를 되돌리거나, 옮겨서 새 기록을 시작한 뒤 Qor를 다시 시작해 주세요.',
  'be_permissionAudit.restartedTitle': '권한 기록이 손상되었습니다',
  'be_permissionAudit.restartedBody':
    '{date}의 기록을 검증할 수 없어 새 기록을 시작했습니다. 이전 기록은 Qor의 "audit" 폴더에 {file} 파일로 보관했습니다.',
  'be_permissionAudit.emptiedBody': '{date}의 기록이 사라져 새 기록을 시작했습니다. 누군가 삭제했을 수 있습니다.',
};
