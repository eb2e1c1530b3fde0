/*
 * Checks how two model-backed helpers treat what a model sends back: one picks an approval option
 * from a user's sentence, the other looks again at a sealed call. A stub provider returns a fixed
 * text or throws, so the handling of replies runs without a network. The last group keeps a good
 * reply and spoils the verified words of the request instead, which must make the review reject.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { justificationOf, NOW, sealedCall } from '../../tool-execution/rationale/contracts/sealed-call.fixture.ts';
import { LlmApprovalSentenceSelector } from './approval-sentence-selector.ts';
import { LlmRationaleScopeReviewer } from './rationale-scope-reviewer.ts';

/**
 * An Error is thrown inside the async method, so the caller meets it as a rejected promise, as
 * with a failed request.
 */
const saying = (text: string | Error) => ({
  async complete() {
    if (text instanceof Error) throw text;
    return { text, tokensIn: 0, tokensOut: 0, costUsd: 0 };
  },
});

const options = [
  { id: 'o1', choice: 'allow-once' },
  { id: 'o2', choice: 'allow-always' },
] as const;
/**
 * The defaults form a reply that is accepted. Later keys win in the spread, so a case states just
 * what it spoils.
 */
const pick = (more: object) =>
  JSON.stringify({ optionId: 'o2', confidence: 'high', reason: 'It says always.', ...more });

// The reply with a line feed still parses as JSON, so that row shows that parsing alone is not
// enough.
for (const [name, answer, outcome] of [
  ['an option, for sure', pick({}), 'selected'],
  ['an option, probably', pick({ confidence: 'medium' }), 'declined'],
  ['no option', pick({ optionId: null }), 'declined'],
  ['an option that nobody offered', pick({ optionId: 'o3' }), 'malformed'],
  ['one thing more', pick({ widen: true }), 'malformed'],
  ['an option and a line feed', `${pick({})}\n`, 'malformed'],
  ['nothing, for it fails', new Error('offline'), 'error'],
] as const) {
  test(`a sentence of the user in which the model finds ${name} is ${outcome}`, async () => {
    const selector = new LlmApprovalSentenceSelector(saying(answer), 'm');
    const request = { toolName: 'read_file', category: 'read', source: 'builtin', candidatePath: '/work/a' };
    const found = await selector.select({ sentence: 'always, please', request, options });
    assert.equal(found.outcome, outcome);
    // Strict equality of objects: the very entry of the offered list must come back, not a copy.
    if (found.outcome === 'selected') assert.equal(found.option, options[1]);
  });
}

const control = sealedCall();
const response = justificationOf(control);
/**
 * The quote is the response's own, the message contains it and the conversation contains the
 * message. Each rejection case below breaks one of these links.
 */
const question = {
  control,
  response,
  verifiedUserQuote: response.userQuote,
  verifiedUserMessage: `Please. ${response.userQuote}`,
  verifiedUserMessages: ['Hello', `Please. ${response.userQuote}`],
  hostSafetyFacts: {},
  now: NOW,
};
const review = (more: object) =>
  JSON.stringify({ level: 'low', reason: 'Only logs.', scopeAlignment: 'aligned', scopeReasons: ['named'], ...more });

for (const [name, answer, outcome] of [
  ['a whole review', review({}), 'fresh'],
  ['a review without reasons', review({ scopeReasons: [] }), 'malformed'],
  ['another kind of scope', review({ scopeAlignment: 'unknown' }), 'malformed'],
  ['nothing', new Error('offline'), 'error'],
] as const) {
  test(`after its reasons were heard, ${name} leaves a call ${outcome}`, async () => {
    const result = await new LlmRationaleScopeReviewer(saying(answer), 'm').reevaluate(question);
    assert.equal(result.outcome, outcome);
    // A reply that can't be used must leave the level high; only a whole review may bring it down
    // to low.
    assert.equal(result.reevaluatedVerdict.level, outcome === 'fresh' ? 'low' : 'high');
  });
}

for (const [name, change] of [
  ["that are not the user's", { verifiedUserMessage: 'Hello' }],
  ['of another conversation', { verifiedUserMessages: ['Hello'] }],
  ['that the model did not give', { verifiedUserQuote: 'delete' }],
] as const) {
  test(`words ${name} justify nothing`, () =>
    assert.rejects(new LlmRationaleScopeReviewer(saying(review({})), 'm').reevaluate({ ...question, ...change }), {
      message: 'rationale response binding mismatch',
    }));
}
