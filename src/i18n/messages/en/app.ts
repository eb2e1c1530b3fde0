/**
 * English texts for the application at large: failed starts, extension logins, panes, attachments,
 * MCP templates and prompts, and models or providers that go away. Names in braces, such as
 * `{count}` or `{serverId}`, are placeholders for values. Each key begins with `app.`, after the
 * file, and the Korean family must have the same keys in the same order with the same
 * placeholders, or the messages test fails; so a key that is added, moved or renamed here needs
 * the same change there. The MCP texts tell the user which words come from the server and not from
 * Qor, which a new wording has to preserve.
 */
export default {
  'app.bootSettingsUnavailable':
    'Qor could not read its settings, so the app cannot start. Reload the window; if this keeps happening, restart Qor.',
  'app.modelCatalogUnavailable':
    'Qor could not load its model catalog, so the app cannot start. Reload the window; if this keeps happening, restart Qor.',
  'app.pluginAuthLoginFailedWithCode': 'Extension login failed. code: {code}. {detail}',
  'app.pluginAuthLoginFailedNoCode': 'Extension login failed. {detail}',
  'app.pluginAuthLoginFailedNonCorpNetwork':
    'Corporate network or VPN is required. Connect to the corporate network, then try again.',
  'app.pluginAuthLoginFailedGeneric': 'Open the extension page and try logging in again.',
  'app.paneChatUnavailable': 'This terminal or page is no longer available in this window.',
  'app.surfaceProjectUnknown': 'The project list is not available yet, so this terminal or page was not opened.',
  'app.surfaceMoveProjectGone': 'That project is no longer open, so the terminal or page stayed where it was.',
  'app.surfaceProjectNotOpen': "This tab's project is not open, so the tab stays in the side panel.",
  'app.paneChatOpenFailed': 'The terminal or page could not be opened. Select it from the workspace and try again.',
  'app.arrangementWaiting':
    'The arrangement of the window could not be saved yet. Qor keeps trying while the window is open.',
  'app.newPaneNoRoom': 'There is no room on the canvas for another pane. Close one first.',
  'app.dropRejected':
    '{count} dropped item(s) were not attached — folders, blocked file types and protected paths are skipped.',
  'app.pastedTextClipped':
    'The attached text was too long, so {keptChars} of its {totalChars} characters were kept, from its start and its end.',
  'app.subscriptionAttachmentUnsupported':
    'The {provider} subscription runtime cannot send this attachment type yet. Your draft and attachments are still available.',
  'app.subscriptionImageAttachmentLimitExceeded':
    'This image exceeds the attachment limit supported by the {provider} subscription runtime.',
  'app.visionNotSupported':
    'The current model ({llmModel}) does not accept images. Remove the attached images, or switch to a model that reads them, and send again.',
  'app.mcpResourceTemplateTitle': 'Fill in "{name}"',
  'app.mcpResourceTemplateDescription':
    'This URI template is declared by the MCP server "{serverId}". Fill in its values; the host builds the URI and reads it, and what comes back enters the conversation as untrusted, server-authored content.',
  'app.mcpResourceTemplateUntrusted': 'The variable names below were written by the server, not by Qor.',
  'app.mcpResourceTemplateUnrunnable':
    'This template declares no variable this app can show, so it cannot be filled in from here.',
  'app.mcpResourceTemplateRequired': 'required',
  'app.mcpResourceTemplateSubmit': 'Attach resource',
  'app.mcpResourceTemplateCancel': 'Cancel',
  'app.manualInstallRequiredToast':
    'Finish your current work, quit the app, then update manually by following the guide on the homepage.',
  'app.retiredModelNoticeTitle': '{model} is no longer offered.',
  'app.retiredModelNoticeBodyUnlisted': 'Its provider has taken it off the list. Choose another model to go on.',
  'app.retiredModelNoticeAction': 'Choose a model',
  'app.retiredProviderNoticeTitle': 'Your model provider is no longer supported.',
  'app.retiredProviderNoticeBody': 'Choose another one to go on chatting.',
  'app.retiredProviderNoticeAction': 'Choose a provider',
  'app.deprecatedModelNoticeTitle': '{model} will be retired.',
  'app.deprecatedModelNoticeBody': 'It still answers for now. Choose another model when it suits you.',
  'app.deprecatedModelNoticeDismiss': 'Close this notice',
  'app.mcpPromptArgsTitle': 'Run "{name}"',
  'app.mcpPromptArgsDescription':
    'This prompt is declared by the MCP server "{serverId}". Fill in its arguments; the text it returns enters the conversation as untrusted, server-authored content.',
  'app.mcpPromptArgsUntrusted': 'The argument names and descriptions below were written by the server, not by Qor.',
  'app.mcpPromptArgsUnrunnable':
    'This prompt requires an argument this app cannot show, so it cannot be run from here.',
  'app.mcpPromptArgsRequired': 'required',
  'app.mcpPromptArgsOptional': 'optional',
  'app.mcpPromptArgsSubmit': 'Run prompt',
  'app.mcpPromptArgsCancel': 'Cancel',
  'app.replaceAppDraftTitle': '{appName} suggested a draft',
  'app.replaceAppDraft': 'Replace draft',
  'app.dismissAppDraft': 'Dismiss',
};
