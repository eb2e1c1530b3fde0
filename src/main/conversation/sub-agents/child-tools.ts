import type { ToolExecutorPort, ToolRecordView, ToolRegistryPort } from '../contracts.ts';
import type { ToolScope } from './contracts.ts';

declare module '../tool-ports.ts' {
  interface ToolRegistryPort {
    /** Views of a registry take further tools. */
    register?(tool: ToolRecordView): unknown;
  }

  interface ToolExecuteOptions {
    /** How many conversations stand between the user and the one that calls. */
    spawnDepth?: number;
  }
}

const AGENT_SEND = 'agent_send';
const READ_TOOL_RESULT = 'read_tool_result_chunk';

/**
 * A child works on one task: it starts no children of its own, plans nothing for later, and asks its parent instead of
 * the user. Which plugins are at work is the parent's affair too.
 */
const EXCLUDED_TOOLS: ReadonlySet<string> = new Set([
  'agent_spawn',
  'agent_status',
  'agent_interrupt',
  'agent_guide',
  'agent_list',
  'ask_user_question',
  'request_plugin',
  'routine_schedule',
  'session_goal',
]);

export interface ChildTools {
  registry: ToolRegistryPort;
  grantedScope: ToolScope;
  forcedActivePluginIds: ReadonlySet<string>;
  forcedActiveToolNames?: ReadonlySet<string>;
}

export function buildChildTools(host: ToolRegistryPort, scope: ToolScope, includeAgentSend: boolean): ChildTools {
  const given = givenNames(scope);
  const hasAgentSend = includeAgentSend || given?.includes(AGENT_SEND) === true;
  const visible = (given ?? host.listAll().map(({ name }) => name)).filter(
    (name) => !EXCLUDED_TOOLS.has(name) && name !== AGENT_SEND,
  );
  const registry = host.createScopedView(visible);
  const lend = (name: string, changes: Partial<ToolRecordView> = {}) => {
    const tool = host.findByName(name);
    if (tool) registry.register?.({ ...tool, ...changes });
  };
  // A child that reads anything may get more than fits, and needs the way to the rest.
  if (registry.listAll().length > 0 && !registry.findByName(READ_TOOL_RESULT)) lend(READ_TOOL_RESULT);
  if (hasAgentSend) lend(AGENT_SEND, { modelVisible: true });

  const tools = registry.listAll();
  const names = tools.map(({ name }) => name);
  return {
    registry,
    grantedScope: names.length > 0 ? { kind: 'exactly', names } : { kind: 'deny-all' },
    forcedActivePluginIds: new Set(
      given && tools.flatMap(({ source, pluginId }) => (source === 'plugin' && pluginId) || []),
    ),
    ...(given && { forcedActiveToolNames: new Set(names) }),
  };
}

function givenNames(scope: ToolScope): readonly string[] | undefined {
  switch (scope.kind) {
    case 'parent-all':
      return undefined;
    case 'deny-all':
      return [];
    case 'exactly':
      return scope.names;
  }
}

/**
 * Calls of a child say that they are one's. After each round the child may have to stop; it does so before the model is
 * asked again, when every call has its result.
 */
export function asChildExecutor(executor: ToolExecutorPort, afterRound: () => void): ToolExecutorPort {
  const spawnDepth = 1;
  return {
    async executeConversationBatch(toolUses, options) {
      const batch = await executor.executeConversationBatch(toolUses, { ...options, spawnDepth });
      if (batch.outcome === 'completed') {
        for (const result of batch.results) await options.onToolResult?.(result);
        afterRound();
      }
      return batch;
    },
    executeAll: (toolUses, options) => executor.executeAll(toolUses, { ...options, spawnDepth }),
    executeSealedRationaleResume: (request, options) =>
      executor.executeSealedRationaleResume(request, { ...options, spawnDepth }),
  };
}
