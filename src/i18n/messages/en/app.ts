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
  'app.newPaneNoRoom': 'There is no room on the canvas for another pane. Close one first.',
};
