/*
 * Checks the conversations that `buildConversations` wires together, then the routine loop and the
 * model calls of plugins. Tests of conversations get a fresh set from `conversations()`, built on
 * small stubs, while the long-term memory and the settings are shared between them. A temporary
 * directory serves as `QOR_HOME` and is removed when all tests are done.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { BootstrapContext } from '../composition/service-map.ts';
import type { ConversationLoopDeps, ToolRegistryPort } from '../conversation/contracts.ts';
import { fakeTools } from '../conversation/conversation.fixture.ts';
import { LongTermMemory, MemoryManager } from '../memory/memory-manager.ts';
import { SessionStore } from '../sessions/session-store.ts';
import { buildConversations } from './conversation-stage.ts';
import { createRoutineConversationLoop, type RoutineScope } from './loops.ts';
import { createPluginCallLlm } from './plugin-call-llm.ts';

const home = mkdtempSync(join(tmpdir(), 'qor-factories-'));
// Set before the stores below are built, so that a lookup of the home from here on finds the
// temporary directory.
process.env.QOR_HOME = home;
after(() => rmSync(home, { recursive: true }));
const memory = new LongTermMemory(home);

const settings: Record<string, unknown> = {
  chat: { systemPrompt: 'Be brief.' },
  llm: { provider: 'openai', vendors: {} },
  marketplace: {},
};

/**
 * Services given by a test replace the stubs, because they are spread last. Empty objects are
 * enough where a test asks only whether a service was handed on. The context is returned too, for
 * building further loops on it.
 */
function conversations(services: object = {}) {
  const context = {
    host: { llmFetch: fetch, networkFetch: fetch },
    settingsService: { get: (section: string) => settings[section] ?? {}, getSecret: async () => null },
    memoryManager: new MemoryManager(memory, new SessionStore({ name: 'main' })),
    sideChatMemoryManager: new MemoryManager(memory, new SessionStore({ name: 'side-chat' })),
    memoryCaptureService: {},
    idleScheduler: {},
    sessionGoalStore: {},
    ...services,
  } as unknown as BootstrapContext;
  return { context, ...buildConversations(context) };
}

/**
 * Keeps the given names whose dependency is defined, in the order given, so the result can be
 * compared with a part of the same list.
 */
const has = ({ deps }: { deps: ConversationLoopDeps }, ...names: string[]) =>
  names.filter((name) => (deps as object as Record<string, unknown>)[name] !== undefined);

test('panes get their own conversation up to the limit, and a released one makes room', async () => {
  const { conversationLoop: main, ...groups } = conversations();
  const pane = groups.resolveChatGroupLoop('group-1');
  assert.equal(groups.resolveChatGroupLoop('group-1'), pane);
  groups.resolveChatGroupLoop('group-2');
  groups.resolveChatGroupLoop('group-3');
  // The main conversation counts toward the limit: with three panes open, 3 + 1 reaches it and a
  // fourth pane is refused.
  assert.throws(() => groups.resolveChatGroupLoop('group-4'), { code: 'chat-group-limit-reached' });
  // Works at the limit too, since `resolve` looks for an existing conversation before it counts.
  assert.equal(groups.resolveChatGroupLoop('main'), main);
  assert.equal(groups.findLoopBySessionId(pane.getSessionId()), pane);
  // `holding` searches the panes alone, so it does not find the session of the main conversation.
  assert.equal(groups.paneChatLoops.holding(main.getSessionId()), undefined);

  await groups.releaseChatGroupLoop('group-1');
  assert.equal(groups.findChatGroupLoop('group-1'), undefined);
  groups.resolveChatGroupLoop('group-4');
  // Main is put first by the list itself. The panes follow in the order they were made, so
  // `group-4` comes last and does not take the place of `group-1`.
  assert.deepEqual(
    groups.listChatGroupLoops().map(({ chatGroupId }) => chatGroupId),
    ['main', 'group-2', 'group-3', 'group-4'],
  );
});

test('only the main conversation learns from the user and works while they are away', () => {
  const { conversationLoop, sideChatConversationLoop, resolveChatGroupLoop } = conversations();
  const names = ['memoryCaptureService', 'idleScheduler', 'sessionGoalStore', 'rationaleCoordinatorFactory'];
  // The context has no `rationaleCoordinatorFactory`, so even the main conversation is without the
  // fourth name.
  assert.deepEqual(has(conversationLoop, ...names), names.slice(0, 3));
  assert.deepEqual(has(resolveChatGroupLoop('group-1'), ...names), ['sessionGoalStore']);
  assert.deepEqual(has(sideChatConversationLoop, ...names), []);
});

