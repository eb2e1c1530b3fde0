/**
 * Words the outcomes of a tool call in Korean: denied, expired, rate limited, cancelled or not
 * found. The denial texts are short sentences about the cause, the allowed folders and whether a
 * retry can help, so each must read well on its own. Two retry texts must stay distinct: one says
 * the same call can succeed once the user grants access, the other that it never will. Messages
 * about a call that already ran or may still be running warn against repeating it, because a
 * second run could duplicate its effects. The audit-loss text ends in a colon because the output
 * follows.
 */
export default {
  'be_executor.approvalExpired': '{name} 승인 요청에 제때 응답이 없어 실행하지 않았습니다.',
  'be_executor.approvalHostRejectedReason': '응답을 확인할 수 없음',
  'be_executor.approvalRejectedByHost': '호스트가 {name} 승인을 거부했습니다: {reason}. 실행하지 않았습니다.',
  'be_executor.auditChainBlock':
    '{name}을(를) 실행하지 않았습니다. 권한 감사 로그에 기록할 수 없으면 아무것도 실행할 수 없습니다({error}).',
  'be_executor.auditLostAfterRun':
    '{name}은(는) 이미 실행되었지만 감사 기록을 남기지 못했습니다. 호출을 반복하지 마십시오. 출력:',
  'be_executor.denialAllowedDirectories': '허용된 폴더: {directories}.',
  'be_executor.denialFilesystemRoot': '파일 시스템의 루트를 가리킵니다.',
  'be_executor.denialJudgedOperand': '"{operand}" 때문에 거부되었습니다: {rule}.',
  'be_executor.denialJudgedRule': '다음 규칙에 따라 거부되었습니다: {rule}.',
  'be_executor.denialNoAllowedDirectories': '여기에는 허용된 폴더가 없습니다.',
  'be_executor.denialReadsNotConfined': '이 폴더로 제한되는 것은 쓰기뿐이며 읽기는 제한되지 않습니다.',
  'be_executor.denialRestructureCommand':
    '확장 대신 일반 단어를 사용해 명령을 더 단순한 형태로 작성한 뒤 다시 제안하십시오.',
  'be_executor.denialRetryNeedsGrant': '사용자가 접근을 허용해야만 같은 호출이 성공할 수 있습니다.',
  'be_executor.denialRetryNever': '다시 시도하지 마십시오. 같은 호출은 항상 거부됩니다.',
  'be_executor.denialSensitivePathPermanent': '이 경로에는 비밀 정보가 있어 절대 읽을 수 없습니다.',
  'be_executor.hookDenied': '훅이 {name} 호출을 거부했습니다: {reason}',
  'be_executor.hookFeedback': '훅 피드백:',
  'be_executor.hookPermissionBlock': '훅이 승인 요청을 거부했습니다: {reason}',
  'be_executor.invalidInput': '{name}의 입력이 올바르지 않습니다: {reason}',
  'be_executor.mayStillRun':
    '{name}이(가) 제때 멈추지 않아 아직 실행 중일 수 있습니다. 반복하기 전에 확인하십시오.',
  'be_executor.metaApproval': '{name}에는 항상 사용자의 승인이 필요합니다.',
  'be_executor.noPermissionManager': '이 호스트는 권한을 결정할 수 없어 {name}을(를) 실행하지 않았습니다.',
  'be_executor.policyChanged': '호출이 여전히 필요하면 다시 제안하십시오.',
  'be_executor.rateLimited': '{name}을(를) 너무 자주 호출했습니다. 몇 초 기다린 뒤 다시 호출하십시오.',
  'be_executor.shellUnavailable': '이 호스트는 셸 명령을 실행할 수 없습니다.',
  'be_executor.toolExecutionCancelled': '호출이 취소되었습니다.',
  'be_executor.toolNotFound': '이 대화에는 {name}(이)라는 도구가 없습니다.',
  'be_executor.toolNotFoundAudit': '도구를 찾을 수 없음',
};
