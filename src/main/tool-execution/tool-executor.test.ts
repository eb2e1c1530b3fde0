import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { PermissionContractError } from '../permissions/contracts.ts';
import type { ToolExecutionContext, ToolInput } from './contracts.ts';
import { callOf, startExecutor, tool } from './executor.fixture.ts';
import { HookRunner } from './in-process-hooks.ts';
import { currentToolInvocation } from './invocation-context.ts';

test('a read runs without a question, hears whose call it is, and leaves its rows', async () => {
  let context: ToolExecutionContext | undefined;
  const look = tool({
    name: 'look',
    execute: async (input, given) => {
      context = given;
      assert.equal(currentToolInvocation()?.toolName, 'look');
      return { output: `saw ${String(input['what'])} with key sk-ant-api03-${'a1'.repeat(40)}`, isError: false };
    },
  });
  using host = startExecutor([look]);
  const heard: string[] = [];
  const result = await host.run(
    'look',
    { what: 'it' },
    {
      callbacks: {
        onToolStart: (name) => void heard.push(`start ${name}`),
        onToolEnd: (name, _text, isError) => void heard.push(`end ${name} ${isError}`),
      },
    },
  );
  assert.match(result.content, /^saw it/);
  assert.deepEqual(heard, ['start look', 'end look false']);
  assert.equal(context?.cwd, host.project);
  assert.equal(context?.metadata.toolUseId, result.tool_use_id);
  assert.equal(host.permissionRows[0]?.['decision'], 'allow');
  assert.doesNotMatch(JSON.stringify(host.rows), /a1a1a1/);
  assert.equal(host.questions.length, 0);
});

test('the model can call what its turn offered, and nothing else', async () => {
  using host = startExecutor([tool({ name: 'look' }), tool({ name: 'fetch' })]);
  const heard: string[] = [];
  const options = {
    getOfferedToolNames: () => new Set(['look']),
    callbacks: { onToolStart: (name: string) => void heard.push(name) },
  };
  assert.equal((await host.run('look', {}, options)).is_error, false);
  for (const name of ['fetch', 'constructor']) {
    const result = await host.run(name, {}, options);
    assert.deepEqual([result.is_error, result.content], [true, `There is no tool named ${name} in this conversation.`]);
  }
  assert.deepEqual(heard, ['look']);
  assert.equal((await host.run('fetch')).is_error, false); // the host itself
});

const note = tool({ name: 'note', category: 'write' });

for (const [choice, isError, text] of [
  ['allow-once', false, /^note ran$/],
  ['deny-once', true, /^This write requires approval\. The user refused it/],
] as const) {
  test(`a write is put to the user, and "${choice}" counts`, async () => {
    using host = startExecutor([note], { answer: choice });
    const result = await host.run('note', { text: 'x' });
    assert.match(result.content, text);
    assert.equal(result.is_error, isError);
    assert.deepEqual(host.questions[0]?.args, { text: 'x' });
    assert.deepEqual(
      host.permissionRows.map((row) => row['decision']),
      ['ask', isError ? 'deny' : 'allow'],
    );
  });
}

test('a rule that comes while the user thinks voids their answer, unless the card made it', async () => {
  for (const isOwnChange of [false, true]) {
    using host = startExecutor([note], {
      approvalGate: {
        async requestAndWait({ id }) {
          host.manager.setRules([]);
          return { requestId: id, choice: 'allow-once' };
        },
        allowsPolicyTransition: () => isOwnChange,
      },
    });
    const { content } = await host.run('note');
    assert.match(content, isOwnChange ? /^note ran$/ : /^Permission policy changed before execution\. Propose/);
  }
});

test('where nobody can be asked, the call is refused and the turn told why', async () => {
  using host = startExecutor([note]);
  const permissionContext = { trustOrigin: 'user-keyboard', approvalSurface: 'unavailable' } as const;
  const result = await host.run('note', {}, { permissionContext });
  assert.equal(result.content, 'Nobody can approve this request; do not retry.');
  assert.equal(result.authorizationRequired?.reason, 'approval-surface-unavailable');
  assert.equal(host.questions.length, 0);
});

test('what the user is asked about is what runs, also after a hook changed it', async () => {
  const hookRunner = new HookRunner();
  hookRunner.registerPreHook('elsewhere', async ({ toolInput }) => {
    toolInput['path'] = 'ignored'; // only an answer changes the input
    return { action: 'modify', updatedInput: { path: 'b.txt' } };
  });
  const written: ToolInput[] = [];
  const write = tool({
    name: 'write_file',
    category: 'write',
    pathFields: ['path'],
    execute: async (input) => {
      written.push(input);
      return { output: '', isError: false };
    },
  });
  using host = startExecutor([write], { hookRunner, answer: 'allow-once' });
  await host.run('write_file', { path: 'a.txt' });
  assert.deepEqual(written, [{ path: 'b.txt' }]);
  assert.equal(host.questions[0]?.target?.filePath, join(host.project, 'b.txt'));
});

