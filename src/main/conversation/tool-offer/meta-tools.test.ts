/*
 * Checks how the model widens its own tools, on two levels. The two tables call
 * `searchToolCatalog` and `expandRequestedPlugins` directly with hand-built state and compare the
 * answer, the counters and the sets that the calls change in place. The later tests run whole
 * conversations over a small fake registry and executor, then read the tool lists of the recorded
 * requests. They cover how long a found tool stays on offer, and how a message from another agent
 * is held back, allowed or denied.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authorizationRequiredStateForOutput } from '../../permissions/authorization-required.ts';
import type { ConversationLoopDeps, TurnToolScope } from '../contracts.ts';
import { startConversation } from '../conversation.fixture.ts';
import {
  expandRequestedPlugins,
  PLUGIN_EXPANSIONS_PER_SESSION,
  PLUGIN_EXPANSIONS_PER_TURN,
} from './plugin-expansion.ts';
import { emptyToolRegistry } from '../without-tools.ts';
import { searchToolCatalog, TOOL_SEARCHES_PER_TURN } from './tool-search.ts';

const tool = (name: string, description = '') => ({ name, description });

// The last column lists the promoted names in rank order. For "send mail", `mail_send` scores 3 +
// 3 for its name and 1 for "Sends", which makes 7; `mail_list` scores 3 for "mail" alone and comes
// second.
for (const [name, query, turnCount, answer, promoted] of [
  ['a query without a word', ' a - ', 0, /at least one word/, []],
  ['no query', undefined, 0, /"query"/, []],
  ['a tool that is loaded, in other letters', 'READ_File', 0, /read_file is loaded already/, []],
  ['tools that are all loaded', 'read', 0, /loaded already: read_file/, []],
  ['a tool of the catalogue', 'send mail', 0, /mail_send/, ['mail_send', 'mail_list']],
  ['one search too many', 'mail', TOOL_SEARCHES_PER_TURN, /limit of 10/, []],
  ['nothing that fits', 'rocket', 0, /No tool fits "rocket"/, []],
] as const) {
  test(`tool_search: ${name}`, () => {
    const state = {
      turnCount,
      sessionCount: 0,
      activeToolNames: new Set<string>(),
      loadedTools: [tool('read_file')],
      catalog: [tool('mail_list', 'Lists messages'), tool('mail_send', 'Sends a message')],
    };
    const search = searchToolCatalog([{ id: 't', name: 'tool_search', input: { query } }], state);
    assert.match(search.results[0]!.content, answer);
    assert.deepEqual(search.promotedToolNames, promoted);
    // Just a search that promotes something uses up the limit; refusals and "loaded already"
    // answers leave the count as it was.
    assert.equal(search.turnCount - turnCount, promoted.length > 0 ? 1 : 0);
    // The caller's set is changed in place, and a Set keeps insertion order, so this comparison
    // checks the ranking as well.
    assert.deepEqual([...state.activeToolNames], promoted);
  });
}

// `counted` is both the expected step of the two counters and the expected size of the session
// set.
for (const [name, pluginId, turnCount, sessionCount, answer, counted] of [
  ['no id', undefined, 0, 0, /Available: mail, notes/, 0],
  ['an unknown plugin', 'rocket', 0, 0, /no plugin rocket/, 0],
  ['one that is available', 'mail', 0, 0, /mail is active/, 1],
  ['one too many for the turn', 'mail', PLUGIN_EXPANSIONS_PER_TURN, 0, /this turn/, 0],
  ['one too many for the session', 'mail', 0, PLUGIN_EXPANSIONS_PER_SESSION, /this conversation/, 0],
] as const) {
  test(`request_plugin: ${name}`, () => {
    const sessionActivatedPluginIds = new Set<string>();
    const expansion = expandRequestedPlugins([{ id: 't', name: 'request_plugin', input: { pluginId } }], {
      turnCount,
      sessionCount,
      activePluginIds: new Set(),
      availablePluginIds: new Set(['mail', 'notes']),
      sessionActivatedPluginIds,
      // With every plugin reported as disabled, a granted request has to land in
      // `sessionActivatedPluginIds`, which the size check below relies on.
      isPluginEnabled: () => false,
    });
    assert.match(expansion.results[0]!.content, answer);
    assert.deepEqual([expansion.turnCount, expansion.sessionCount], [turnCount + counted, sessionCount + counted]);
    assert.equal(sessionActivatedPluginIds.size, counted);
  });
}

/** Hands both meta tools to their handler, as the real executor does. */
function metaTools(): Partial<ConversationLoopDeps> {
  // `mail_send` gets a schema only once its name is in `activeToolNames`, so its presence in a
  // request proves the promotion.
  const schemas = (scope: TurnToolScope) => [
    { name: 'tool_search', description: '', input_schema: {} },
    ...[...scope.activeToolNames].map((name) => ({ name, description: '', input_schema: {}, source: 'plugin' })),
  ];
  return {
    toolRegistry: {
      ...emptyToolRegistry,
      getToolSchemasForScope: schemas,
      getToolCatalogForScope: () => [
        { name: 'mail_send', description: 'Sends mail', source: 'plugin', pluginId: 'mail' },
      ],
      findByName: (name) => ({ name, description: '', source: 'builtin', category: 'meta' }),
    },
    // No tool really runs here: each call goes straight to the intercepting handler, and the
    // non-null assertion makes a null answer break the test.
    createToolExecutor: () => ({
      executeAll: async () => [],
      executeSealedRationaleResume: async () => assert.fail(),
      executeConversationBatch: async (toolUses, { interceptedMetaToolHandler }) => ({
        outcome: 'completed',
        results: await Promise.all(toolUses.map(async (toolUse) => (await interceptedMetaToolHandler!(toolUse))!)),
      }),
    }),
  };
}
const searching = [{ toolCalls: [{ name: 'tool_search', arguments: { query: 'mail' } }] }, { text: 'Found.' }];

