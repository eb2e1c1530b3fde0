// What a conversation can do beyond its turns, each line from the module that does it. An operation whose module is not
// there yet refuses, or does nothing where that is an answer.
export { initializeConversation } from './session-switching.ts';
export {
  newConversation,
  loadSession,
  resumeSession,
  startRoutineConversation,
  branchFromCheckpoint,
  listSessions,
  revokeWorkspaceRoot,
  wouldWorkspaceRootRemovalAbortTurn,
} from './stand-ins.ts';
export { handleSlashCommand } from './stand-ins.ts';
export { manualCompact, runPreflightGuard } from './stand-ins.ts';
export { createStreamingFilter } from '../../shared/suggested-replies.ts';
export { discoverDirectoryInstructions, type InstructionLayer } from './stand-ins.ts';
