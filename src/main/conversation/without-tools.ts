import type { ToolExecutorPort, ToolRegistryPort, ToolUse, ToolUseResult } from './contracts.ts';

// For a conversation that was made without tools. None is offered in it; a call that comes all the same is refused.
const NO_TOOLS = 'This conversation has no tools.';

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
