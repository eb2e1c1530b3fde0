/*
 * Drives whole turns of a ConversationLoop against a scripted model server, then checks four
 * things: the turn's result, the events sent out, the rows left in the history and the bodies of
 * the requests. startConversation takes the script and, where needed, tools or other dependencies;
 * `await using` disposes of the chat when its scope ends. A turn starts through chat.say or
 * directly through chat.loop.runTurn when a test needs its own callbacks. Several tests call
 * setScript and speak once more, to show that the conversation is still usable after an abort or a
 * failure.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { contextTooLong } from '../../../test/model-server/reply.ts';
import type { ChatMessage } from '../../shared/chat-message.ts';
import type { SessionStore } from '../sessions/session-store.ts';
import { userContentText } from './history/token-estimate.ts';
import { PostTurnHookChain } from './post-turn/post-turn-hook-chain.ts';
import { fakeTools, startConversation } from './conversation.fixture.ts';
import type { ScriptHooksPort } from './service-ports.ts';

/**
 * Runs of one kind shrink to a single entry, so the number of streamed pieces does not matter.
 * Neighbours are compared before loop.decision is dropped, so two equal kinds with a decision
 * between them both stay.
 */
const kinds = (events: { kind: string }[]) =>
  events.map(({ kind }) => kind).filter((kind, index, all) => kind !== all[index - 1] && kind !== 'loop.decision');
/**
 * Tool results are named by the id of their call, which is what the tests on order and pairing
 * look at.
 */
const outline = (rows: ChatMessage[]) =>
  rows.map((row) =>
    row.role === 'tool_result' ? `result ${row.toolUseId}` : `${row.role} ${userContentText(row.content)}`,
  );

test('a turn streams reasoning and text, runs the tools that are called, and ends once', async () => {
  const tools = fakeTools({ read_file: async ({ input }) => ({ content: `text of ${String(input.path)}` }) });
  await using chat = await startConversation(
    [
      {
        reasoning: 'Look first.',
        text: 'One moment. ',
        toolCalls: [{ id: 't1', name: 'read_file', arguments: { path: 'a' } }],
      },
      { text: ['It says ', 'hello.'], usage: { input: 120, output: 7 } },
    ],
    tools,
  );
  const result = await chat.say('What does a say?');

  // The text is that of the last round alone: 'One moment. ' came with the tool call and stays in
  // its own assistant row.
  assert.equal(result.text, 'It says hello.');
  assert.equal(result.stopReason, 'end_turn');
  assert.deepEqual(
    result.toolCalls.map(({ name, isError }) => [name, isError]),
    [['read_file', false]],
  );
  // The two pieces 'It says ' and 'hello.' show as one text delta here. Usage is reported once,
  // after the last round, although the turn took two requests.
  assert.deepEqual(kinds(chat.events), [
    'turn.started',
    'user.message',
    'assistant.reasoning.delta',
    'assistant.text.delta',
    'assistant.round.completed',
    'tool.started',
    'tool.completed',
    'assistant.text.delta',
    'assistant.round.completed',
    'usage.reported',
    'turn.completed',
  ]);
  assert.deepEqual(outline(chat.loop.history.getMessages()), [
    'user What does a say?',
    'assistant One moment. ',
    'result t1',
    'assistant It says hello.',
  ]);
  // The second request must carry what the tool returned, or the model could not answer from it.
  assert.match(JSON.stringify(chat.server.requests[1]!.body), /text of a/);
  // The summary of the turn hangs on its last row; 120 is the input usage scripted for the second
  // reply.
  const summary = chat.loop.history.getMessages().at(-1)?.meta as { turnSummary: { tokensIn: number } };
  assert.equal(summary.turnSummary.tokensIn, 120);
});

test('results stand in the order of the calls, however they came in', async () => {
  let releaseFirst = () => {};
  // The executor of a promise runs at once, so releaseFirst is the real resolver before any tool
  // starts.
  const firstMayEnd = new Promise<void>((resolve) => (releaseFirst = resolve));
  // The slow tool can end only after the fast one has run. A loop that ran its calls one after the
  // other would hang here.
  const tools = fakeTools({
    slow: async () => {
      await firstMayEnd;
      return {};
    },
    fast: async () => {
      // The release waits for the next pass of the event loop, so this call returns before the
      // slow one does.
      setImmediate(releaseFirst);
      return {};
    },
  });
  await using chat = await startConversation(
    [
      {
        toolCalls: [
          { id: 'a', name: 'slow', arguments: {} },
          { id: 'b', name: 'fast', arguments: {} },
          { id: 'c', name: 'fast', arguments: '{"broken' },
        ],
      },
      { text: 'Both ran.' },
    ],
    tools,
  );
  await chat.say('Run both');
  const rows = chat.loop.history.getMessages();
  // The slice skips the user row and the assistant row that made the calls. Call b ended before a,
  // yet a stands first.
  assert.deepEqual(outline(rows).slice(2, 5), ['result a', 'result b', 'result c']);
  // Row 4 belongs to call c, whose arguments are not valid JSON. It gets a result as well, so that
  // no call stays unanswered.
  assert.match(userContentText(rows[4]!.content), /not run/);
});