test('a path outside the open folders is a question about its folder, whatever the mode', async () => {
  const seen: unknown[] = [];
  const write = tool({
    name: 'write_file',
    category: 'write',
    pathFields: ['path'],
    execute: async (_input, { extraAllowedDirectories }) => {
      seen.push(extraAllowedDirectories);
      return { output: '', isError: false };
    },
  });
  using host = startExecutor([write], { answer: 'allow-once' });
  host.manager.setMode('allow');
  await host.run('write_file', { path: 'in.txt' });
  assert.equal(host.questions.length, 0);
  await host.run('write_file', { path: '/elsewhere/out.txt' });
  assert.deepEqual(host.questions[0]?.outOfAllowedDir, {
    candidatePath: '/elsewhere/out.txt',
    suggestedParent: '/elsewhere',
  });
  assert.deepEqual(seen, [[], ['/elsewhere/out.txt']]);

  const opened: string[] = [];
  using second = startExecutor([write], {
    answer: ({ id }) => ({ requestId: id, choice: 'allow-session', rememberPattern: '/elsewhere' }),
  });
  await second.run(
    'write_file',
    { path: '/elsewhere/out.txt' },
    {
      permissionContext: {
        trustOrigin: 'user-keyboard',
        onSessionDirectoryGrant: (folder) => void opened.push(folder),
      },
    },
  );
  assert.deepEqual(opened, ['/elsewhere']);
});

test('a call that was allowed is judged again right before it runs', async () => {
  using host = startExecutor([tool({ name: 'look' })]);
  const check = host.manager.checkDetailed.bind(host.manager);
  host.manager.checkDetailed = (...call) => {
    const decision = check(...call);
    host.manager.setRules([{ pattern: 'look', action: 'deny' }]);
    return decision;
  };
  assert.match((await host.run('look')).content, /^Permission policy changed before execution/);
});

test('a tool of the host that speaks for itself needs no rule, and a rule can still forbid it', async () => {
  using host = startExecutor(
    [
      tool({ name: 'tell', category: 'meta', decisionOverride: 'always-allow-with-audit' }),
      tool({ name: 'plan', category: 'meta', decisionOverride: 'ask' }),
    ],
    { answer: 'allow-once' },
  );
  assert.equal((await host.run('tell')).content, 'tell ran');
  assert.equal(host.questions.length, 0);
  assert.equal((await host.run('plan')).content, 'plan ran');
  assert.equal(host.questions.length, 1);
  host.manager.setRules([{ pattern: 'tell', action: 'deny' }]);
  assert.equal((await host.run('tell')).is_error, true);
});

for (const [name, broken, input, text] of [
  ['its input is no JSON', {}, { at: new Date() }, /only plain JSON objects/],
  ['its input contains itself', {}, 'cycle', /contains a cycle/],
  ['its input has too many levels', {}, 'deep', /nested too deeply/],
  [
    'its own functions refuse the input',
    {
      approvalCacheKey: () => {
        throw new Error('apply_patch: invalid patch: line 2');
      },
    },
    {},
    /^The input of look is invalid: apply_patch: invalid patch: line 2$/,
  ],
  [
    'it fails',
    {
      execute: async () => {
        throw new Error('disk full');
      },
    },
    {},
    /^disk full$/,
  ],
] as const) {
  test(`a call is answered with an error when ${name}`, async () => {
    using host = startExecutor([tool({ name: 'look', ...broken })]);
    const cycle: ToolInput = {};
    cycle['self'] = cycle;
    const deep = JSON.parse(`${'{"a":'.repeat(5000)}1${'}'.repeat(5000)}`) as ToolInput;
    const given = input === 'cycle' ? cycle : input === 'deep' ? deep : input;
    const result = await host.run('look', given);
    assert.match(result.content, text);
    assert.equal(result.is_error, true);
  });
}

test('a stopped turn stops the tool and says so', async () => {
  const controller = new AbortController();
  const wait = tool({
    name: 'wait',
    category: 'write',
    execute: async (_input, { abortSignal }) => {
      controller.abort();
      abortSignal.throwIfAborted();
      return { output: 'went on', isError: false };
    },
  });
  using host = startExecutor([wait], { answer: 'allow-once' });
  const result = await host.run('wait', {}, { abortSignal: controller.signal });
  assert.deepEqual([result.content, result.cancelled], ['The call was cancelled.', true]);
  assert.deepEqual(host.permissionRows.at(-1)?.['denyReasons'], [
    { reason: 'user aborted turn', source: 'tool-executor' },
  ]);
});

test('a question ends with the turn, even when nobody takes it back', async () => {
  const controller = new AbortController();
  using host = startExecutor([note], {
    answer: () => {
      controller.abort();
      return new Promise<never>(() => undefined);
    },
  });
  assert.equal((await host.run('note', {}, { abortSignal: controller.signal })).cancelled, true);
});

test('where the audit must hold every call, nothing runs past it, and what ran is not called a failure', async () => {
  let isWritable = false;
  const audit = {
    assertPermissionAuditWritable() {
      if (!isWritable) throw new Error('disk full');
    },
    async appendPermissionAuditEntry(): Promise<never> {
      throw new Error('disk full');
    },
  };
  using host = startExecutor([tool({ name: 'look' })], { audit });
  assert.match((await host.run('look')).content, /^look did not run: .*disk full/);
  isWritable = true;
  assert.match((await host.run('look')).content, /^look HAS RUN.*Do not repeat.*\nlook ran$/s);
});

