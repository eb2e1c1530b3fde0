/*
 * Runs a real ConversationLoop against a scripted model server on behalf of tests. The server
 * starts first, because its address goes into the settings that the loop is built with; the loop's
 * turn events then gather in one array that the test reads. Fake tools come in as a partial set of
 * loop dependencies, to be passed on when the conversation starts. Importing this module also
 * installs a model catalog without providers. Whoever starts a conversation must dispose of it,
 * which closes the server.
 */
import { type ModelServer, type Script, startModelServer } from '../../../test/model-server/model-server.ts';
import { installModelCatalog, type ModelCatalog } from '../../shared/models/catalog.ts';
import { DEFAULT_CHAT } from '../../shared/settings/chat.ts';
import { DEFAULT_LLM } from '../../shared/settings/llm.ts';
import type { TurnEvent } from '../../shared/turn-event.ts';
import type {
  ConversationLoopDeps,
  EngineSettings,
  ToolExecuteOptions,
  ToolExecutorPort,
  ToolRecordView,
  ToolRegistryPort,
  ToolUse,
  ToolUseResult,
} from './contracts.ts';
import { ConversationLoop } from './conversation-loop.ts';
import { emptyToolRegistry } from './without-tools.ts';
import { runStreamedTurn, type StreamedTurnOptions } from './turn/streamed-turn.ts';

// A conversation with the local model server, for the tests of whatever works on one.
installModelCatalog({ schemaVersion: 1, providers: {} } as ModelCatalog);

export interface TestConversation extends AsyncDisposable {
  loop: ConversationLoop;
  server: ModelServer;
  events: TurnEvent[];
  say(input: string, options?: StreamedTurnOptions): ReturnType<typeof runStreamedTurn>;
}

export async function startConversation(
  script: Script,
  deps: Partial<ConversationLoopDeps> = {},
): Promise<TestConversation> {
  const server = await startModelServer({ script });
  // Spread last, so a test can replace any dependency, the settings included.
  const loop = new ConversationLoop({ settingsService: settingsFor(server), ...deps });
  const events: TurnEvent[] = [];
  return {
    loop,
    server,
    events,
    // Events of successive turns pile up in the same array. The caller's options come after the
    // default origin and can override it.
    say: (input, options = {}) =>
      runStreamedTurn(loop, input, (event) => void events.push(event), { inputOrigin: 'user-keyboard', ...options }),
    [Symbol.asyncDispose]: () => server.close(),
  };
}

/**
 * A section given here replaces the whole default section and is not merged into it: passing `llm`
 * drops the provider block that points at the server, unless the caller builds it again.
 */
export function settingsFor(server: ModelServer, sections: Record<string, unknown> = {}): EngineSettings {
  const baseUrl = server.baseUrl('openai-chat');
  const block = { model: 'test-model', baseUrl, contextWindow: 32_000 };
  const settings: Record<string, unknown> = {
    llm: { ...DEFAULT_LLM, provider: 'ollama', vendors: { ollama: block } },
    marketplace: { installedProviderPresets: [] },
    chat: DEFAULT_CHAT,
    features: {},
    ...sections,
  };
  return {
    get: (section: string) => settings[section] as never,
    getSecret: async () => undefined,
    patch: async () => undefined,
  };
}

/**
 * What a fake tool returns is laid over a default result, so `{}` already stands for a success
 * with the content 'done'.
 */
export type FakeTool = (toolUse: ToolUse, options: ToolExecuteOptions) => Promise<Partial<ToolUseResult>>;

/** Tools that run without anybody's permission; all calls of a round start at once. */
export function fakeTools(
  tools: Record<string, FakeTool>,
  record: Partial<ToolRecordView> = {},
): Partial<ConversationLoopDeps> {
  const records = Object.keys(tools).map((name) => ({
    name,
    description: `Runs ${name}.`,
    source: 'builtin',
    category: 'read',
    ...record,
  }));
  const toolRegistry: ToolRegistryPort = {
    ...emptyToolRegistry,
    getModelVisibleTools: () => records,
    getToolSchemasForScope: () =>
      records.map((tool) => ({ ...tool, input_schema: { type: 'object', properties: {} } })),
    findByName: (name) => records.find((tool) => tool.name === name),
    listAll: () => records,
  };
  // Results keep the order of the calls, whichever tool finishes first. One tool that throws
  // rejects the whole batch, so a test that wants a failed call should return `is_error: true`
  // instead.
  const runAll = (toolUses: ToolUse[], options: ToolExecuteOptions) =>
    Promise.all(
      toolUses.map(async (toolUse, displayOrder): Promise<ToolUseResult> => {
        // The order is the index within this batch and starts again at 0 with the next one.
        const meta = { toolUseId: toolUse.id, groupId: 'batch', displayOrder, source: 'builtin' };
        options.callbacks?.onToolStart?.(toolUse.name, toolUse.input, meta);
        const answer = await tools[toolUse.name]!(toolUse, options);
        const result = { tool_use_id: toolUse.id, content: 'done', is_error: false, durationMs: 1, ...answer };
        options.callbacks?.onToolEnd?.(toolUse.name, result.content, result.is_error, meta, undefined, 1);
        // Awaited before the call counts as finished, so a slow result handler holds back the
        // batch.
        await options.onToolResult?.(result);
        return result;
      }),
    );
  const executor: ToolExecutorPort = {
    executeAll: runAll,
    executeConversationBatch: async (toolUses, options) => ({
      outcome: 'completed',
      results: await runAll(toolUses, options),
    }),
    executeSealedRationaleResume: async () => {
      throw new Error('not in this test');
    },
  };
  return { toolRegistry, createToolExecutor: () => executor };
}