test('an abort in the middle of an answer keeps what was said, and the next turn works', async () => {
  await using chat = await startConversation({ text: 'Once upon a', ending: 'silence' });
  const stop = new AbortController();
  // Aborting from the first text delta makes sure that part of the answer has already arrived.
  const running = chat.loop.runTurn('Tell a story', { onTextDelta: () => stop.abort(new Error('stop')) }, stop.signal);
  const result = await running;
  assert.equal(result.stopReason, 'interrupted');
  assert.equal(chat.loop.hasActiveTurn(), false);
  const last = chat.loop.history.getMessages().at(-1);
  // The partial answer is kept as a row and marked, so that a reader can tell it from a finished
  // one.
  assert.equal(last?.meta?.interrupted, true);
  assert.notEqual(last?.content, '');

  chat.server.setScript({ text: 'The end.' });
  assert.equal((await chat.say('Go on')).text, 'The end.');
});

for (const [name, breaksOff] of [
  ['the user stops it', false],
  ['the executor fails', true],
] as const) {
  // Both cases break the middle one of three calls, and must leave the same rows behind.
  test(`a tool round that ends early leaves every call with a result: ${name}`, async () => {
    const stop = new AbortController();
    const tools = fakeTools({
      quick: async () => ({}),
      endless: async (_toolUse, { abortSignal }) => {
        if (breaksOff) throw new Error('broken pipe');
        // An abort fired right here would come before anybody listens, and the wait below would
        // never end.
        setImmediate(() => stop.abort(new Error('stop')));
        await once(abortSignal!, 'abort');
        throw abortSignal!.reason;
      },
    });
    await using chat = await startConversation(
      [
        { toolCalls: ['quick', 'endless', 'quick'].map((tool, n) => ({ id: `t${n}`, name: tool, arguments: {} })) },
        { text: 'I see.' },
      ],
      tools,
    );
    const { stopReason } = await chat.say('Run them', { abortSignal: stop.signal });
    // A tool that throws does not end the turn: the model gets its second round and says 'I see.'
    // Only the abort interrupts.
    assert.equal(stopReason, breaksOff ? 'end_turn' : 'interrupted');
    const results = chat.loop.history.getMessages().filter((row) => row.role === 'tool_result');
    // The broken call gets an error result marked as cancelled, while its neighbours t0 and t2
    // keep their own.
    assert.deepEqual(
      results.map(({ toolUseId, isError, meta }) => [toolUseId, isError, meta?.toolDisplay?.cancelled]),
      [
        ['t0', false, undefined],
        ['t1', true, true],
        ['t2', false, undefined],
      ],
    );
    const ended = chat.events.filter((event) => event.kind === 'tool.completed');
    assert.equal(ended.length, 3);

    chat.server.setScript({ text: 'Ready.' });
    assert.equal((await chat.say('Still there?')).text, 'Ready.');
  });
}

test('a second turn is refused while one runs, and so is one during a change of session', async () => {
  await using chat = await startConversation({ text: 'Busy', ending: 'silence' });
  let second: Promise<unknown> | undefined;
  await chat.loop.runTurn('First', {
    onTextDelta: () => {
      // Text may come in several pieces; only the first starts the second turn. Its rejection is
      // caught at once, and the abort that follows ends the first turn, which would otherwise stay
      // silent.
      second ??= chat.loop.runTurn('Second');
      second.catch(() => chat.loop.abortCurrentTurn(new Error('stop')));
    },
  });
  await assert.rejects(second!, { code: 'conversation-loop:turn-in-progress' });
  // A change of session refuses a turn under a different code, even though no turn is running by
  // now.
  await chat.loop.runSessionTransition('test', async () => {
    await assert.rejects(chat.loop.runTurn('Third'), { code: 'conversation-loop:session-transition-in-progress' });
  });
  // Neither refused turn got as far as the model.
  assert.equal(chat.server.requests.length, 1);
});

