// The families of Korean texts, line for line those of en/index.ts, where it says how to add one.
export { default as app } from './app.ts';
export { default as customTitleBar } from './customTitleBar.ts';
export { default as errorBoundary } from './errorBoundary.ts';
export { default as floatingDock } from './floatingDock.ts';
export { default as sidebar } from './sidebar.ts';
