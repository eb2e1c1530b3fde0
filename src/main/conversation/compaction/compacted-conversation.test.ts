/*
 * Runs compaction through a real conversation loop against a scripted model server and a session
 * store in a temporary home. The open helper wires these together and answers summary requests
 * separately, so each script deals with ordinary turns only. The tests then drive the loop by
 * saying things, restoring prepared histories or compacting by hand, and check the history, the
 * events and what the store holds. The last group feeds fixed estimates to the check that runs
 * before a request.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test, type TestContext } from 'node:test';
import {
  type AnswerReply,
  contextTooLong,
  type ModelServerRequest,
  type Reply,
} from '../../../../test/model-server/model-server.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { DEFAULT_CHAT } from '../../../shared/settings/chat.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../../logging/logger.ts';
import { oneShotOf } from '../../memory/reviewer-model.ts';
import { MemoryReviewerService } from '../../memory/reviewer.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { ConversationLoopDeps } from '../contracts.ts';
import { fakeTools, startConversation, type TestConversation } from '../conversation.fixture.ts';
import { TurnJournal } from '../turn/turn-journal.ts';
import { SUMMARY_HEADINGS } from './summary-document.ts';

attachLogTarget({ write: () => undefined });

/**
 * Every expected heading is present, and the repeated sentence is what the tests later look for to
 * recognise a summary.
 */
const summary = { text: SUMMARY_HEADINGS.map((heading) => `## ${heading}\nThe bridge is blue.`).join('\n') };
/**
 * Summary requests are told apart by this tag in their body, so no ordinary message in these tests
 * may contain it.
 */
const asksForSummary = ({ body }: ModelServerRequest) => JSON.stringify(body).includes('<compact-conversation>');
const user = (content: string): ChatMessage => ({ role: 'user', content, meta: { messageId: randomUUID() } });
const says = (content: string): ChatMessage => ({ role: 'assistant', content, meta: { messageId: randomUUID() } });

/** The model answers as the script says, and summaries by itself. */
async function open(
  t: TestContext,
  script: (request: ModelServerRequest) => Reply | Promise<Reply>,
  {
    summarise = () => summary,
    ...deps
  }: Partial<ConversationLoopDeps> & {
    summarise?: () => AnswerReply | Promise<AnswerReply>;
  } = {},
) {
  const store = new SessionStore({ home: temporaryHome(t) });
  // The closure reads chat, which is declared below. That works because it is called only once the
  // conversation has started; an earlier call would throw.
  const memoryReviewer = new MemoryReviewerService({ resolveActiveChatOneShot: () => oneShotOf(chat.loop) });
  const chat: TestConversation = await startConversation(
    (request) => (asksForSummary(request) ? summarise() : script(request)),
    {
      memoryManager: { sessions: store },
      // Journals write to the same store the tests read from, so history in memory and on disk can
      // be compared.
      createTurnJournal: (sessionId, history) => new TurnJournal(store, sessionId, history),
      memoryReviewer,
      ...deps,
    },
  );
  t.after(() => chat[Symbol.asyncDispose]());
  const seen = (kind: string) => chat.events.filter((event) => event.kind === kind);
  const say = (input: string) => chat.say(input);
  return { loop: chat.loop, server: chat.server, say, store, seen };
}

/**
 * Each turn is two rows, a short question and an answer of 16,000 characters, so five turns give
 * ten rows.
 */
const longTurns = (count: number) =>
  Array.from({ length: count }, (_, turn) => [user(`Question ${turn}`), says('x'.repeat(16_000))]).flat();

test('a turn with more results than the model can read goes on from a summary, and is whole on disk', async (t) => {
  let rounds = 0;
  // The first 20 requests get a tool call and the 21st gets the answer. At 7,000 characters a
  // result, that is 140,000 characters within a single turn.
  const { loop, server, store, say, seen } = await open(
    t,
    () => (rounds++ < 20 ? { toolCalls: [{ name: 'look', arguments: {} }] } : { text: 'Blue.' }),
    fakeTools({ look: async () => ({ content: 'y'.repeat(7_000) }) }),
  );
  const { text } = await say('Which colour has the bridge?');
  assert.equal(text, 'Blue.');
  assert.equal(rounds, 21);
  assert.ok(seen('compaction.completed').length >= 1);
  assert.equal(seen('compaction.failed').length, 0);

  const { messages } = server.requests.at(-1)!.body as { messages: { role: string; content: string }[] };
  // Summary and question must share the first message, with the assistant's row right after it.
  const [first, second] = messages.filter(({ role }) => role !== 'system');
  assert.match(JSON.stringify(first), /The bridge is blue[^]*Which colour has the bridge\?/);
  assert.equal(second?.role, 'assistant');

  const rows = loop.getHistory().getMessages();
  // Uncompacted there would be 42 rows: one question, 20 calls, 20 results and one answer.
  assert.ok(rows.length < 30, `${rows.length} of 42 rows are left`);
  assert.equal(store.loadSession(loop.sessionId)?.length, rows.length);
  const { checkpoints, summaryPreamble } = store.loadSessionMetadata(loop.sessionId)!;
  assert.match(summaryPreamble!, /The bridge is blue/);
  assert.equal(checkpoints?.at(-1)?.compactNum, loop.compactNum);

  // Branching from the first checkpoint must bring back the rows that compaction took out of the
  // live history.
  const branch = await loop.branchFromCheckpoint(1);
  const before = store.loadSession(branch.newSessionId)!;
  assert.equal(before.length, checkpoints![0]!.messageCountAtTrigger + 1, 'the summary, and all that it replaced');
});

