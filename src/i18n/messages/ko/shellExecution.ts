/**
 * Tells the agent in Korean where its shell commands run, what confines them and when the user
 * must agree. Some texts exclude each other: temporaryHome and hostHome, or isolatedAuthentication
 * and hostAuthentication, describe opposite environments. executionMode, "host", bash, powershell
 * and pipefail stay untranslated because the agent has to use them literally. The placeholders in
 * confinement come after their nouns, so each value should read as a state of files, processes or
 * network.
 */
export default {
  'shellExecution.blocked': '지금은 셸 명령을 실행할 수 없습니다. 활성화된 샌드박스가 셸 명령을 가둘 수 없습니다.',
  'shellExecution.sandboxUnavailable': '샌드박스가 요청되었지만 사용할 수 없어 명령이 샌드박스 없이 실행됩니다.',
  'shellExecution.sandboxUnavailableAsk':
    '샌드박스가 요청되었지만 사용할 수 없습니다. 명령은 샌드박스 없이, 사용자가 허락한 뒤에만 실행됩니다.',
  'shellExecution.boundaryUnverifiedAsk':
    '명령을 가두는 샌드박스가 없습니다. 각 명령은 사용자가 허락한 뒤에만 실행됩니다.',
  'shellExecution.location': '명령은 사용자의 컴퓨터({platform})에서 실행됩니다.',
  'shellExecution.temporaryHome':
    '홈 폴더는 임시 폴더입니다. 그곳에 쓴 것은 나중에 사라지며 사용자의 설정은 들어 있지 않습니다.',
  'shellExecution.hostHome': '홈 폴더는 사용자의 실제 홈 폴더입니다.',
  'shellExecution.isolatedAuthentication': '그곳에서는 사용자의 로그인 정보와 키에 접근할 수 없습니다.',
  'shellExecution.hostAuthentication':
    '프로그램은 사용자가 설정한 로그인 정보와 키를 사용합니다. 사용자가 요청한 일에만 쓰십시오.',
  'shellExecution.currentUser': '명령은 관리자가 아니라 현재 사용자로 실행됩니다.',
  'shellExecution.confinementUnspecified': '시스템이 명령의 접근을 무엇까지 막는지 알 수 없습니다.',
  'shellExecution.confinement': '시스템의 제한 여부: 파일 {filesystem}, 프로세스 {process}, 네트워크 {network}.',
  'shellExecution.defaultRoute': '명령에 이 환경이 주는 것보다 더 필요하지 않다면 executionMode를 지정하지 마십시오.',
  'shellExecution.mxcBashUnavailable': '이 샌드박스에서는 bash 도구가 작동하지 않습니다. powershell을 사용하십시오.',
  'shellExecution.hostRequest':
    '명령이 여기서 작동할 수 없으면 executionMode를 "host"로 하고 이유를 적어 다시 실행하십시오. 허락은 사용자가 결정합니다.',
  'shellExecution.noInteractiveApproval':
    '이 환경 밖의 명령을 허락해 줄 사람이 없습니다. 여기서 작동할 수 없는 명령이 있으면 그렇다고 말하십시오.',
  'shellExecution.pipelineStatus':
    '파이프라인의 종료 상태는 마지막 명령의 것입니다. 앞의 실패가 중요하면 pipefail을 설정하십시오.',
};
