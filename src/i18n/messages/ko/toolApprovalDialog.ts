/**
 * States in Korean the impact of a tool call awaiting approval, one per kind.
 */
export default {
  'toolApprovalDialog.impactRead': '데이터 읽기',
  'toolApprovalDialog.impactWrite': '파일 또는 데이터 변경',
  'toolApprovalDialog.impactNetwork': '네트워크로 데이터 전송',
  'toolApprovalDialog.impactShell': '이 컴퓨터에서 명령 실행',
  'toolApprovalDialog.impactMeta': '앱 또는 에이전트 설정 변경',
};
