import type { SessionStore } from '../sessions/session-store.ts';

// What one kind of chat remembers. Its parts are built by their own modules and handed in; a part that is added here is
// there for every chat.
export interface MemoryManager {
  readonly sessions: SessionStore;
}