test('a model that fails ends the turn with one error, a notice in the history, and a rejected promise', async () => {
  await using chat = await startConversation(contextTooLong);
  await assert.rejects(chat.say('Hello'), { code: 'turn-failed' });
  // A failed turn still reports its usage and completes, so a listener that waits for the end is
  // not left hanging.
  assert.deepEqual(kinds(chat.events).slice(-3), ['turn.error', 'usage.reported', 'turn.completed']);
  const failed = chat.events.find((event) => event.kind === 'turn.error');
  assert.equal(failed?.failure.category, 'context');
  assert.equal(chat.loop.history.getMessages().at(-1)?.meta?.systemNotice, 'context-error');

  chat.server.setScript({ text: 'Hi.' });
  await chat.say('Again');
  // The notice is for whoever reads the history; the words of the failure must not go to the model
  // with the next message.
  assert.doesNotMatch(JSON.stringify(chat.server.requests.at(-1)!.body), /too long/);
});

test('guidance joins the next round; what comes too late is given back', async () => {
  const told: string[] = [];
  const tools = fakeTools({
    look: async () => {
      const noted = { onInjected: () => told.push('injected') };
      // The tool runs inside the turn, so a turn is active and another round is still to come. The
      // spaces around the text are trimmed.
      assert.equal(chat.loop.enqueueGuidance(' Only the north side ', noted), 'queued');
      return {};
    },
  });
  await using chat = await startConversation(
    [{ toolCalls: [{ name: 'look', arguments: {} }] }, { text: 'North it is.' }],
    tools,
  );
  assert.equal(chat.loop.enqueueGuidance('too early'), 'no-active-turn');
  const running = chat.loop.runTurn('Look around', {
    // Text arrives only in the last round, after which no request follows, so this guidance can
    // only be dropped.
    onTextDelta: () => void chat.loop.enqueueGuidance('too late', { onDropped: (reason) => told.push(reason) }),
  });
  await running;
  assert.match(JSON.stringify(chat.server.requests[1]!.body), /Only the north side/);
  // The callback may run for more than one piece and queue guidance each time; the set reduces the
  // repeated reasons to one.
  assert.deepEqual([...new Set(told)], ['injected', 'turn-ended']);
});

test('guidance is tested in a fixed order', async () => {
  await using chat = await startConversation({ text: 'x', ending: 'silence' });
  // Nothing is awaited before the first guidance, so the turn must count as active as soon as it
  // is called.
  const running = chat.say('Go');
  const give = (text: string) => chat.loop.enqueueGuidance(text);
  // 8,000 characters is the longest text that passes, and 8,001 is refused. Only the last of these
  // three enters the queue.
  assert.deepEqual([give('  '), give('x'.repeat(8_001)), give('x'.repeat(8_000))], ['empty', 'too-long', 'queued']);
  // One item waits already and fifteen more make sixteen, the most the queue holds.
  for (let n = 1; n < 16; n += 1) give('more');
  assert.equal(give('one too many'), 'queue-full');
  const lease = chat.loop.beginSessionTransition('test');
  // Blank text would be 'empty', but the change of session is tested before the text is looked at.
  assert.equal(give(' '), 'session-transition');
  assert.throws(() => chat.loop.beginSessionTransition('again'), /transition-in-progress/);
  assert.equal(lease.sessionId, chat.loop.getSessionId());
  // The open transition did not stop the turn, so it has to be aborted before it can be awaited.
  chat.loop.abortCurrentTurn(new Error('stop'));
  await running;
});

test('a call whose id the history holds already gets one of its own', async () => {
  // Both rounds use the same id. Without a new one for the second call, two results would answer
  // to call_0.
  const round = { toolCalls: [{ id: 'call_0', name: 'look', arguments: {} }] };
  await using chat = await startConversation([round, round, { text: 'Done.' }], fakeTools({ look: async () => ({}) }));
  await chat.say('Look twice');
  const ids = chat.loop.history.getMessages().flatMap((row) => (row.role === 'tool_result' ? row.toolUseId : []));
  assert.equal(new Set(ids).size, 2);
});

test('at the cap of its rounds the model says where things stand, without tools', async () => {
  // The model asks for a tool as long as it is offered any, so only a request without tools can
  // bring it to an end.
  await using chat = await startConversation(
    ({ body }) => (body.tools ? { toolCalls: [{ name: 'look', arguments: {} }] } : { text: 'Half done.' }),
    fakeTools({ look: async () => ({}) }),
  );
  const { text, stopReason } = await chat.say('Look', { maxRounds: 2 });
  // Two rounds with tools use up the cap, and a third request without tools fetches the closing
  // words.
  assert.deepEqual([text, stopReason, chat.server.requests.length], ['Half done.', 'round-cap', 3]);
});

