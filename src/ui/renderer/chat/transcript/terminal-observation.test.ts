/*
 * Runs the terminal observation against a fake bridge that records each request and lets a test
 * send events by hand. Answers come through promises, so a test awaits one turn of the event loop
 * before it looks at what an answer changed. What is checked is the published state, the order of
 * the requests with their seq, and whether the listener is gone.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TerminalObservation } from './terminal-observation.ts';

type Request = { action: string; targetId?: string; seq?: number };

/**
 * Scripted answers are used up in order for each action. After that every request gets the usual
 * one, which binds target t at seq 3.
 */
function followed(answers: Record<string, unknown[]> = {}) {
  const sent: Request[] = [];
  const listeners = new Set<(events: unknown[]) => void>();
  const observation = new TerminalObservation(
    {
      onAgentObservation(handler) {
        listeners.add(handler);
        return () => void listeners.delete(handler);
      },
      async acknowledgeObservation(request) {
        const { action } = request as Request;
        sent.push(request as Request);
        const usual = { ok: true, observation: { targetId: 't', sessionId: 's', seq: 3 } };
        return (answers[action]?.shift() ?? usual) as { ok: boolean };
      },
    },
    's',
  );
  // base is declared further down, which works because it is read only when fire is called.
  const fire = (...events: object[]) => {
    for (const listener of [...listeners]) listener(events.map((event) => ({ ...base, ...event })));
  };
  const base = { source: 'terminal', actor: 'agent', sessionId: 's', target: { id: 't' }, kind: 'snapshot', seq: 4 };
  const ids = () => observation.getSnapshot().commands.map(({ id }) => id);
  return {
    observation,
    sent,
    listeners,
    fire,
    ids,
    actions: () => sent.map(({ action, seq }) => `${action} ${seq ?? ''}`),
  };
}

const commands = (...ids: string[]) => ({ after: { commands: ids.map((id) => ({ id, toolUseId: id })) } });

test('commands that arrive before the answer are kept, each state is acknowledged once, and old events change nothing', async () => {
  const { observation, fire, ids, actions, listeners } = followed();
  observation.connect();
  // For target t the queue keeps seq 5 and ignores the later-listed seq 4. The event of the other
  // session is filtered out before the queue.
  fire({ seq: 5, ...commands('a') }, { seq: 4, ...commands('old') }, { sessionId: 'other', seq: 9, ...commands('x') });
  await turn();
  assert.deepEqual(ids(), ['a']);
  fire({ seq: 5, ...commands('again') });
  // Of c0 to c39 the last 32 stay, so the list runs from c8 to c39.
  fire({ seq: 6, ...commands(...Array.from({ length: 40 }, (_, n) => `c${n}`)) });
  assert.equal(ids().length, 32);
  assert.equal(ids().at(-1), 'c39');
  fire({ seq: 7, kind: 'status', after: { code: 'resync-required' } });
  assert.deepEqual(observation.getSnapshot(), { commands: [], error: 'resync-required' });
  observation.dispose();
  // The first request has no seq, hence the trailing space. The release carries seq 3 from the
  // binding, not the 7 that was seen last.
  assert.deepEqual(actions(), ['subscribe-terminal ', 'rendered 5', 'rendered 6', 'rendered 7', 'release 3']);
  assert.equal(listeners.size, 0);
});

test('a session that is refused is asked for once more when the conversation moves on', async () => {
  const { observation, actions, listeners } = followed({
    'subscribe-terminal': [{ ok: false, error: 'unauthorized' }],
  });
  observation.connect();
  await turn();
  assert.equal(listeners.size, 0);
  assert.equal(observation.getSnapshot().error, undefined);
  observation.conversationMovedOn();
  // The second call does nothing, because connecting again has already cleared the refusal.
  observation.conversationMovedOn();
  await turn();
  assert.deepEqual(actions(), ['subscribe-terminal ', 'subscribe-terminal ', 'rendered 3']);
});

test('an answer that comes after the view has gone is released, and a failed release is only noted', async () => {
  const warned = mock.method(console, 'warn', () => {});
  const { observation, actions } = followed({ release: [{ ok: false, error: 'bad-request' }] });
  observation.connect();
  observation.dispose();
  await turn();
  assert.deepEqual(actions(), ['subscribe-terminal ', 'release 3']);
  assert.deepEqual(warned.mock.calls[0]?.arguments, ['Terminal observation release failed.']);
  mock.restoreAll();
});

test('too much before the answer, and an acknowledgement that fails, are said to the user', async () => {
  const flooded = followed();
  flooded.observation.connect();
  // Seventeen different targets are needed to pass the limit of 16: events for one target would
  // replace each other in the queue.
  flooded.fire(...Array.from({ length: 17 }, (_, n) => ({ target: { id: `t${n}` }, ...commands('a') })));
  assert.equal(flooded.observation.getSnapshot().error, 'resync-required');

  const failing = followed({ rendered: [{ ok: false, error: 'bad-request' }] });
  failing.observation.connect();
  await turn();
  assert.deepEqual(failing.observation.getSnapshot(), { commands: [], error: 'unavailable' });
});
