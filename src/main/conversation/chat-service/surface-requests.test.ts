/*
 * Tests three request handlers against small services written by hand: a change of permission
 * mode, the summary of a day and the probe of a plugin. Each test checks the answers, and where it
 * matters also what the handler asked of its services. `permissions` builds the services of the
 * first test, the other two build theirs in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { generateDailyInsight } from './daily-insight.ts';
import {
  type PermissionModeContext,
  type PermissionModeService,
  requestPermissionModeChange,
} from './permission-mode-request.ts';
import { type PluginBundleContext, probePluginSkillHook } from './plugin-bundle-snapshot.ts';

/**
 * `done` logs each applied command and then 'told' for the broadcast, so a test sees the order and
 * also what did not happen. `more` replaces single methods.
 */
function permissions(more: Partial<PermissionModeService> = {}) {
  const done: unknown[] = [];
  const service: PermissionModeService = {
    resolvePermissionModeApprovalBypass: (source) => source,
    isExternalApprovalBypass: (bypass) => bypass?.source === 'local-api-approval',
    // Reads the flag after the mode: 'auto --durable' gives durable true, 'auto' alone gives
    // false. 'odd' stands for text that cannot be parsed.
    parsePermissionModeCommand: (text) => {
      const [mode = '', ...rest] = text.split(' ');
      return mode === 'odd'
        ? { ok: false, error: "invalid mode 'odd'" }
        : { mode, durable: rest.includes('--durable') };
    },
    // Logs before it refuses, so a forbidden 'allow' still appears in `done`, but without 'told'.
    applyPermissionModeCommand: async (command) => {
      done.push(command);
      return command.mode === 'allow'
        ? { ok: false, error: 'external-mode-forbidden', message: 'no' }
        : { ok: true, mode: command.mode };
    },
    ...more,
  };
  const deps = { permissionManager: {}, broadcastPermissionConfigChanged: () => void done.push('told') };
  // Holds only the parts the handler needs here, hence the cast below.
  const context = { conversationLoop: { deps }, loadPermissionModeService: async () => service };
  return { done, context: context as unknown as PermissionModeContext };
}

const fromOutside = { source: 'local-api-approval', trustOrigin: 'cli', explicitUserAction: true };

test('a change of mode from outside lasts until Qor closes, any other for good', async () => {
  // Each row holds the mode, its source, the expected error and the expected log. 'odd' fails in
  // parsing and 7 is no text, and both must leave the log empty.
  for (const [mode, source, error, done] of [
    ['auto', undefined, undefined, [{ mode: 'auto', durable: true }, 'told']],
    ['auto', fromOutside, undefined, [{ mode: 'auto', durable: false }, 'told']],
    ['allow', fromOutside, 'external-mode-forbidden', [{ mode: 'allow', durable: false }]],
    ['odd', undefined, 'invalid-mode', []],
    [7, undefined, 'invalid-mode', []],
  ] as const) {
    // Built anew for each row, because the logs would otherwise run together.
    const requested = permissions();
    const answer = await requestPermissionModeChange(requested.context, mode, source);
    assert.equal(answer.ok ? undefined : answer.error, error);
    assert.deepEqual(requested.done, done);
  }
  // Only the loader of the service is missing here. The manager is present in `deps`, and the
  // answer is still that there is none.
  const { conversationLoop } = permissions().context;
  assert.partialDeepStrictEqual(await requestPermissionModeChange({ conversationLoop }, 'auto'), {
    error: 'no-permission-manager',
  });
});