test('a pane that turns to another project leaves the prompt of the others alone', async () => {
  const { conversationLoop, resolveChatGroupLoop } = conversations();
  const [first, second] = ['first', 'second'].map((name) => mkdtempSync(join(home, `${name}-`))) as [string, string];
  const project = (projectRoot: string) => ({ projectRoot, projectName: 'p' });
  for (const [loop, root] of [
    [conversationLoop, first],
    [resolveChatGroupLoop('group-1'), second],
  ] as const) {
    // Lets both temporary folders through, so the outcome does not depend on how projects are
    // authorized.
    loop.deps.authorizeProject = (projectRoot) => ({ projectRoot });
    await loop.newConversation('main', project(root));
  }
  // Built after the pane has turned to the second folder. A prompt builder shared by both would
  // show that folder here.
  const prompt = conversationLoop.deps.systemPromptBuilder!.build();
  assert.match(prompt, /Be brief\./);
  assert.equal(prompt.includes(first) && !prompt.includes(second), true);
});

test('a session is open in one pane at a time', async () => {
  const { conversationLoop, resolveChatGroupLoop } = conversations();
  const pane = resolveChatGroupLoop('group-1');
  const sessionId = conversationLoop.getSessionId();
  // Saved first, so that the refusal below is due to the conversation that holds the session and
  // not to a session without rows.
  await conversationLoop.deps.memoryManager!.sessions.saveSession(sessionId, [{ role: 'user', content: 'mine' }]);
  assert.equal(await pane.loadSession(sessionId), false);
  // The main conversation moves on to another session, which frees the old one for the pane.
  await conversationLoop.newConversation();
  assert.equal(await pane.loadSession(sessionId), true);
});

/**
 * One tool, `look`, that belongs to the plugin `maps`; the last row below forces that plugin and
 * so expects the tool by name.
 */
const { toolRegistry } = fakeTools({ look: async () => ({}) }, { source: 'plugin', pluginId: 'maps' });

// The first two rows expect an empty list of plugins: a missing or unresolved scope allows none,
// instead of all. In the third, `mail` is allowed but nothing is forced. The fourth denies every
// plugin, and `maps` comes in through the forced tool while the allowed list stays empty.
for (const [name, scope, allowed, forced] of [
  ['no scope', undefined, [], []],
  ['a scope that was not resolved', { pluginIds: { mode: 'inherit' } }, [], []],
  ['listed plugins', { pluginIds: { mode: 'allow', ids: ['mail'] } }, ['mail'], []],
  ['one forced plugin alone', { pluginIds: { mode: 'deny-all' }, forcedPluginIds: ['maps'] }, [], ['look']],
] as const satisfies readonly (readonly [string, RoutineScope | undefined, string[], string[]])[]) {
  test(`a routine with ${name} may use no more than that`, () => {
    const { context, systemPromptBuilder } = conversations();
    const services = { ...context, systemPromptBuilder, toolRegistry: toolRegistry as ToolRegistryPort };
    const { deps } = createRoutineConversationLoop(services as never, { scope });
    assert.deepEqual([...deps.allowedPluginIds!], allowed);
    assert.deepEqual([...(deps.forcedActiveToolNames ?? [])], forced);
    assert.equal(deps.headless && deps.stripRoutineSummary, true);
  });
}

test('a plugin asks the model so many times, then waits until its oldest call is long ago', async () => {
  // A clock moved by hand, so the test need not wait for the time to pass.
  let now = 0;
  const rows: string[] = [];
  const call = createPluginCallLlm(
    { callLlm: async (prompt) => `${prompt}!` },
    { log: ({ type, input }) => void rows.push(`${type} ${input}`) },
    { now: () => now },
  );
  // Twenty calls at time 0 use up what `maps` may ask, so the twenty-first, just below, is
  // refused.
  for (let n = 0; n < 20; n += 1) assert.equal(await call('maps', 'where'), 'where!');
  await assert.rejects(call('maps', 'where'), /maps.*callLlm rate-limit exceeded/);
  // A refused call is logged as well, with the limit of 20 and the span of 600000.
  assert.match(rows.at(-1)!, /^error .*maps.*callLlm rate-limit exceeded.*20.*600000/);
  // Calls are counted for each plugin on its own, so `mail` gets through while `maps` is at its
  // limit.
  await call('mail', 'who');
  // The edge of the span: calls made at 0 no longer count at exactly 600000.
  now = 600_000;
  await call('maps', 'where');
  // The row gives the length of the prompt, 5 for `where`.
  assert.match(rows.at(-1)!, /^tool_call .*maps.*callLlm promptLen=5/);
});
