/**
 * Tells the user in Korean why a script hook did not run, did not finish or may not protect.
 * Changed and quarantined hooks both point to a /permission hooks command, which must stay
 * untranslated to work when typed. A termination that could not be verified is worded as possibly
 * still running, not as stopped.
 */
export default {
  'be_scriptHookRunner.changedSinceAccepted':
    '{name}의 내용이 승인한 것과 달라 이 훅을 실행하지 않습니다. 파일을 확인한 뒤 /permission hooks 명령으로 승인하거나 비활성화하십시오.',
  'be_scriptHookRunner.changedTitle': '훅이 변경되었습니다',
  'be_scriptHookRunner.configurationTitle': '훅 구성 ({index}/{count})',
  'be_scriptHookRunner.confinementUnavailable':
    '이 시스템에서는 훅을 확실히 종료할 방법이 없어 훅을 실행할 수 없습니다.',
  'be_scriptHookRunner.containedSettleDeadline': '훅이 {ms}ms 안에 끝나지 않았습니다({code}).',
  'be_scriptHookRunner.containedTerminationUnverified': '훅의 일부가 아직 실행 중일 수 있습니다: {detail} ({code})',
  'be_scriptHookRunner.incomplete': '훅이 보호하지 못할 수 있습니다: {reason}',
  'be_scriptHookRunner.incompleteTitle': '훅을 설정하지 못했습니다',
  'be_scriptHookRunner.notStarted': '훅을 시작하지 못했습니다: {reason}',
  'be_scriptHookRunner.quarantined':
    '{name}은(는) 새 훅이거나 변경되어 실행되지 않습니다. 승인하려면 다음을 입력하십시오: /permission hooks accept {name}',
  'be_scriptHookRunner.quarantinedTitle': '검토할 훅이 있습니다',
};