test('a day is summed up from what is known of it, and a failure is an answer', async () => {
  let prompt = '';
  const answering = (answer: () => string) => ({
    // Keeps the prompt, so that the test can look at what the model was given.
    generateText: async (text: string) => {
      prompt = text;
      return answer();
    },
  });
  // Each part has a fault: the date lacks its zeros, one session has no title, another is no
  // record, and the cost is NaN. They must end as 'unknown', as dropped entries and as 0.
  const input = { date: '2027-1-2', sessions: [{ role: 'user' }, { title: 'Roof' }, 'x'], usage: { cost: NaN } };
  const answer = await generateDailyInsight(
    answering(() => ' You\n fixed it. '),
    input,
  );
  assert.partialDeepStrictEqual(answer, { ok: true, summary: 'You fixed it.' });
  // Expects the data as JSON on the fourth line of the prompt, so a change to the lines above it
  // breaks this test.
  assert.deepEqual(JSON.parse(prompt.split('\n')[3]!), {
    date: 'unknown',
    locale: 'ko-KR',
    sessions: [{ title: 'Roof' }],
    starred: [],
    usage: { inputTokens: 0, outputTokens: 0, totalTokens: 0, cost: 0 },
  });
  // An input that is no record is accepted; the error comes from an answer of nothing but white
  // space.
  assert.deepEqual(
    await generateDailyInsight(
      answering(() => ' \n'),
      7,
    ),
    { ok: false, error: 'empty-summary' },
  );
  const failing = answering(() => {
    throw new Error('offline');
  });
  // The error of the model comes back as text in the answer, not as a rejection.
  assert.deepEqual(await generateDailyInsight(failing, {}), { ok: false, error: 'offline' });
});

test('a plugin shows what its active generation brings, and its hooks also without one', async () => {
  // Counts generations that were acquired and not yet released; 0 after the probe proves the
  // release.
  let held = 0;
  // Read at each `acquire`, so setting it later changes what the next probe meets.
  let failure: Error | undefined;
  const owner = { pluginId: 'roof' };
  const generation = { pluginVersion: '1.0.0', generationId: 'g1', artifactGenerationId: 'a1' };
  const tool = (name: string, generationId: string) => ({
    name,
    source: 'plugin',
    pluginGeneration: { ...owner, generationId },
  });
  const deps: PluginBundleContext = {
    scriptHookManager: {
      // Out of order on purpose, b before a, while the snapshot is expected sorted; c has no
      // owner.
      hooksOfType: () => [
        { id: 'b', event: 'pre', matcher: 'shell', owner },
        { id: 'a', event: 'pre', owner },
        { id: 'c', event: 'pre' },
      ],
      // Only b has a matcher, so only b can match 'shell'.
      matchesTool: ({ matcher }, name) => matcher === name,
    },
    pluginBundleLifecycle: {
      acquire: async () => {
        if (failure) throw failure;
        held += 1;
        return { generation, release: () => (held -= 1) };
      },
    },
    skillStore: { loadPluginGeneration: async (_generation, id) => ({ name: id, body: 'Tiles', pluginOwner: owner }) },
    toolRegistry: { listAll: () => [tool('z', 'g1'), tool('old', 'g0'), tool('y', 'g1')] },
  };
  const probe = () => probePluginSkillHook(deps, 'roof', 'tiles', 'shell');
  const snapshot = await probe();
  assert.partialDeepStrictEqual(snapshot, {
    active: { version: '1.0.0', generationId: 'g1' },
    skill: { name: 'plugin:roof:tiles', owner },
    tools: [{ name: 'y' }, { name: 'z' }],
    hooks: { registered: [{ id: 'a' }, { id: 'b' }], matchingPreToolUse: ['b'] },
  });
  assert.equal(held, 0);

  // This failure and the next are plain errors that differ only in their text. This one means no
  // active generation and gives an answer, the other must reach the caller.
  failure = new Error("plugin 'roof' has no active generation");
  assert.partialDeepStrictEqual(await probe(), {
    ok: true,
    active: null,
    tools: [],
    hooks: { matchingPreToolUse: ['b'] },
  });
  failure = new Error('the registry is locked');
  await assert.rejects(probe(), failure);
  // `failure` is still set, so this answer also shows that the id is refused before anything is
  // acquired.
  assert.deepEqual(await probePluginSkillHook(deps, '../x', 'tiles', 'shell'), {
    ok: false,
    error: 'invalid-plugin-id',
  });
});