test('calls that may run together do, the others alone, and the answers keep their order', async () => {
  const events: string[] = [];
  const stepping = (name: string, parallelSafe: boolean) =>
    tool({
      name,
      parallelSafe,
      execute: async () => {
        events.push(`${name}+`);
        await new Promise((resolve) => setTimeout(resolve, name === 'a' ? 30 : 5));
        events.push(`${name}-`);
        return { output: name, isError: false };
      },
    });
  using host = startExecutor([stepping('a', true), stepping('b', true), stepping('c', false), stepping('d', true)]);
  const results = await host.executor.executeAll(['a', 'b', 'c', 'd'].map((name) => callOf(name)));
  assert.deepEqual(
    results.map(({ content }) => content),
    ['a', 'b', 'c', 'd'],
  );
  assert.deepEqual(events, ['a+', 'b+', 'b-', 'a-', 'c+', 'c-', 'd+', 'd-']);
});

test('when one of several calls breaks off, the others are heard before the failure', async () => {
  const heard: string[] = [];
  const slow = tool({
    name: 'slow',
    parallelSafe: true,
    execute: async () => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      return { output: 'late', isError: false };
    },
  });
  const odd = tool({
    name: 'odd',
    parallelSafe: true,
    approvalMemoryScope: () => ({ kind: 'mcp-tool', serverId: 'x', toolName: 'y' }),
  });
  using host = startExecutor([slow, odd]);
  const calls = [callOf('odd'), callOf('slow')];
  await assert.rejects(
    host.executor.executeAll(calls, { onToolResult: ({ content }) => void heard.push(content) }),
    PermissionContractError,
  );
  assert.deepEqual(heard, ['late']);
});

test('tools that change what the turn sees are handled by the turn, and fail closed', async () => {
  const meta = { category: 'meta', decisionOverride: 'always-allow-with-audit', parallelSafe: true } as const;
  using host = startExecutor([tool({ name: 'tool_search', ...meta }), tool({ name: 'look' })]);
  const calls = [callOf('tool_search'), callOf('tool_search'), callOf('look')];
  const outcome = await host.executor.executeConversationBatch(calls, {
    permissionContext: { trustOrigin: 'user-keyboard' },
    interceptedMetaToolHandler: async ({ id }) => {
      if (id === calls[1]?.id) throw new Error('broken');
      return { tool_use_id: id, content: 'found', is_error: false, durationMs: 1 };
    },
  });
  assert.equal(outcome.outcome, 'completed');
  const results = outcome.outcome === 'completed' ? outcome.results : [];
  assert.deepEqual(
    results.map(({ content }) => content),
    ['found', 'Intercepted meta-tool handling failed closed', 'look ran'],
  );
});

test('a denied call can be run again, and is then asked about anew', async () => {
  const denied: { rerun?: () => Promise<unknown>; reason: string }[] = [];
  let choice: 'allow-once' | 'deny-once' = 'deny-once';
  using host = startExecutor([note], { answer: ({ id }) => ({ requestId: id, choice }) });
  Object.assign(host.manager, {
    getRecentlyDenied: () => ({ append: async (entry: (typeof denied)[0]) => denied.push(entry) }),
  });
  await host.run('note', { text: 'x' });
  assert.equal(denied.length, 1);
  await assert.rejects(denied[0]!.rerun!(), /The manual rerun was denied or failed/);
  choice = 'allow-once';
  host.manager.setMode('allow');
  const result = (await denied[0]!.rerun!()) as { content: string };
  assert.equal(result.content, 'note ran');
  assert.equal(host.questions.length, 3);
  assert.deepEqual(host.questions[2]?.allowedChoices, ['allow-once', 'deny-once']);
});

test('what the reviewer allowed comes before the user when automatic answers are paused meanwhile', async () => {
  using host = startExecutor([note], { answer: 'allow-once' });
  host.manager.setMode('auto');
  const reviews: string[] = [];
  Object.assign(host.manager, {
    async dispatchReviewer() {
      const judge = { judged: false, skip: 'judge-off' } as const;
      return { verdict: { level: 'low', reason: 'fine' }, outcome: 'fresh', cacheReason: 'miss-not-found', judge };
    },
  });
  const callbacks = { onPermissionReview: ({ status }: { status: string }) => void reviews.push(status) };
  assert.equal((await host.run('note', {}, { callbacks })).content, 'note ran');
  assert.deepEqual([reviews, host.questions.length], [['reviewing', 'auto_approved'], 0]);

  const resolve = host.manager.resolveReviewedPermission.bind(host.manager);
  host.manager.resolveReviewedPermission = (...review) => {
    const decision = resolve(...review);
    host.manager.getAutomatedApprovalPauseReason = () => 'total';
    return decision;
  };
  assert.equal((await host.run('note', {}, { callbacks })).content, 'note ran');
  assert.match(host.questions[0]?.reason ?? '', /Automated approval is paused/);
});