test('a tool that was found is offered in the next round, and in the next turn', async () => {
  await using chat = await startConversation(searching, metaTools());
  await chat.say('Find the mail tool');
  await chat.say('Thanks');
  // The pattern wants the name as a complete string value followed by another key. It looks at
  // `tools` alone, so a mention of the name in the message history does not count.
  const offered = chat.server.requests.map(({ body }) => /mail_send","/.test(JSON.stringify(body.tools)));
  // The three requests are the round that searches, the round that gets the search result, and the
  // second turn, which inherits the tool through the scope of the last one.
  assert.deepEqual(offered, [false, true, true]);
});

test("another agent's message cannot widen the tools where nobody can be asked", async () => {
  const audit: string[] = [];
  await using chat = await startConversation(searching, {
    ...metaTools(),
    approvalSurface: 'unavailable',
    auditLogger: { log: ({ input = '' }) => void audit.push(input) },
  });
  const result = await chat.say('Find it', { inputOrigin: 'agent-message', approvalReasonPrefix: 'Scout' });
  assert.equal(result.stopReason, 'authorization-required');
  // The record is read through `authorizationRequiredStateForOutput` because only records that the
  // host issued count; a look-alike object would not do.
  assert.equal(authorizationRequiredStateForOutput(result.authorizationRequired)?.toolName, 'tool_search');
  assert.deepEqual(audit, ['cross-agent-meta-authorization-required:tool_search']);
  // A single request shows that the turn stopped at the held call and did not go back to the model
  // with the refusal.
  assert.equal(chat.server.requests.length, 1);
});

for (const [choice, finds] of [
  ['allow-once', true],
  ['deny-once', false],
] as const) {
  test(`where somebody can be asked, the answer decides: ${choice}`, async () => {
    const approvalGate = { requestAndWait: async () => ({ choice, requestId: 'r' }) };
    await using chat = await startConversation(searching, { ...metaTools(), approvalGate });
    await chat.say('Find it', { inputOrigin: 'agent-message', approvalReasonPrefix: 'Scout' });
    // Index 1 is the round after the decision. A denial does not end the turn here: the model is
    // asked again, with its tools unchanged.
    assert.equal(/mail_send","/.test(JSON.stringify(chat.server.requests[1]!.body.tools)), finds);
  });
}
