/**
 * Gives Korean wording to the conversation loop: instructions and tool results addressed to the
 * model, plus replies to slash commands. Keep the split between calls that did not run and calls
 * whose outcome is unknown; the latter ask for a check before calling again, since work may be
 * partly done. Slash commands, tool_search and the word default are literals and stay
 * untranslated. With goal "A", a running status, round 2 and ceiling 5, cmdGoalCurrent reads "목표:
 * A", then "진행 중, 라운드 2/5" on a new line. The current-session marker starts with a space because
 * it follows other text.
 */
export default {
  'be_conversationLoop.generateTextSystemPrompt':
    '요청받은 글 하나만 작성합니다. 머리말이나 설명 없이 그 글만 답하세요.',
  'be_conversationLoop.llmProviderNotConfigured': '설정된 모델이 없습니다. 설정에서 제공자와 모델을 선택하세요.',
  'be_conversationLoop.promptDenied': '메시지를 보내지 않았습니다: {reason}',
  'be_conversationLoop.roundCapFinalizePrompt':
    '이번 턴의 라운드를 모두 써서 더는 도구를 호출할 수 없습니다. 지금까지 알아낸 것과 한 일, 남은 일을 사용자에게 알리십시오.',
  'be_conversationLoop.progressNudge':
    '{rounds}라운드 동안 사용자에게 아무 말 없이 작업했습니다. 다음 단계에서 무엇을 하고 있는지 한두 문장으로 알리십시오.',
  'be_conversationLoop.imageLeftOut':
    '[여기에 이미지가 있었습니다. 이 모델은 이미지를 받을 수 없으니, 필요한 경우 사용자에게 알리십시오.]',
  'be_conversationLoop.invalidToolInput':
    '호출을 실행하지 않았습니다. 인수가 올바른 JSON 객체가 아닙니다({reason}). 인수의 시작 부분: {raw}',
  'be_conversationLoop.toolCallInterrupted': '이 호출의 결과가 나오기 전에 사용자가 턴을 중단했습니다.',
  'be_conversationLoop.toolCallOutcomeUnknown':
    '호출이 결과 없이 끝났고 작업이 일부 진행되었을 수 있습니다. 다시 호출하기 전에 확인하십시오.',
  'be_conversationLoop.rationaleSystemPrompt':
    '제안한 작업은 근거가 있어야 실행할 수 있습니다. 작업과 사용자가 쓴 글을 살펴보고, 주어진 도구를 정확히 한 번 호출해 답하십시오. 사용자가 요청한 일일 때만 다시 제안하고, 그 말을 인용하십시오.',
  'be_conversationLoop.rationaleUnavailable':
    '호출을 실행하지 않았습니다. 근거가 필요하지만 판단할 수 있는 근거가 없습니다.',
  'be_conversationLoop.rationaleInterrupted': '호출을 실행하지 않았습니다. 근거를 판단하는 동안 턴이 중단되었습니다.',
  'be_conversationLoop.rationaleDenied': '호출이 거부되어 실행하지 않았습니다.',
  'be_conversationLoop.rationaleApprovalTimedOut': '호출을 실행하지 않았습니다. 제시간에 승인한 사람이 없습니다.',
  'be_conversationLoop.rationaleApprovalFailed': '호출을 실행하지 않았습니다. 승인을 요청할 수 없었습니다.',
  'be_conversationLoop.rationaleHeadlessNote':
    '이 호출은 사람의 승인이 필요하지만, 이 실행에서는 승인을 요청할 사람이 없습니다.',
  'be_conversationLoop.rationaleOutcomeUnknown':
    '호출이 승인되어 시작되었지만 결과를 알 수 없습니다. 다시 호출하기 전에 무엇이 실행되었는지 확인하십시오.',
  'be_conversationLoop.rationaleSiblingCancelled':
    '같은 라운드의 다른 호출을 먼저 승인받아야 해서 이 호출은 실행하지 않았습니다. 아직 필요하면 다시 호출하십시오.',
  'be_conversationLoop.pluginToolsEager': '{content} 이제 도구 {loadedCount}개를 사용할 수 있습니다.',
  'be_conversationLoop.pluginToolsDeferred':
    '{content} 도구 {loadedCount}개를 사용할 수 있고, {catalogCount}개를 tool_search로 더 찾을 수 있습니다.',
  'be_conversationLoop.searchToolLoaded':
    '{content} {added}개가 추가되어 이제 도구 {loadedCount}개를 사용할 수 있습니다.',
  'be_conversationLoop.hostExitToolResultUnknown':
    '이 도구가 실행되는 동안 Qor가 종료되었습니다. 결과를 알 수 없으니 다시 실행하기 전에 확인하세요.',
  'be_conversationLoop.resumeInterruptedTurnInput':
    '마지막 답변이 중간에 끊겼습니다. 이미 한 일을 확인하고, 반복하지 말고 이어서 계속하세요.',
  'be_conversationLoop.resumeInterruptedTurnDisplay': '계속하기',
  'be_conversationLoop.tooManyResources': '메시지에는 MCP 서버의 리소스를 최대 {max}개까지 첨부할 수 있습니다.',
  'be_conversationLoop.nonKeyboardSlashCommandBlocked': '명령은 직접 입력할 때만 실행됩니다.',
  'be_conversationLoop.cmdNewConversation': '새 대화를 시작했습니다.',
  'be_conversationLoop.cmdRememberUsage': '명령 뒤에 기억할 내용을 쓰세요: /remember 내용',
  'be_conversationLoop.cmdRememberSaved': '기억했습니다: {title}',
  'be_conversationLoop.cmdRememberNotSaved': '메모리에 저장하지 않았습니다.',
  'be_conversationLoop.cmdMemoryEmpty': '아직 기억한 내용이 없습니다.',
  'be_conversationLoop.cmdSessionsEmpty': '저장된 대화가 아직 없습니다.',
  'be_conversationLoop.cmdSessionsList': '최근 대화(최대 {max}개):\n{list}',
  'be_conversationLoop.cmdSessionMarkerCurrent': ' — 현재 대화',
  'be_conversationLoop.cmdLoadUsage': '대화 ID의 앞부분을 쓰세요: /load ID. 목록은 /sessions로 볼 수 있습니다.',
  'be_conversationLoop.cmdLoadNotFound': 'ID가 {id}(으)로 시작하는 대화가 없습니다.',
  'be_conversationLoop.cmdLoadSuccess': '대화 {id}을(를) 열었습니다. 메시지 {count}개가 있습니다.',
  'be_conversationLoop.cmdLoadFailed': '대화 {id}을(를) 열지 못했습니다. 다른 창에서 열려 있을 수 있습니다.',
  'be_conversationLoop.cmdModelCurrent': '모델: {model}',
  'be_conversationLoop.cmdModelUnsupported': '이 구독은 모델을 스스로 선택합니다.',
  'be_conversationLoop.cmdModelReset': '설정의 모델로 돌아갔습니다: {model}',
  'be_conversationLoop.cmdModelInvalid': '모델 ID에는 공백이 없습니다.',
  'be_conversationLoop.cmdModelUnknown': '제공자에 {model} 모델이 없습니다.',
  'be_conversationLoop.cmdModelRetired': '{model}은(는) 더 이상 제공되지 않습니다.',
  'be_conversationLoop.cmdModelUnverifiable': '제공자에 {model} 모델이 있는지 확인할 수 없어 모델을 바꾸지 않았습니다.',
  'be_conversationLoop.cmdModelSetUnverifiedDeployment':
    '이 대화는 이제 배포 {model}을(를) 사용합니다. 배포가 있는지는 다음 메시지에서 알 수 있습니다.',
  'be_conversationLoop.cmdModelSet': '이 대화는 이제 {model}을(를) 사용합니다.',
  'be_conversationLoop.cmdVendorInfo': '제공자: {vendor}\n대화: {session}\n토큰: 입력 {input}, 출력 {output}',
  'be_conversationLoop.cmdToolsEmpty': '사용할 수 있는 도구가 없습니다.',
  'be_conversationLoop.cmdPermissionUnavailable': '이 대화에서는 권한을 바꿀 수 없습니다.',
  'be_conversationLoop.cmdGoalUnavailable': '이 대화에는 목표를 정할 수 없습니다.',
  'be_conversationLoop.cmdGoalUsage': '이 대화에는 목표가 없습니다. /goal 내용으로 정하세요.',
  'be_conversationLoop.cmdGoalCurrent': '목표: {goal}\n{status}, 라운드 {round}/{ceiling}',
  'be_conversationLoop.cmdGoalSet':
    '목표를 정했습니다: {goal}\nQor가 최대 {ceiling}라운드 동안 작업한 뒤 다시 묻습니다.',
  'be_conversationLoop.cmdGoalRejected': '목표를 정하지 못했습니다: {error}',
  'be_conversationLoop.goalStatus.running': '진행 중',
  'be_conversationLoop.goalStatus.paused': '일시 중지',
  'be_conversationLoop.goalStatus.complete': '완료',
  'be_conversationLoop.cmdHelp':
    '/new — 새 대화 시작\n/sessions — 최근 대화 목록\n/load ID — 대화 열기\n/model ID — 이 대화에서 다른 모델 사용, /model default로 되돌리기\n/vendor — 제공자와 사용한 토큰 보기\n/compact 주제 — 주제에 중요한 내용을 남기고 대화 줄이기\n/goal 내용 — Qor가 목표를 향해 작업하게 하기\n/remember 내용 — 메모리에 저장\n/memory — 기억한 내용 목록\n/tools — 도구 목록\n/permission — 권한을 보거나 바꾸기\n/help — 이 목록 보기',
  'be_conversationLoop.cmdUnknown': '/{command} 명령이 없습니다. 목록은 /help로 볼 수 있습니다.',
  'be_conversationLoop.contentTruncatedSummary': '긴 메시지 {count}개를 끝부분만 남기고 줄였습니다.',
  'be_conversationLoop.manualCompactAlreadyRunning': '이미 대화를 줄이고 있습니다.',
  'be_conversationLoop.manualCompactNoProvider': '대화를 요약할 모델이 없습니다. 설정에서 모델을 선택하세요.',
  'be_conversationLoop.manualCompactFailed': '대화를 줄이지 못했습니다: {message}',
  'be_conversationLoop.manualCompactNoop': '대화가 이미 충분히 짧습니다.',
  'be_conversationLoop.manualCompactSummaryTruncated': '긴 메시지 {count}개를 끝부분만 남기고 줄였습니다.',
  'be_conversationLoop.manualCompactSummaryForced':
    '메시지 {count}개를 요약 #{num}(으)로 바꿨습니다. 최근 메시지 일부도 빠졌습니다.',
  'be_conversationLoop.manualCompactSummarySummarized': '메시지 {count}개를 요약 #{num}(으)로 바꿨습니다.',
};
