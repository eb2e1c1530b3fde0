/*
 * The part of the IPC handler context that the memory handlers work with, as a type.
 */
import type { IpcHandlerContext } from '../register-ipc.ts';

export type MemoryDomainContext = Pick<
  IpcHandlerContext,
  | 'handle'
  | 'memoryManager'
  | 'sideChatMemoryManager'
  | 'subAgentMemoryManager'
  | 'memorySaveNotices'
  | 'preferenceRefreshService'
  | 'memoryConsolidationService'
  | 'conversationLoop'
>;
