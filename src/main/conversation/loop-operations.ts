// What a conversation can do beyond its turns, each line from the module that does it.
export {
  initializeConversation,
  newConversation,
  loadSession,
  resumeSession,
  startRoutineConversation,
  listSessions,
} from './session-switching/session-switching.ts';
export { branchFromCheckpoint } from './session-switching/checkpoint-branch.ts';
export { revokeWorkspaceRoot, wouldWorkspaceRootRemovalAbortTurn } from './session-switching/root-revocation.ts';
export { handleSlashCommand } from './slash-commands/handle-slash-command.ts';
export { manualCompact } from './compaction/manual-compaction.ts';
export { runPreflightGuard } from './compaction/preflight-guard.ts';
export { createStreamingFilter } from '../../shared/suggested-replies.ts';
export { discoverDirectoryInstructions, type InstructionLayer } from './prompt/project-instructions.ts';
