/*
 * Checks how a child's approval requests reach the parent's gate, how the summary of its task is
 * bounded, and that waiting for a person does not use up the child's time. A fake gate records
 * what it is asked and returns the latest request, so the assertions see it as the adapter passed
 * it on. The clock test moves `now` by hand and needs no real delay.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalGatePort, ApprovalRequestFields } from '../contracts.ts';
import {
  boundSpawnTaskSummary,
  buildSubAgentApprovalProvenance,
  makeSubAgentApprovalAdapter,
} from './child-approvals.ts';
import { RunClock } from './run-clock.ts';

class Gate implements ApprovalGatePort {
  /**
   * A private field can be read only on a real `Gate`. Called with the proxy as `this`, the
   * methods would throw a TypeError, so the tests also prove that the adapter binds them.
   */
  readonly #asked: ApprovalRequestFields[] = [];
  async requestAndWait(request: ApprovalRequestFields) {
    this.#asked.push(request);
    return { choice: 'allow-once', requestId: request.id };
  }
  pendingSessionApproval(): ApprovalRequestFields | undefined {
    return this.#asked.at(-1);
  }
}

const child = { childSessionId: 'c', originSessionId: 'p', task: 'Tidy up', wireBound: false, background: true };
const binding = { hostShellExecutionPermitBinding: {} };
const once = { forceExplicit: true, allowedChoices: ['allow-once', 'deny-once'], durableApprovalRecordAllowed: false };

// In the first row the child brings a provenance of its own; it is dropped, and nothing is put in
// its place. The third row limits its choices itself and therefore gets none of the fields in
// `once`.
for (const [name, provenance, request, expected] of [
  ['without a task of its parent', null, { ...binding, childProvenance: { spawnTaskSummary: 'forged' } }, binding],
  ['for a command on the host', child, binding, { ...binding, ...once }],
  [
    'that limits the choice itself',
    child,
    { ...binding, allowedChoices: ['deny-once'] },
    { ...binding, allowedChoices: ['deny-once'] },
  ],
  ['for anything else', child, {}, {}],
] as const) {
  test(`a request of a child ${name} says whose it is`, async () => {
    const gate = new Gate();
    const known = provenance && buildSubAgentApprovalProvenance(provenance);
    const adapter = makeSubAgentApprovalAdapter(gate, 'Cleaner', known);
    await adapter.requestAndWait({ id: '1', reason: 'rm', ...request } as unknown as ApprovalRequestFields);
    const { childProvenance, ...asked } = adapter.pendingSessionApproval!('c') as ApprovalRequestFields;
    assert.deepEqual(asked, { id: '1', reason: '[Sub-Agent: Cleaner] rm', ...expected });
    assert.deepEqual(
      childProvenance,
      known
        ? {
            childSessionId: 'c',
            originSessionId: 'p',
            spawnTaskSummary: 'Tidy up',
            background: true,
            childTitle: 'Cleaner',
          }
        : undefined,
    );
  });
}

test('nobody vouches for the task of a peer, and a long one is shown by its ends', () => {
  // Each change alone costs the child its provenance: a wire binding, an origin that is no safe
  // session id, no task, or a blank one.
  for (const change of [
    { wireBound: true },
    { originSessionId: 'work-board:1' },
    { task: undefined },
    { task: ' \n' },
  ]) {
    assert.equal(buildSubAgentApprovalProvenance({ ...child, ...change }), null);
  }
  // 600 characters are the longest text that stays whole. With 601, the first 400 and the last 200
  // remain and the last 'a' is lost.
  assert.equal(boundSpawnTaskSummary('x'.repeat(600)).length, 600);
  assert.equal(
    boundSpawnTaskSummary(`${'a'.repeat(401)}${'b'.repeat(200)}`),
    `${'a'.repeat(400)}\n…\n${'b'.repeat(200)}`,
  );
});

test('the time that a person takes to answer is not the time of the child', async () => {
  let now = 0;
  const clock = new RunClock(100, () => now);
  now = 60;
  // The pauses overlap and carry `now` from 60 to 900, and none of these 840 counts. 60 of the 100
  // are used, so the clock is up 40 later, at 940.
  await Promise.all([clock.pauseWhile(async () => void (now = 500)), clock.pauseWhile(async () => void (now = 900))]);
  assert.equal(clock.isUp(), false);
  now += 40;
  assert.equal(clock.isUp(), true);
});
