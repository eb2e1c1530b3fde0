/**
 * Explains in Korean what was found, repaired, set aside or left unused in the app's own folder,
 * and what the user can do next. Keys ending in Title are short headings for the longer message of
 * the same stem, though secretsUnreadableTitle has no such twin. Placeholders such as {path},
 * {file} and {folder} must keep their spelling, because they are filled by name.
 */
export default {
  'homePrivacy.rootRepaired': '다른 계정이 Qor 폴더를 열 수 있었습니다. 이제 본인만 열 수 있습니다.',
  'homePrivacy.boundaryRepaired':
    '다른 계정이 Qor의 보호된 폴더를 변경할 수 있었습니다. 접근 권한을 복구했으니 설정에서 내용을 확인해 주세요.',
  'homePrivacy.boundaryRepairedTitle': '폴더 접근 권한 복구됨',
  'homePrivacy.runtimeReset':
    '다른 계정이 Qor가 실행하는 프로그램을 변경할 수 있었습니다. 해당 프로그램을 제거했으며 다시 설치합니다.',
  'homePrivacy.configurationPreserved':
    '이전 버전의 설정 파일은 가져오지 않았습니다. {path}에 {file}(으)로 보관했습니다.',
  'homePrivacy.configurationPreservedTitle': '이전 설정 보관됨',
  'homePrivacy.configurationRecovery':
    'Qor 폴더의 변경을 마치지 못했습니다. 그래서 폴더의 파일을 사용하지 않습니다. {folder} 폴더를 옮기고 Qor를 다시 시작한 뒤 필요한 파일을 되돌려 놓으세요.',
  'homePrivacy.contentPending': 'Qor 폴더의 파일이 외부에서 변경되었습니다. 설정에서 검토할 때까지 사용하지 않습니다.',
  'homePrivacy.contentPendingTitle': '검토가 필요한 파일',
  'homePrivacy.contentRefused':
    '다른 계정이 Qor 폴더를 변경할 수 있습니다. 접근 권한을 복구할 때까지 폴더의 파일을 사용하지 않습니다.',
  'homePrivacy.secretsDamaged':
    'API 키 파일이 손상되어 그대로 두었습니다: {path}. 파일을 되돌리거나, 다른 곳으로 옮긴 뒤 키를 다시 입력해 주세요.',
  'homePrivacy.secretsLocked':
    'API 키를 보호하는 키를 열 수 없습니다. 키링의 잠금을 풀거나 {path}의 파일을 되돌린 뒤 Qor를 다시 시작해 주세요.',
  'homePrivacy.secretsUnreadableTitle': 'API 키를 읽을 수 없습니다',
  'homePrivacy.settingsUnreadable':
    '설정 파일이 손상되어 그대로 두었습니다: {path}. 파일을 고치거나 되돌릴 때까지 기본 설정이 적용되며 변경 사항은 저장되지 않습니다.',
  'homePrivacy.settingsUnreadableTitle': '설정을 읽을 수 없습니다',
};
