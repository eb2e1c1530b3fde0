/*
 * Checks how a HostTerminalControl passes between its modes, when it raises its generation or
 * tells listeners, and what it keeps of a command's output. The two helpers give the starting
 * points: held has a lease with nothing typed, and typed goes on to open a disclosure for block 5
 * and hands out its sink. No real terminal is involved; the tests write to that sink directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AgentLease, HostTerminalControl, type RevocationReason } from './host-control.ts';

function held() {
  const control = new HostTerminalControl('supported');
  const admitted = control.admit('s', 't', ' make ', '/p');
  assert.ok(admitted.ok);
  return { control, lease: admitted.lease };
}

function typed() {
  const { control, lease } = held();
  let sink = (_text: string) => {};
  control.beginDisclosure(lease, 5, (given) => {
    sink = given;
    return () => {};
  });
  return { control, lease, write: (text: string) => sink(text) };
}

// Only the first two reasons free the terminal; the other four leave it with the user until it is
// handed back.
for (const [reason, mode] of [
  ['closed', 'available'],
  ['turn-ended', 'available'],
  ['user-input', 'taken-over'],
  ['take-over', 'taken-over'],
  ['stop', 'taken-over'],
  ['binding', 'taken-over'],
] as const satisfies readonly (readonly [RevocationReason, string])[]) {
  test(`an agent's command that ends by "${reason}" leaves the terminal ${mode}`, () => {
    const { control, lease } = typed();
    assert.equal(control.revoke(reason), lease);
    assert.deepEqual([control.state().mode, lease.signal.aborted], [mode, true]);
    const { state, interruption } = control.disclosure('s', 't', 5)!;
    assert.deepEqual([state, interruption], ['interrupted', reason]);
  });
}

test('one command at a time, and none after the user took over, until an idle prompt is handed back', () => {
  const { control, lease } = held();
  const reasonOf = () => {
    const result = control.admit('s', 't', 'ls', '/p');
    return result.ok ? 'admitted' : result.reason;
  };
  assert.equal(reasonOf(), 'agent-running');
  control.revoke('user-input');
  assert.equal(reasonOf(), 'taken-over');
  // The refused hand back changes nothing, so the next one, with an idle prompt, still finds the
  // terminal taken over.
  assert.equal(control.handBack(false).ok, false);
  assert.equal(control.handBack(true).ok, true);
  assert.deepEqual(control.handBack(true), {
    ok: false,
    reason: 'not-taken-over',
    message: 'the terminal is not taken over',
  });
  assert.equal(reasonOf(), 'admitted');
  // This lease is the first one, which the revocation ended. The second command holds the terminal
  // now and must keep it.
  control.complete(lease, 0);
  assert.equal(control.state().mode, 'agent', 'an old lease ends nothing');
});

test('a key of the user ends what was prepared, without an event for each key', () => {
  const control = new HostTerminalControl('supported');
  let events = 0;
  control.onChange(() => (events += 1));
  control.revoke('user-input');
  // Without a lease both revocations raise the generation, from 0 to 1 and then to 2, but only the
  // second fires an event.
  assert.deepEqual([control.state().generation, events], [1, 0]);
  control.revoke('take-over');
  assert.deepEqual([control.state(), events], [{ mode: 'available', generation: 2, agentInput: 'supported' }, 1]);
});

test('the agent reads the end of what its command wrote', () => {
  const { control, lease, write } = typed();
  write('x'.repeat(100_000));
  write('end');
  // By now 100,003 characters were written, so the first 1,699 are cut and 98,304 remain. What is
  // written after completion is dropped.
  control.complete(lease, 2);
  write('later');
  const { output, truncated, exitCode, state } = control.disclosure('s', 't', 5)!;
  assert.deepEqual(
    [output.length, output.endsWith('xend'), truncated, exitCode, state],
    [98_304, true, true, 2, 'done'],
  );
  assert.equal(control.disclosure('s', 'other turn', 5), undefined);
  // A lease is recognised by identity, so a copy with equal fields does not pass, and the
  // completed lease is no longer held either.
  assert.throws(
    () => control.beginDisclosure({ ...lease } as AgentLease, 6, () => () => {}),
    /requires the live lease/,
  );
});
