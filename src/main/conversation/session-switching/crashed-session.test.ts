/*
 * Kills a real child process in the middle of a turn and checks that the session can be taken up
 * from what lies on the disk. The child tells over the process channel what it has saved, a
 * predicate picks the report at which it is killed, and a host in this process loads the session
 * from the same home. The scenarios run once for each moment in the table. Rows are compared as
 * outlines, by role and text or by the id of a tool result.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { type CrashPlan, outlineOf, type SavedProgress, startHost } from './crashing-host.fixture.ts';

const HOST = new URL('./crashing-host.fixture.ts', import.meta.url);

/** Runs a host until the moment has come, and kills it there. Answers the session that it was in. */
async function crash(plan: CrashPlan, isMoment: (saved: SavedProgress) => boolean): Promise<string> {
  const host = fork(HOST);
  // Subscribed before the plan is sent, so a quick exit is not missed. A host that ended by itself
  // would have no signal and fail the assertion below.
  const exit = once(host, 'exit');
  let sessionId = '';
  host.on('message', (message: SavedProgress | { sessionId: string }) => {
    // The child sends its session id before it takes any input, so the id is known when the kill
    // comes.
    if ('sessionId' in message) sessionId = message.sessionId;
    else if (isMoment(message)) host.kill('SIGKILL');
  });
  host.send(plan);
  const [, signal] = await exit;
  assert.equal(signal, 'SIGKILL');
  return sessionId;
}

const toolRound = {
  text: 'I look.',
  toolCalls: ['works', 'hangs', 'works'].map((name, n) => ({ id: `t${n}`, name, arguments: {} })),
};

const moments = {
  'in the middle of an answer': {
    script: [{ text: 'Hello.' }, { text: ['Once upon', ' a time'], ending: 'silence' as const }],
    // The answer comes in two pieces, and a partial of just 'Once upon' lets the host run on.
    isMoment: (saved: SavedProgress) => 'partial' in saved && saved.partial === 'Once upon a time',
    left: ['assistant Once upon a time'],
  },
  'in the middle of a tool round': {
    script: [{ text: 'Hello.' }, toolRound],
    // t2 is saved while t1 still hangs, so the result t1 and the empty answer expected below
    // cannot have come from the tool or the model.
    isMoment: (saved: SavedProgress) => 'rows' in saved && saved.rows.includes('result t2'),
    left: ['assistant I look.', 'result t0', 'result t1', 'result t2', 'assistant '],
  },
};

for (const [name, { script, isMoment, left }] of Object.entries(moments)) {
  const before = ['user Hi', 'assistant Hello.', 'user Go', ...left];

  async function afterCrash(t: TestContext) {
    const home = temporaryHome(t);
    const sessionId = await crash({ home, script, inputs: ['Hi', 'Go'] }, isMoment);
    const store = new SessionStore({ home });
    const host = await startHost(store, { text: 'I am back.' });
    t.after(() => host[Symbol.asyncDispose]());
    assert.equal(await host.loop.loadSession(sessionId), true);
    // Checked before any test goes on, so each one starts from a session that was recovered whole.
    assert.deepEqual(outlineOf(host.loop.history.getMessages()), before);
    const stored = async (id = sessionId) => {
      // Without this wait the read could overtake a save that is still under way.
      await store.whenSaved(id);
      return outlineOf(store.loadSession(id) ?? []);
    };
    const say = (input: string) => host.say(input);
    return { home, sessionId, store, loop: host.loop, server: host.server, say, stored };
  }

  test(`a host is killed ${name}: the next one has all of it once, and goes on`, async (t) => {
    const { say, loop, stored, server, store, sessionId } = await afterCrash(t);
    assert.deepEqual(await stored(), before);
    assert.equal((await say('And now?')).text, 'I am back.');
    const after = [...before, 'user And now?', 'assistant I am back.'];
    assert.deepEqual(outlineOf(loop.history.getMessages()), after);
    assert.deepEqual(await stored(), after);
    // The turn now lies in the saved rows, so no in-flight record of it may remain beside them.
    assert.equal(existsSync(store.folders.inFlightTurn(sessionId)), false);
    // The first request already carries the new question: loading the session asked the model
    // nothing.
    assert.match(JSON.stringify(server.requests[0]!.body), /And now/);
  });

  test(`a host is killed ${name}, and the next one too: nothing is lost or doubled`, async (t) => {
    const { home, sessionId, store } = await afterCrash(t);
    const plan = { home, sessionId, script: { text: 'Again', ending: 'silence' as const }, inputs: ['And now?'] };
    await crash(plan, (saved) => 'partial' in saved);
    const after = [...before, 'user And now?', 'assistant Again'];
    // This store was opened before the second crash and must still see what the other process
    // wrote.
    assert.deepEqual(outlineOf(store.loadSession(sessionId)!), after);
  });

  test(`a host is killed ${name}: what is rewound afterwards stays away`, async (t) => {
    const { loop, stored, store, sessionId, say } = await afterCrash(t);
    // Keeps the first question and answer. The interrupted turn must not come back from the disk,
    // neither now nor with the next turn.
    loop.history.truncate(2);
    await store.saveSession(sessionId, loop.history.getMessages());
    assert.deepEqual(await stored(), before.slice(0, 2));
    await say('Something else');
    assert.deepEqual(await stored(), ['user Hi', 'assistant Hello.', 'user Something else', 'assistant I am back.']);
  });

  test(`a host is killed ${name}: the session outlives a change to others`, async (t) => {
    const { loop, stored, sessionId, say } = await afterCrash(t);
    await loop.newConversation();
    assert.deepEqual(loop.history.getMessages(), []);
    await say('New');
    const newId = loop.getSessionId();
    assert.equal(await loop.loadSession(sessionId), true);
    // Coming back by a switch must give the same rows as the first load after the crash, with
    // nothing recovered a second time.
    assert.deepEqual(outlineOf(loop.history.getMessages()), before);
    assert.equal(await loop.loadSession(newId), true);
    assert.deepEqual(await stored(newId), ['user New', 'assistant I am back.']);
    assert.deepEqual(await stored(), before);
  });
}
