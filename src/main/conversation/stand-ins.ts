import { CodedError } from '../../shared/coded-error.ts';
import type {
  ManualCompactOptions,
  ManualCompactResult,
  PreflightOptions,
  RequestProjectionContext,
  ToolExecutorPort,
  ToolRegistryPort,
  ToolUse,
  ToolUseResult,
  TurnCallbacks,
} from './contracts.ts';
import type { ConversationLoop } from './conversation-loop.ts';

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