test('a refused request is shortened even where nothing is by itself, until that stops helping', async (t) => {
  let limit = 90_000;
  // Refuses by the length of the whole request body in characters. Summary requests never get
  // here, so they succeed at any limit.
  const server = (request: ModelServerRequest) =>
    JSON.stringify(request.body).length > limit ? contextTooLong : { text: 'Yes.' };
  const { loop, say, seen } = await open(t, server);
  const settings = loop.settingsService;
  // Automatic compaction is switched off for this loop, so a refusal is the only thing left that
  // can start one. Other sections still come from the real settings.
  loop.deps.settingsService = {
    ...settings,
    get: ((section: 'chat') =>
      section === 'chat' ? { ...DEFAULT_CHAT, autoCompact: false } : settings.get(section)) as typeof settings.get,
  };
  // Two turns alone are too long, and turns are what is kept.
  loop.history.restore([user('Early'), says('x'.repeat(50_000)), user('Late'), says('x'.repeat(50_000))]);
  // Both old answers together exceed 90,000 characters while one alone does not, so the turn
  // succeeds only after the history was shortened.
  assert.equal((await say('Go on.')).text, 'Yes.');
  assert.deepEqual(
    seen('compaction.started').map((event) => 'triggerSource' in event && event.triggerSource),
    ['force-recover'],
  );
  assert.equal(loop.contextErrorRecoveryCount, 0);

  // From here every ordinary request is refused, however short. Four failing turns must report
  // exhaustion once, not once per turn.
  limit = 0;
  for (let turn = 0; turn < 4; turn += 1) await say('More.').catch(() => undefined);
  assert.equal(seen('compaction.recovery.exhausted').length, 1);
  assert.equal(loop.recoveryExhausted, true);
  // A turn that succeeds again has to lift the block.
  limit = 90_000;
  await say('Better?');
  assert.equal(loop.recoveryExhausted, false);
});

