/*
 * Checks three contexts that code reads from around itself instead of taking them as arguments:
 * the origin of an invocation, the observed agent call, and the turn of a host terminal. Each test
 * enters a context through its run function, reads it from inside, and checks what a nested
 * context hides or changes. The observation sink is shared by the whole module, so the test that
 * installs one takes it away again.
 */
import assert from 'node:assert/strict';
import { setImmediate as nextTick } from 'node:timers/promises';
import { test } from 'node:test';
import {
  currentAgentObservationIdentity,
  observeAgentDocumentMutation,
  runWithAgentObservationInvocation,
  runWithAgentObservationTurn,
  setAgentObservationSink,
} from '../agent-observation.ts';
import {
  currentHostTerminalTurn,
  noteToolResultsReturnedToModel,
  runWithHostTerminalTurn,
} from './host-terminal-turn.ts';
import { currentInvocationOrigin, runWithInvocationOrigin } from '../invocation-origin.ts';

test('a call inside another can only raise its origin', () => {
  // The innermost callback reads the origin after both calls have been entered. 'plugin' inside
  // 'ui' still reads 'ui', 'mcp-app' inside 'plugin' reads 'mcp-app', and two unknown names come
  // out as 'plugin'.
  const nested = (outer: string, inner: string) =>
    runWithInvocationOrigin(outer, undefined, () => runWithInvocationOrigin(inner, undefined, currentInvocationOrigin));
  assert.deepEqual(
    [nested('ui', 'plugin'), nested('plugin', 'mcp-app'), nested('x', 'y')],
    ['ui', 'mcp-app', 'plugin'],
  );
  // The origin ends with its callback, so nothing carries over to the caller.
  assert.equal(currentInvocationOrigin(), undefined);
});

const turn = { sessionId: 'a', turnId: 't' };
const call = { sessionId: 'a', toolUseId: 'c' };

test('a change belongs to the call that makes it, in its own turn, and to nobody else', async () => {
  const told: unknown[] = [];
  setAgentObservationSink({
    finishTurn: (...ids) => void told.push(['turn over', ...ids]),
    revokeInvocation: ({ toolUseId }) => void told.push(['revoked', toolUseId]),
    finishInvocation: ({ toolUseId }) => void told.push(['call over', toolUseId]),
    openJournal: () => ({ finish: () => undefined }),
    beforeMutation: (_identity, target) => (succeeded) => void told.push([target, succeeded]),
  });
  try {
    await runWithAgentObservationTurn(turn, async () => {
      // The turn belongs to session 'a', so a call for session 'b' gets no identity, and the list
      // below holds no entry for its end.
      await runWithAgentObservationInvocation({ ...call, sessionId: 'b' }, () => {
        assert.equal(currentAgentObservationIdentity(), undefined);
      });
      await runWithAgentObservationInvocation(call, async () => {
        // Waiting one tick proves that the identity survives an asynchronous step.
        await nextTick();
        assert.deepEqual(currentAgentObservationIdentity(), { ...turn, toolUseId: 'c' });
        runWithInvocationOrigin('ui', undefined, () => assert.equal(currentAgentObservationIdentity(), undefined));
        await observeAgentDocumentMutation('good', async () => 'ok');
        // A mutation that resolves with isError counts as failed, just like one that rejects; the
        // rejection still reaches the caller.
        await observeAgentDocumentMutation('refused', async () => ({ isError: true }));
        await assert.rejects(observeAgentDocumentMutation('thrown', () => Promise.reject(new Error('x'))));
      });
      // The signal is aborted before the call starts, so its body must not run. The call rejects
      // with the abort reason, and the sink hears 'revoked' before 'call over'.
      const aborted = AbortSignal.abort(new Error('stopped'));
      const never = () => assert.fail('an aborted call must not run');
      await assert.rejects(runWithAgentObservationInvocation(call, never, undefined, aborted), /stopped/);
    });
  } finally {
    setAgentObservationSink(undefined);
  }
  assert.deepEqual(told, [
    ['good', true],
    ['refused', false],
    ['thrown', false],
    ['call over', 'c'],
    ['revoked', 'c'],
    ['call over', 'c'],
    ['turn over', 'a', 't'],
  ]);
});

test('the turn of a terminal tells what has entered it, and when it is over', async () => {
  // Outside a turn this does nothing, and the turn that starts next must not count it as its own
  // external content.
  noteToolResultsReturnedToModel();
  const ends: string[] = [];
  const view = await runWithHostTerminalTurn(turn, async () => {
    const current = currentHostTerminalTurn('a')!;
    assert.equal(currentHostTerminalTurn('b'), undefined);
    assert.equal(current.externalContentSeen(), false);
    noteToolResultsReturnedToModel();
    assert.equal(current.externalContentSeen(), true);
    current.onEnd(() => ends.push('first'));
    // onEnd returns its own remover, which is called at once, so 'removed' never reaches the list.
    current.onEnd(() => ends.push('removed'))();
    await runWithHostTerminalTurn(undefined, () => assert.equal(currentHostTerminalTurn('a'), undefined));
    return current;
  });
  assert.equal(view.isCurrent(), false);
  // A listener added after the turn is over runs immediately; otherwise 'late' would be missing
  // from the next assertion.
  view.onEnd(() => ends.push('late'));
  assert.deepEqual(ends, ['first', 'late']);
});
