/*
 * Feeds the rationale round a table of model answers and checks for each one the outcome, the
 * rejected and cancelled ids, and that the decision passes its own validation while altered copies
 * fail. Tool name and schemas come from the contract itself and the well-formed answer from the
 * fixture, so the table only states how each answer departs from it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createRationaleOnlyRoundContract,
  evaluateRationaleOnlyBatch,
  validateRationaleOnlyBatchDecision,
} from './rationale-round.ts';
import { justificationOf, NOW, sealedCall } from './sealed-call.fixture.ts';

const control = sealedCall();
const { requiredToolName: tool, schemas } = createRationaleOnlyRoundContract(control, NOW);
const resubmit = justificationOf(control);
/**
 * What remains is the fixed members and `choice`. The row for the question to the user overrides
 * that choice, and the last test expects these keys as the required ones.
 */
const { rationale: _rationale, userQuote: _quote, ...binding } = resubmit;
/**
 * The clone is needed: a batch must not hold the same object twice, so two calls sharing
 * `resubmit` would throw instead of giving an outcome.
 */
const justify = (id: string, input: unknown = resubmit) => ({ id, name: tool, input: structuredClone(input) });
const other = (id: string) => ({ id, name: 'bash', input: {} });

// The limit of 500 is tried on both sides, with 500 and 501 characters. Giving up with a reason is
// malformed because 'accept' admits no further members. Where reasons surround another call, that
// call is rejected though it comes second, and both reasons are cancelled.
for (const [name, calls, outcome, rejected, cancelled] of [
  ['its reason', [justify('a')], 'accepted-rationale', [], []],
  [
    'a reason of full length',
    [justify('a', { ...resubmit, rationale: 'x'.repeat(500) })],
    'accepted-rationale',
    [],
    [],
  ],
  ['the question to the user', [justify('a', { ...binding, choice: 'ask_user' })], 'accepted-rationale', [], []],
  ['too long a reason', [justify('a', { ...resubmit, rationale: 'x'.repeat(501) })], 'malformed-rationale', ['a'], []],
  ['a reason for giving up', [justify('a', { ...resubmit, choice: 'accept' })], 'malformed-rationale', ['a'], []],
  ['the ticket of another call', [justify('a', { ...resubmit, ticketId: 'x' })], 'malformed-rationale', ['a'], []],
  ['a second round', [justify('a', { ...resubmit, round: 2 })], 'malformed-rationale', ['a'], []],
  ['nothing', [], 'missing-rationale-call', [], []],
  ['the call itself', [other('a')], 'ordinary-tool-call-rejected', ['a'], []],
  ['reasons around a call', [justify('a'), other('b'), justify('c')], 'ordinary-tool-call-rejected', ['b'], ['a', 'c']],
  ['two reasons', [justify('a'), justify('b')], 'multiple-calls-rejected', ['a'], ['b']],
] as const) {
  test(`a model that answers the review with ${name}: ${outcome}`, () => {
    const decision = evaluateRationaleOnlyBatch(control, calls, NOW);
    assert.deepEqual(
      [decision.generationOutcome, decision.rejectedCallIds, decision.cancelledRationaleOnlySiblingCallIds],
      [outcome, rejected, cancelled],
    );
    assert.equal(decision.accepted, outcome === 'accepted-rationale');
    // Validation goes by content: a clone of the decision passes as well as the frozen object
    // would.
    assert.ok(validateRationaleOnlyBatchDecision(structuredClone(decision), control, NOW));
    // Each change breaks a different rule: the flag no longer fits the outcome, two rejected ids
    // are more than any outcome has, and side effects are never allowed.
    for (const change of [
      { accepted: !decision.accepted },
      { rejectedCallIds: ['x', 'y'] },
      { sideEffectsAllowed: true },
    ]) {
      assert.ok(!validateRationaleOnlyBatchDecision({ ...decision, ...change }, control, NOW));
    }
  });
}

test('a call list that repeats an id is no answer of a model', () => {
  // The tools differ and only the id is the same, which is enough to throw, since a decision names
  // calls by id alone.
  assert.throws(
    () => evaluateRationaleOnlyBatch(control, [justify('a'), other('a')], NOW),
    /duplicate rationale call id/,
  );
});

test('the only tool of the round names the very call that is held back', () => {
  const { properties, required } = schemas[0]!.input_schema as { properties: object; required: string[] };
  assert.deepEqual([schemas.length, Object.keys(properties).toSorted()], [1, Object.keys(resubmit).toSorted()]);
  // The order is compared too, so the required list must follow the order of the binding's
  // members.
  assert.deepEqual(required, Object.keys(binding));
  const { ticketId, actionDigest } = binding;
  assert.partialDeepStrictEqual(properties, { ticketId: { enum: [ticketId] }, actionDigest: { enum: [actionDigest] } });
});
