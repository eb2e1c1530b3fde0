import { CodedError } from '../../shared/coded-error.ts';
import type { TurnInputOrigin } from '../../shared/turn-event.ts';
import type {
  ManualCompactOptions,
  ManualCompactResult,
  PreflightOptions,
  ProjectOptions,
  RequestProjectionContext,
  RootRevocationOptions,
  RootRevocationResult,
  SessionBranchResult,
  SessionResumeResult,
  SessionTransitionLease,
  ToolExecutorPort,
  ToolRegistryPort,
  ToolUse,
  ToolUseResult,
  TurnCallbacks,
  TurnResult,
} from './contracts.ts';
import type { ConversationLoop } from './conversation-loop.ts';
import type { SessionKind } from './loop-state.ts';

// A conversation can talk before there is anybody to run its tools. No tool is offered then; a call that comes all the
// same is refused, never run.
const NO_TOOLS = 'This host cannot run tools.';

const refuse = ({ id }: ToolUse): ToolUseResult => ({
  tool_use_id: id,
  content: NO_TOOLS,
  is_error: true,
  durationMs: 0,
});

export const refusingToolExecutor: ToolExecutorPort = {
  executeConversationBatch: async (toolUses) => ({ outcome: 'completed', results: toolUses.map(refuse) }),
  executeAll: async (toolUses) => toolUses.map(refuse),
  executeSealedRationaleResume: async () => refuse({ id: 'rationale-resume', name: '', input: {} }),
};

export const emptyToolRegistry: ToolRegistryPort = {
  getModelVisibleTools: () => [],
  getToolSchemasForScope: () => [],
  getToolCatalogForScope: () => [],
  findByName: () => undefined,
  listAll: () => [],
  createScopedView: () => emptyToolRegistry,
};

const missing = (what: string): never => {
  throw new CodedError('not-available', `This host cannot ${what}.`);
};

export const newConversation = async (
  _loop: ConversationLoop,
  _kind?: SessionKind,
  _project?: ProjectOptions,
  _lease?: SessionTransitionLease,
): Promise<void> => missing('leave a session for a new one');

export const loadSession = async (
  _loop: ConversationLoop,
  _sessionId: string,
  _lease?: SessionTransitionLease,
): Promise<boolean> => missing('load a session');

export const resumeSession = async (
  _loop: ConversationLoop,
  _sessionId: string,
  _lease?: SessionTransitionLease,
): Promise<SessionResumeResult> => missing('resume a session');

export const startRoutineConversation = async (
  _loop: ConversationLoop,
  _routineId: string,
  _title: string,
  _firedAt?: string,
  _lease?: SessionTransitionLease,
): Promise<string> => missing('start a routine session');

export const branchFromCheckpoint = async (
  _loop: ConversationLoop,
  _compactNum: number,
): Promise<SessionBranchResult> => missing('branch a session');

export const listSessions = (_loop: ConversationLoop, _limit?: number): { id: string; modifiedAt: Date }[] => [];

export const revokeWorkspaceRoot = (
  _loop: ConversationLoop,
  _root: string,
  _options?: RootRevocationOptions,
): RootRevocationResult => missing('take a folder away from a session');

export const wouldWorkspaceRootRemovalAbortTurn = (
  _loop: ConversationLoop,
  _root: string,
  _options?: RootRevocationOptions,
): boolean => missing('tell what depends on a folder');

export const handleSlashCommand = async (
  _loop: ConversationLoop,
  _name: string,
  _args: string,
  _inputOrigin: TurnInputOrigin | undefined,
  _callbacks: TurnCallbacks,
  _anchorMessageId: string,
): Promise<TurnResult> => missing('answer slash commands');

export const manualCompact = async (
  _loop: ConversationLoop,
  _options: ManualCompactOptions = {},
): Promise<ManualCompactResult> => missing('shorten a conversation');

/** False: nothing was shortened, and the request goes on as it is. */
export const runPreflightGuard = async (
  _loop: ConversationLoop,
  _projection: RequestProjectionContext,
  _abortSignal?: AbortSignal,
  _callbacks?: TurnCallbacks,
  _options?: PreflightOptions,
): Promise<boolean> => false;

export interface InstructionLayer {
  relativePath: string;
  content: string;
  truncated: boolean;
}

export const discoverDirectoryInstructions = (
  _projectRoot: string,
  _targetPath: string,
  _attached: ReadonlySet<string>,
  _options: { gitIgnoreVerdicts?: Map<string, boolean> },
): InstructionLayer[] => [];
