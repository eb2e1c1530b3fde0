/*
 * Sets up sub-agent tests with a working SubAgentRunner and session stores in a temporary home,
 * while a scripted local server plays the model. The parent conversation is started first, because
 * the runner is built from the dependencies of its loop. By default both hold the same tool
 * registry, so a tool registered later is seen by both.
 */
import type { TestContext } from 'node:test';
import type { Script } from '../../../../test/model-server/model-server.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { ConversationLoopDeps, ToolRecordView, ToolRegistryPort } from '../contracts.ts';
import { type FakeTool, fakeTools, startConversation } from '../conversation.fixture.ts';
import { emptyToolRegistry } from '../without-tools.ts';
import type { SubAgentSpawnSpec } from './contracts.ts';
import type { SubAgentRunnerDeps } from './sub-agent-state.ts';
import { SubAgentRunner } from './sub-agent-runner.ts';
import { wireBindingRules } from './wire-binding.ts';

/** A registry as the host's: views hold what they are given, and take more. */
export function registryOf(tools: readonly ToolRecordView[]): ToolRegistryPort {
  // Keyed by name, so of two records with the same name the later one counts. In startRunner that
  // lets an entry of others replace the record made for a tool.
  const held = new Map(tools.map((tool) => [tool.name, tool]));
  // Only an explicit false hides a tool. The map is read at each call, so tools registered later
  // show up.
  const visible = () => [...held.values()].filter(({ modelVisible }) => modelVisible !== false);
  return {
    ...emptyToolRegistry,
    listAll: () => [...held.values()],
    findByName: (name) => held.get(name),
    getModelVisibleTools: visible,
    getToolSchemasForScope: () =>
      visible().map((tool) => ({ ...tool, input_schema: { type: 'object', properties: {} } })),
    // Unknown names are dropped, since flatMap flattens the empty array away. The view has a map
    // of its own, and registering in it leaves this registry alone.
    createScopedView: (names) => registryOf(names.flatMap((name) => held.get(name) ?? [])),
    register: (tool) => held.set(tool.name, tool),
  };
}

export const toolRecord = (name: string, more: Partial<ToolRecordView> = {}): ToolRecordView => ({
  name,
  description: `Runs ${name}.`,
  source: 'builtin',
  category: 'read',
  ...more,
});

interface Setting {
  tools?: Record<string, FakeTool>;
  /** Known to the host, but never called here. */
  others?: readonly ToolRecordView[];
  deps?: Partial<ConversationLoopDeps>;
  services?: Partial<SubAgentRunnerDeps>;
}

/** A conversation with a runner, both on the local model server. */
export async function startRunner(
  t: TestContext,
  script: Script,
  { tools = {}, others = [], deps, services }: Setting = {},
) {
  const home = temporaryHome(t);
  const toolRegistry = registryOf([...Object.keys(tools).map((name) => toolRecord(name)), ...others]);
  const memoryManager = { sessions: new SessionStore({ home }) };
  // A test's deps come last and can replace any of these defaults for the conversation. The runner
  // still gets the registry made here unless services replaces it.
  const chat = await startConversation(script, { ...fakeTools(tools), toolRegistry, memoryManager, ...deps });
  t.after(() => chat[Symbol.asyncDispose]());
  // Children have a store apart from the parent's, under another name in the same home.
  const children = new SessionStore({ home, name: 'subagent', wireBinding: wireBindingRules });
  const runner = new SubAgentRunner({
    parentDeps: chat.loop.deps,
    toolRegistry,
    subAgentMemoryManager: { sessions: children },
    ...services,
  });
  const parentId = chat.loop.getSessionId();
  const spec = (more: Partial<SubAgentSpawnSpec> = {}): SubAgentSpawnSpec => ({
    title: 'Look it up',
    instructions: 'Find the answer.',
    toolScope: { kind: 'parent-all' },
    originSessionId: parentId,
    ...more,
  });
  return { ...chat, home, runner, children, parentId, spec, toolRegistry };
}

export const calls = (name: string, input: Record<string, unknown> = {}) => ({
  toolCalls: [{ name, arguments: input }],
});
