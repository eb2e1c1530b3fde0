import { registerLocaleLoader } from './translate.ts';

// What the main process and the pages import: every language, with all but English loaded on first use.
registerLocaleLoader('ko', async () => (await import('./messages/ko.ts')).ko);

export * from './locale.ts';
export * from './translate.ts';
