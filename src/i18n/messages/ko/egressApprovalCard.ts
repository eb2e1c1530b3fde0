/**
 * Words the card that asks whether a connection may be made, for an agent's tool or for a program
 * in a terminal. The terminal and shell variants leave out the tool name and the remarks about the
 * agent or the user's network.
 */
export default {
  'egressApprovalCard.title': '이 연결을 허용할까요?',
  'egressApprovalCard.body': '"{tool}" 도구에서 연결하려는 대상:',
  'egressApprovalCard.terminalBody': '터미널의 프로그램이 연결하려는 대상:',
  'egressApprovalCard.localWarning':
    '내 네트워크의 기기 또는 이 컴퓨터입니다. 에이전트의 접근을 예상하지 못할 수 있습니다.',
  'egressApprovalCard.localWarningShell': '내 네트워크의 기기 또는 이 컴퓨터입니다.',
  'egressApprovalCard.unverifiedWarning': '이 주소가 어디로 이어지는지 알 수 없습니다. 내 네트워크일 수 있습니다.',
  'egressApprovalCard.unverifiedWarningShell': '이 주소가 어디로 이어지는지 알 수 없습니다.',
  'egressApprovalCard.conversation': '대화: {conversation}',
  'egressApprovalCard.revokeHint': '계속 유지되는 허용은 권한 설정에서 취소할 수 있습니다.',
  'egressApprovalCard.revokeHintTerminal': '권한 설정의 터미널 항목에서 취소할 수 있습니다.',
  'egressApprovalCard.invalid': '손상된 연결 요청입니다. 거부만 할 수 있습니다.',
};
