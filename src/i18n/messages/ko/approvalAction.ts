/**
 * Korean descriptions of an action awaiting approval: file actions name their {target}, with
 * separate wording outside the allowed range, and the rest describe a general kind.
 */
export default {
  'approvalAction.writeFile': '{target} 파일 쓰기',
  'approvalAction.editFile': '{target} 파일 편집',
  'approvalAction.readFile': '{target} 파일 읽기',
  'approvalAction.outsideDirectory': '허용 범위 밖의 {target} 읽기',
  'approvalAction.outsideDirectoryWrite': '허용 범위 밖의 {target} 쓰기',
  'approvalAction.read': '데이터 읽기',
  'approvalAction.write': '데이터 변경',
  'approvalAction.network': '네트워크 데이터 전송',
  'approvalAction.shell': '시스템 명령 실행',
  'approvalAction.meta': '앱 또는 에이전트 상태 변경',
};