test('the user shortens a conversation, with a topic, and hears what became of it', async (t) => {
  const { loop, store, server, say } = await open(t, () => ({ text: 'Yes.' }));
  assert.match((await loop.manualCompact()).summary, /short enough/);
  loop.history.restore(longTurns(5));
  // Deliberately not awaited: the second call must arrive while the first still holds the lock.
  const running = loop.manualCompact({ focus: 'bridges' });
  assert.match((await loop.manualCompact()).summary, /already/);
  const { compacted, summary: answer, removedMessageCount } = await running;
  // Ten rows go in and six are removed, which leaves the last two turns.
  assert.deepEqual([compacted, removedMessageCount], [true, 6]);
  assert.match(answer, /summary #1: 6\./);
  // The body is JSON, so the line break after the tag appears as a backslash and an n.
  assert.match(JSON.stringify(server.requests[0]!.body), /<compact-focus>\\nbridges/);
  assert.equal(loop.isCompacting, false);

  // Another turn is played, then the session is left and loaded again, to show that the stored
  // rows equal those in memory.
  await say('And now?');
  const rows = loop.getHistory().getMessages();
  await loop.newConversation();
  await loop.loadSession(store.listSessions({})[0]!.id);
  assert.deepEqual(loop.getHistory().getMessages(), rows);
});

test('a session that was left while its summary was written stays as it was, and so does the next one', async (t) => {
  // Two promises fix the order: one tells that the summary was asked for, the other holds the
  // answer back.
  const writing = Promise.withResolvers<void>();
  const gone = Promise.withResolvers<AnswerReply>();
  const { loop } = await open(t, () => ({ text: 'Yes.' }), {
    summarise: () => {
      writing.resolve();
      return gone.promise;
    },
  });
  loop.history.restore(longTurns(5));
  const running = loop.manualCompact();
  await writing.promise;
  await loop.newConversation();
  // The answer arrives while the summary is still pending, so leaving a session does not wait for
  // the model.
  assert.deepEqual(await running, {
    compacted: false,
    compactedAt: null,
    summary: 'The conversation was not shortened: session transition started',
    removedMessageCount: 0,
  });
  // The late summary must not touch the new, empty conversation or its compaction number.
  gone.resolve(summary);
  assert.deepEqual([loop.history.length, loop.compactNum], [0, 0]);
});

test('what is said while a summary is written stays, and without a copy of the old messages none is removed', async (t) => {
  const { loop, store } = await open(t, () => ({ text: 'Yes.' }), {
    summarise: () => {
      // Runs on each summary request, so the failed and the successful attempt each add one
      // message.
      loop.history.append(user('Meanwhile'));
      return summary;
    },
  });
  const rows = longTurns(5);
  loop.history.restore(rows);
  // Without the snapshot the removed rows could not be restored, so a failure here has to stop the
  // removal.
  const keep = t.mock.method(store, 'saveCheckpointSnapshot', async () => {
    throw new Error('disk full');
  });
  assert.match((await loop.manualCompact()).summary, /not shortened: disk full/);
  // All ten rows are still there, plus the one said meanwhile.
  assert.equal(loop.history.length, rows.length + 1);
  keep.mock.restore();
  assert.equal((await loop.manualCompact()).compacted, true);
  assert.deepEqual(
    loop.history
      .getMessages()
      .slice(-2)
      .map(({ content }) => content),
    ['Meanwhile', 'Meanwhile'],
  );
});

test('a message that alone is too long is cut once, and the list of messages says so', async (t) => {
  const { loop, store } = await open(t, () => ({ text: 'Yes.' }));
  // One turn only: there is nothing older to summarise, but the answer of 200,000 characters is
  // too long by itself.
  const rows = [user('Read this.'), says('x'.repeat(200_000))];
  loop.history.restore(rows);
  const { summary: answer } = await loop.manualCompact();
  assert.equal(answer, 'Long messages cut to their ends: 1.');
  // A marker row is put in front and both messages stay.
  const [boundary, ...rest] = loop.history.getMessages();
  assert.deepEqual([boundary?.content, rest.length], ['[compact #1: content truncated]', 2]);
  assert.equal(boundary?.meta?.checkpointMeta?.contextTokensAfter, loop.lastContextInputTokens);
  assert.equal(store.loadSessionMetadata(loop.sessionId)?.summaryPreamble, undefined);
  // The snapshot holds the messages at full length, as they were before the cut.
  assert.deepEqual(store.loadCheckpointSnapshot(loop.sessionId, 1), rows);
  // The shortened message is not cut a second time, so this run finds nothing to do.
  assert.equal((await loop.manualCompact()).compacted, false);
});

// The cases sit around a threshold of 20,480 tokens. In the fourth the provider counted 18,500
// when the estimate was 10,000; growth of 2,000 since then makes 20,500, which is over.
for (const [name, estimated, state, decision] of [
  ['below the threshold', 20_479, { lastContextInputTokens: 20_000 }, 'not-reached below-threshold'],
  ['at the threshold', 20_480, {}, 'fired estimate'],
  ['that the provider counts higher', 20_000, { lastContextInputTokens: 20_500 }, 'fired context-tokens'],
  [
    'that grew since the last one',
    12_000,
    { lastContextInputTokens: 18_500, lastContextInputProjectionTokens: 10_000 },
    'fired context-tokens',
  ],
  ['during another compaction', 30_000, { isCompacting: true }, 'skipped concurrent-compaction-lock'],
  ['after recoveries that did not help', 30_000, { recoveryExhausted: true }, 'skipped recovery-exhausted'],
] as const) {
  test(`before a request ${name}: ${decision}`, async (t) => {
    const { loop } = await open(t, () => ({ text: 'Yes.' }));
    await loop.whenProviderReady();
    Object.assign(loop, state);
    const decisions: string[] = [];
    const projection = { systemPrompt: '', toolSchemas: [], estimateCurrent: () => estimated };
    const isShorter = await loop.runPreflightGuard(projection, undefined, {
      onDecision: ({ outcome, reason }) => void decisions.push(`${outcome} ${reason}`),
    });
    // The conversation is empty, so even a guard that fires shortens nothing and returns false.
    assert.deepEqual([isShorter, ...decisions], [false, decision]);
  });
}
