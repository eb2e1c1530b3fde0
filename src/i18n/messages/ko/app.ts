/**
 * Korean texts for app-wide failures and dialogs: startup, plugin login, moving panes,
 * attachments, model notices and MCP forms. Both login failure forms end in {detail}, and the
 * network and generic advice are whole sentences that fit there. In pastedTextClipped {totalChars}
 * is the full length and {keptChars} what remains of beginning and end together; with 10000 and
 * 2000, 8000 characters were dropped from the middle. The MCP texts say that names come from the
 * server, not the app, and that returned content is untrusted; a rewording that drops this takes
 * the warning away from the user.
 */
export default {
  'app.bootSettingsUnavailable':
    'Qor가 설정을 읽지 못해 앱을 시작할 수 없습니다. 창을 새로 고치고, 계속되면 Qor를 다시 시작하세요.',
  'app.modelCatalogUnavailable':
    'Qor가 모델 카탈로그를 불러오지 못해 앱을 시작할 수 없습니다. 창을 새로 고치고, 계속되면 Qor를 다시 시작하세요.',
  'app.pluginAuthLoginFailedWithCode': '확장 로그인에 실패했습니다. 코드: {code}. {detail}',
  'app.pluginAuthLoginFailedNoCode': '확장 로그인에 실패했습니다. {detail}',
  'app.pluginAuthLoginFailedNonCorpNetwork':
    '회사 네트워크나 VPN이 필요합니다. 회사 네트워크에 연결한 뒤 다시 시도하세요.',
  'app.pluginAuthLoginFailedGeneric': '확장 페이지를 열어 다시 로그인해 보세요.',
  'app.paneChatUnavailable': '이 터미널이나 페이지는 이 창에서 더 이상 사용할 수 없습니다.',
  'app.surfaceProjectUnknown': '프로젝트 목록을 아직 사용할 수 없어 터미널이나 페이지를 열지 않았습니다.',
  'app.surfaceMoveProjectGone': '해당 프로젝트가 더 이상 열려 있지 않아 터미널이나 페이지를 옮기지 않았습니다.',
  'app.surfaceProjectNotOpen': '이 탭의 프로젝트가 열려 있지 않아 탭을 사이드 패널에 그대로 두었습니다.',
  'app.paneChatOpenFailed': '터미널이나 페이지를 열지 못했습니다. 작업 공간에서 선택해 다시 시도하세요.',
  'app.arrangementWaiting': '창 배치를 아직 저장하지 못했습니다. 창이 열려 있는 동안 계속 시도합니다.',
  'app.newPaneNoRoom': '분할 창을 더 놓을 공간이 없습니다. 먼저 하나를 닫으세요.',
  'app.dropRejected':
    '끌어 놓은 항목 {count}개를 첨부하지 않았습니다. 폴더, 차단된 파일 형식, 보호된 경로는 건너뜁니다.',
  'app.pastedTextClipped': '첨부한 텍스트가 너무 길어 전체 {totalChars}자 중 앞뒤 {keptChars}자만 남겼습니다.',
  'app.subscriptionAttachmentUnsupported':
    '{provider} 구독 런타임은 아직 이 첨부 형식을 보낼 수 없습니다. 작성한 내용과 첨부 항목은 그대로 있습니다.',
  'app.subscriptionImageAttachmentLimitExceeded': '이 이미지는 {provider} 구독 런타임이 지원하는 첨부 한도를 넘습니다.',
  'app.visionNotSupported':
    '현재 모델({llmModel})은 이미지를 받지 않습니다. 첨부한 이미지를 제거하거나 이미지를 읽는 모델로 바꾼 뒤 다시 보내 주세요.',
  'app.mcpResourceTemplateTitle': '"{name}" 값 입력',
  'app.mcpResourceTemplateDescription':
    '이 URI 템플릿은 MCP 서버 "{serverId}"가 선언했습니다. 값을 입력하면 호스트가 URI를 만들어 읽고, 돌아온 내용은 서버가 작성한 신뢰할 수 없는 내용으로 대화에 들어갑니다.',
  'app.mcpResourceTemplateUntrusted': '변수 이름은 Qor가 아니라 서버가 작성했습니다.',
  'app.mcpResourceTemplateUnrunnable':
    '이 템플릿에는 앱이 표시할 수 있는 변수가 없어 여기에서 값을 입력할 수 없습니다.',
  'app.mcpResourceTemplateRequired': '필수',
  'app.mcpResourceTemplateSubmit': '리소스 첨부',
  'app.mcpResourceTemplateCancel': '취소',
  'app.manualInstallRequiredToast':
    '진행 중인 작업을 마치고 앱을 종료한 뒤 홈페이지의 안내에 따라 직접 업데이트하세요.',
  'app.retiredModelNoticeTitle': '{model} 모델은 더 이상 제공되지 않습니다.',
  'app.retiredModelNoticeBodyUnlisted': '제공업체 목록에서 빠졌습니다. 계속하려면 다른 모델을 선택하세요.',
  'app.retiredModelNoticeAction': '모델 선택',
  'app.retiredProviderNoticeTitle': '사용하던 모델 제공업체를 더 이상 지원하지 않습니다.',
  'app.retiredProviderNoticeBody': '대화를 계속하려면 다른 제공업체를 선택하세요.',
  'app.retiredProviderNoticeAction': '제공업체 선택',
  'app.deprecatedModelNoticeTitle': '{model} 모델은 곧 제공이 종료됩니다.',
  'app.deprecatedModelNoticeBody': '아직은 사용할 수 있습니다. 편할 때 다른 모델을 선택하세요.',
  'app.deprecatedModelNoticeDismiss': '이 알림 닫기',
  'app.mcpPromptArgsTitle': '"{name}" 실행',
  'app.mcpPromptArgsDescription':
    'MCP 서버 "{serverId}"가 제공하는 프롬프트입니다. 인수를 입력하세요. 서버가 반환한 텍스트는 신뢰할 수 없는 서버 작성 콘텐츠로 대화에 들어갑니다.',
  'app.mcpPromptArgsUntrusted': '아래 인수 이름과 설명은 Qor가 아니라 서버가 작성한 것입니다.',
  'app.mcpPromptArgsUnrunnable': '이 프롬프트에는 앱에서 표시할 수 없는 필수 인수가 있어 여기서 실행할 수 없습니다.',
  'app.mcpPromptArgsRequired': '필수',
  'app.mcpPromptArgsOptional': '선택',
  'app.mcpPromptArgsSubmit': '프롬프트 실행',
  'app.mcpPromptArgsCancel': '취소',
  'app.replaceAppDraftTitle': '{appName}에서 초안을 제안했습니다',
  'app.replaceAppDraft': '초안 바꾸기',
  'app.dismissAppDraft': '닫기',
};
