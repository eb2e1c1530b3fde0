// The types of what a page finds on its global object. Pages import them with `import type` alone.
import type { installHostDocumentPreload } from './install.ts';

export type { ChatGroupSurface } from './chat-group-surface.ts';
export type { UserIntentToken } from './user-intent.ts';

export type PageGlobals = ReturnType<typeof installHostDocumentPreload>;
export type QorApi = PageGlobals['qorApi'];
export type QorNamespace = PageGlobals['qor'];
export type QorHost = PageGlobals['qorHost'];
export type QorPlatform = PageGlobals['qorPlatform'];
export type QorWindow = PageGlobals['qorWindow'];
export type QorDrop = PageGlobals['qorDrop'];
