// Turns what a chat reports, or has stored, into the list of entries that its transcript shows. Every function takes a
// list and answers the next one; when nothing changes it answers the very same list, so callers compare by identity.
export * from './chat-stream-state/answer-entries.ts';
export * from './chat-stream-state/ask-user-answer.ts';
export * from './chat-stream-state/history-to-entries.ts';
export * from './chat-stream-state/stream-frames.ts';
export * from './chat-stream-state/tool-entries.ts';
export * from './chat-stream-state/user-entries.ts';
export type * from './transcript-entries.ts';
