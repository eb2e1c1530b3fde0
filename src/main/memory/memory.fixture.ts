import type { TestContext } from 'node:test';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../logging/logger.ts';
import { SessionStore } from '../sessions/session-store.ts';
import { LongTermMemory, MemoryManager } from './memory-manager.ts';

attachLogTarget({ write: () => {} });

/** The memory of a user who has used none of it yet. */
export function startMemory(t: TestContext) {
  const home = temporaryHome(t);
  const memoryManager = new MemoryManager(new LongTermMemory(home), new SessionStore({ home }));
  memoryManager.load();
  return { home, memoryManager };
}
