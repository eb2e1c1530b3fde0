/*
 * Sends requests that must be refused through the channels of a started chat domain and checks the
 * exact answer. The three tests cover who asks, what the ids and folders point at, and whether the
 * user's own gesture stands behind the request. The cases are mostly tables of a channel with its
 * arguments, so a new channel of the same kind needs just one more row.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/app-contract.ts';
import { startChatDomain, TYPED } from './chat-domain.fixture.ts';

const { chat, sidechat } = CHANNELS;
const EVIL = '../../evil';
const typed = (input: string) => ({ input, attachments: [], ...TYPED });

test('no request of a page that is not ours is answered, and none of its arguments is read', async (t) => {
  const { channels, askAsStranger } = await startChatDomain(t, { text: '' });
  // Reading a property of this object fails the test, so a handler that looks at its arguments
  // before it checks the sender is caught.
  const unread = new Proxy({}, { get: () => assert.fail('an argument was read') });
  // Without a lower bound, an empty channel list would let the loop below pass with nothing
  // tested.
  assert.ok(channels().length > 40);
  for (const channel of channels()) {
    // This channel has no error shape and answers null, for a stranger as for a bad id further
    // down.
    const expected = channel === chat.getWriteDiff ? null : { ok: false, error: 'unauthorized-frame' };
    assert.deepEqual(await askAsStranger(channel, unread, unread, unread, unread), expected, channel);
  }
});

test('an id that names a path, and a folder that the user did not open, lead nowhere', async (t) => {
  const { ask, home } = await startChatDomain(t, { text: '' });
  // The names under home are listed before the requests and again after them, to show that none of
  // these added or removed an entry. File contents are not compared.
  const before = readdirSync(home, { recursive: true });
  const nothing = { ok: false, messages: [] };
  for (const [channel, args, expected] of [
    [chat.sessionHistory, [EVIL], nothing],
    [chat.sessionResume, [EVIL, 'main'], 'invalid-session-id'],
    [chat.sessionUpdate, [{ sessionId: EVIL, archived: true }], 'invalid-session-id'],
    [chat.sessionDelete, [{ sessionId: EVIL }], 'invalid-session-id'],
    [chat.export, ['json', EVIL], 'invalid-session'],
    [chat.getTurnReview, [EVIL, 'main'], 'turn-review-unavailable'],
    [chat.continueLastUser, [{ sessionId: EVIL, intent: TYPED }, 'main'], 'invalid-session-id'],
    [chat.retryEffort, [{ sessionId: EVIL }, 'main', TYPED], 'invalid-session-id'],
    [chat.enterCheckpointView, [{ sessionId: EVIL, compactNum: 1 }, 'main'], 'session-mismatch'],
    [chat.branchFromCheckpoint, [{ sessionId: EVIL, compactNum: 1, intent: TYPED }, 'main'], 'session-mismatch'],
    [chat.getVerbatimToolResult, [{ sessionId: EVIL, toolUseId: 'a' }, 'main'], null],
    [chat.getWriteDiff, [{ sessionId: EVIL, toolUseId: EVIL }], null],
    [chat.getSubAgentTranscript, [{ originSessionId: EVIL, scope: 'wrong' }, 'main'], 'invalid-origin-session-id'],
    [chat.listShellTasks, ['main', EVIL], []],
    [chat.controlShellTask, ['main', EVIL, 'stop', 'x'], 'session-mismatch'],
    [sidechat.send, [{ ...typed('hello'), sessionId: EVIL }], 'invalid-session-id'],
    [sidechat.load, [EVIL], 'invalid-session-id'],
    [sidechat.getSubAgentTranscript, [{ originSessionId: EVIL, childSessionId: EVIL }], 'invalid-origin-session-id'],
    [sidechat.controlShellTask, [EVIL, 'stop', 'x'], 'session-mismatch'],
    [chat.new, [{ projectRoot: '/etc' }, 'main'], 'project-not-allowed'],
    [chat.new, [{ projectRoot: `${home}/..` }, 'main'], 'project-not-allowed'],
  ] as const) {
    const answer = await ask(channel, ...args);
    // A string in the table stands for the error code alone. Other values are compared with the
    // whole answer, and null belongs there too, since its typeof is 'object'.
    if (typeof expected === 'string') assert.equal(answer.error, expected, channel);
    else assert.deepEqual(answer, expected, channel);
  }
  const foreign = await ask(chat.sessions, { projectRoot: '/etc' });
  assert.deepEqual(foreign.sessions, []);
  assert.deepEqual(readdirSync(home, { recursive: true }), before);
});

test('what only the user may cause needs their gesture', async (t) => {
  const { ask } = await startChatDomain(t, { text: '' });
  // The later key wins, so this is TYPED with just the activation taken away. In the send rows it
  // is spread after typed() for the same reason.
  const unproven = { ...TYPED, userActivation: false };
  for (const [channel, args] of [
    [chat.send, [{ ...typed('hello'), ...unproven }, 'main']],
    [chat.editResend, ['id', 'text', 'main', unproven]],
    [chat.retryEffort, [{}, 'main', unproven]],
    [chat.continueLastUser, [{ sessionId: 'a', intent: unproven }, 'main']],
    [chat.branchFromCheckpoint, [{ sessionId: 'a', compactNum: 1, intent: unproven }, 'main']],
    [sidechat.send, [{ ...typed('hello'), ...unproven }]],
  ] as const) {
    // Some rows carry an empty request or a made-up id and still expect this error, so the gesture
    // has to be checked before the rest of the request is judged.
    assert.deepEqual(await ask(channel, ...args), { ok: false, error: 'user-keyboard-required' }, channel);
  }
  // A continuation value stands here in place of an intent. An invented one must not pass for the
  // gesture, and it has an error of its own.
  const forged = { sessionId: 'a', branchContinuation: 'x' };
  assert.equal((await ask(chat.continueLastUser, forged, 'main')).error, 'branch-continuation-refused');
});
