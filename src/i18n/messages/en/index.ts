// The families of English texts, one line each, in alphabetical order.
// To add one: write en/FAMILY.ts and ko/FAMILY.ts, each a default export of whole keys ('FAMILY.name': 'Text {count}'),
// and add its line here and in ko/index.ts. The test beside this folder compares the two languages.
export { default as app } from './app.ts';
export { default as customTitleBar } from './customTitleBar.ts';
export { default as defaultTourScenarios } from './defaultTourScenarios.ts';
export { default as errorBoundary } from './errorBoundary.ts';
export { default as floatingDock } from './floatingDock.ts';
export { default as shortcuts } from './shortcuts.ts';
export { default as shortcutsTab } from './shortcutsTab.ts';
export { default as sidebar } from './sidebar.ts';