test('hooks that refuse a prompt, or cannot be asked, keep it from the model', async () => {
  // A clear refusal and a hook that breaks are treated alike: if no permission can be had, the
  // prompt does not go out.
  for (const answer of [
    async () => ({ decision: 'deny' as const, reason: 'secret' }),
    () => Promise.reject(new Error('x')),
  ]) {
    const scriptHookManager = { runUserPromptSubmit: answer, runLifecycleEvent: async () => undefined };
    await using chat = await startConversation({ text: 'never' }, { scriptHookManager });
    await assert.rejects(chat.say('Hello'), { code: 'prompt-denied' });
    // The prompt leaves no row either, so it cannot slip into a later request.
    assert.deepEqual([chat.server.requests.length, chat.loop.history.length], [0, 0]);
    assert.equal(chat.events.filter(({ kind }) => kind === 'turn.error').length, 1);
  }
});

test('hooks hear once how each turn ended, but not of a sub-agent as if it were the conversation', async () => {
  const heard: object[] = [];
  const scriptHookManager: ScriptHooksPort = {
    runUserPromptSubmit: async () => ({ decision: 'allow', reason: '' }),
    async runLifecycleEvent(event, sessionId, _origin, details) {
      if (event === 'Stop') heard.push({ sessionId, ...details });
    },
  };
  const tools = fakeTools({ look: async () => ({}) });
  const script = [{ toolCalls: [{ name: 'look', arguments: {} }] }, { text: 'Done.' }];
  await using chat = await startConversation(script, { ...tools, scriptHookManager });
  await chat.say('Look');
  chat.server.setScript(contextTooLong);
  await assert.rejects(chat.say('Again'));
  const sessionId = chat.loop.getSessionId();
  // The comparison is partial, so other details may be present. The tool count belongs to the
  // turn: one for the first, none for the failed one.
  assert.partialDeepStrictEqual(heard, [
    { sessionId, stopReason: 'end_turn', toolCount: 1, stopHookActive: false },
    { sessionId, stopReason: 'error', toolCount: 0 },
  ]);
  chat.loop.initializeConversation('subagent');
  chat.server.setScript({ text: 'Found.' });
  await chat.say('Search');
  // The sub-agent's turn ended too, but its Stop was not reported, so the count stays at two.
  assert.equal(heard.length, 2);
});

test('work on a project that was taken away ends, and says so', async () => {
  await using chat = await startConversation({ text: 'Working', ending: 'silence' });
  // No turn is running, so this must leave no mark. With one, the turn below would end without its
  // request, as 'More' does further down.
  chat.loop.revokeProjectWork();
  const running = chat.loop.runTurn('Work', { onTextDelta: () => chat.loop.revokeProjectWork() });
  assert.deepEqual([(await running).projectWorkRevoked, (await running).stopReason], [true, 'interrupted']);
  // The mark outlives the turn in which it was set: later turns of the same session end without
  // asking the model.
  assert.equal((await chat.say('More')).projectWorkRevoked, true);
  assert.equal(chat.server.requests.length, 1);
});

test('a message with too many blocks of MCP servers is refused before the model sees it', async () => {
  await using chat = await startConversation({ text: 'never' });
  // Three blocks in each of three attachments make nine in one message.
  const text = '<mcp-resource uri="x" trust="untrusted-server-data">x</mcp-resource>'.repeat(3);
  const attachments = Array.from({ length: 3 }, () => ({ type: 'text' as const, text }));
  await assert.rejects(chat.say('Read all', { attachments }), { code: 'too-many-resources' });
  // The refusal comes before the user.message event, but the turn still opens and closes properly.
  assert.deepEqual(kinds(chat.events), ['turn.started', 'turn.error', 'turn.completed']);
  assert.equal(chat.server.requests.length, 0);
});

test('the user hears that a turn could not be saved, and gets their answer all the same', async () => {
  const sessions = { saveSession: () => Promise.reject(new Error('no space left')) } as unknown as SessionStore;
  const memoryManager = { sessions };
  // The failure must be reported in the same way with a chain of post-turn hooks and without one.
  for (const deps of [
    { memoryManager },
    { memoryManager, postTurnHookChain: new PostTurnHookChain({ memoryManager }) },
  ]) {
    await using chat = await startConversation([{ text: 'Here it is.' }], deps);
    assert.equal((await chat.say('A question')).text, 'Here it is.');
    // The failed save is announced before the turn completes, and does not reject the promise that
    // carries the answer.
    assert.deepEqual(kinds(chat.events).slice(-2), ['session.save.failed', 'turn.completed']);
  }
});
