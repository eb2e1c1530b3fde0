// The families of English texts, one line each, in alphabetical order.
// To add one: write en/FAMILY.ts and ko/FAMILY.ts, each a default export of whole keys ('FAMILY.name': 'Text {count}'),
// and add its line here and in ko/index.ts. The test beside this folder compares the two languages.
export { default as app } from './app.ts';
export { default as askUserQuestionCard } from './askUserQuestionCard.ts';
export { default as be_boot } from './be_boot.ts';
export { default as be_chatStreamState } from './be_chatStreamState.ts';
export { default as be_conversationLoop } from './be_conversationLoop.ts';
export { default as be_dlp } from './be_dlp.ts';
export { default as be_errorClassifier } from './be_errorClassifier.ts';
export { default as be_main } from './be_main.ts';
export { default as be_memoryManager } from './be_memoryManager.ts';
export { default as be_pluginExpansion } from './be_pluginExpansion.ts';
export { default as be_preload } from './be_preload.ts';
export { default as be_renderHtmlPreview } from './be_renderHtmlPreview.ts';
export { default as be_systemPromptBuilder } from './be_systemPromptBuilder.ts';
export { default as be_toolSearch } from './be_toolSearch.ts';
export { default as be_windowDomain } from './be_windowDomain.ts';
export { default as be_windowTitlebarShell } from './be_windowTitlebarShell.ts';
export { default as customTitleBar } from './customTitleBar.ts';
export { default as defaultTourScenarios } from './defaultTourScenarios.ts';
export { default as desktopShell } from './desktopShell.ts';
export { default as errorBoundary } from './errorBoundary.ts';
export { default as floatingDock } from './floatingDock.ts';
export { default as formatIpcError } from './formatIpcError.ts';
export { default as homePrivacy } from './homePrivacy.ts';
export { default as mainDialog } from './mainDialog.ts';
export { default as overlayCardRegion } from './overlayCardRegion.ts';
export { default as pane } from './pane.ts';
export { default as pluginPromptOrigin } from './pluginPromptOrigin.ts';
export { default as providerSettingsError } from './providerSettingsError.ts';
export { default as reasoningLevel } from './reasoningLevel.ts';
export { default as shortcuts } from './shortcuts.ts';
export { default as shortcutsTab } from './shortcutsTab.ts';
export { default as sidebar } from './sidebar.ts';
export { default as trustOriginLabel } from './trustOriginLabel.ts';
export { default as useChatState } from './useChatState.ts';
