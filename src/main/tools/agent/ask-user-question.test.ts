/*
 * Tests the question tool together with its gate, with plain objects standing in for windows and
 * notices. A test calls the tool, reads from the window what was shown, and then settles the
 * question by an answer, a disposal, an abort or a timeout. Since the tool's promise stays pending
 * until then, a test must settle a question before awaiting it. The cases cover the tidying, the
 * refusals, the checking of answers and the ways in which a question ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import type { AskUserQuestionRequest } from '../../../shared/ask-user-question.ts';
import { runWithCeiling } from '../../tool-execution/ceiling.ts';
import { createAskUserQuestionTool } from './ask-user-question.ts';
import { AskUserQuestionGate, MAX_PENDING_QUESTIONS } from './question-gate.ts';
import { MAX_QUESTIONS_PER_CARD } from './question-rules.ts';

function openWindow(id: number) {
  const heard: { channel: string; payload: any }[] = [];
  return {
    id,
    destroyed: false,
    heard,
    send: (channel: string, payload: unknown) => void heard.push({ channel, payload }),
  };
}

/**
 * Wires a real tool to a real gate with one window. `waitMs` is passed on only when given, so that
 * the gate's own waiting time applies otherwise. With `windows` false the gate finds nobody to
 * show the question to.
 */
function ask({ waitMs, windows = true }: { waitMs?: number; windows?: boolean } = {}) {
  const window = openWindow(1);
  const notices: { body: string }[] = [];
  const gate = new AskUserQuestionGate({
    windowOf: () => (windows ? window : undefined),
    notify: (notice) => void notices.push(notice),
    ...(waitMs !== undefined && { waitMs }),
  });
  const tool = createAskUserQuestionTool({ getGate: () => gate });
  // The default signal does not fire, so a test ends its question in another way unless it brings
  // a signal of its own.
  const call = async (questions: unknown, sessionId = 's', abortSignal = new AbortController().signal) => {
    const { output, isError } = await tool.execute({ questions }, { metadata: { sessionId }, abortSignal });
    return { isError, ...JSON.parse(output) };
  };
  // The tests read this right after `call`, without awaiting anything. The way from the tool to
  // the window must therefore run synchronously, or there would be no first message yet.
  const requestOf = (): AskUserQuestionRequest => window.heard[0]!.payload;
  return { gate, window, notices, call, requestOf };
}

test('what the model asks is tidied before a window shows it', async () => {
  for (const [question, shown] of [
    [
      { question: ' Which? ', choices: ['A', 'Other', 'B', 'C'], recommendedIndex: 2, altIndices: [0, 0, 2, 1, 'x'] },
      { question: 'Which?', choices: ['A', 'B', 'C'], recommendedIndex: 1, altIndices: [0], allowFreeText: true },
    ],
    [
      { question: 'Q', choices: ['A', 'B'], recommendedIndex: 2, placeholder: 'type' },
      { question: 'Q', choices: ['A', 'B'] },
    ],
    [
      { question: 'Q', choices: [], allowFreeText: true, allowMultiple: true, placeholder: 'x'.repeat(41) },
      { question: 'Q', choices: [], allowFreeText: true },
    ],
  ] as const) {
    const { call, gate, requestOf } = ask();
    const asked = call([question]);
    // In the first case "Other" is removed, so recommended index 2 (B) becomes 1. Of the
    // alternatives, the repeated 0, the 2 that is already recommended, the removed chip 1 and 'x'
    // all go, which leaves [0]. The second case loses an index that names no chip and a
    // placeholder without free text; the third loses multiple choice without chips and a
    // placeholder of 41 characters.
    assert.deepEqual(requestOf().questions, [shown]);
    // Ends the question as dismissed, without which the await below would hang.
    gate.disposeAll();
    assert.deepEqual(await asked, { isError: false, answers: [], dismissed: true });
  }
});

test('a question that no card can show is refused with its reason', async () => {
  const { call, gate } = ask();
  const choices = ['A'];
  // The card over the limit holds empty questions, yet the count is what gets reported, so it is
  // checked first. Eleven Hangul syllables take 22 columns and miss the limit of 20. 'A' and ' A'
  // count as equal because labels are trimmed before they are compared.
  for (const [questions, error] of [
    [[], 'questions[] is required and must contain at least one item'],
    [Array(MAX_QUESTIONS_PER_CARD + 1).fill({}), `questions[] capped at ${MAX_QUESTIONS_PER_CARD} per card`],
    [[{ question: ' ', choices }], 'every questions[].question must be a non-empty string'],
    [[{ question: 'Q' }], 'each question must provide a choices array'],
    [[{ question: 'Q', choices: ['가'.repeat(11)] }], /fits the chip: at most 20 display columns/],
    [[{ question: 'Q', choices: ['A', 'B', 'C', 'D'] }], 'each question must provide at most 3 choices'],
    [[{ question: 'Q', choices: [] }], /must offer an answer/],
    [[{ question: 'Q', choices: ['A', ' A'] }], 'each question must provide unique choices'],
  ] as const) {
    const answer = await call(questions);
    assert.equal(answer.isError, true);
    if (typeof error === 'string') assert.equal(answer.error, error);
    else assert.match(answer.error, error);
  }
  assert.match((await call([{ question: 'Q', choices }], '')).error, /requires an executing session/);
  // Refused questions leave nothing pending in the gate.
  assert.equal(gate.pendingCount, 0);
});

test('only an answer that fits ends the question, and every window that shows it hears of the end', async () => {
  const { call, gate, window, requestOf, notices } = ask();
  const asked = call([
    { question: 'Several', choices: ['A', 'B', 'C'], allowMultiple: true },
    { question: 'One', choices: ['X', 'Y'], allowFreeText: true },
  ]);
  const { id: requestId } = requestOf();
  const second = openWindow(2);
  // Listing the pending questions also makes the second window one of those that are told of the
  // end, as checked further down.
  assert.equal(gate.listPending(second)[0]!.id, requestId);
  assert.match(notices[0]!.body, /Several/);
  const one = { choice: 'X' };
  // In turn: an answer too few, a pick made twice, an unknown chip, nothing picked, free text
  // where it is not allowed, an unknown single choice, blank text, text of 501 characters, and a
  // list in place of an answer.
  for (const answers of [
    [{ choices: ['A'] }],
    [{ choices: ['A', 'A'] }, one],
    [{ choices: ['Z'] }, one],
    [{}, one],
    [{ choices: ['A'], freeText: 'x' }, one],
    [{ choices: ['A'] }, { choice: 'Z' }],
    [{ choices: ['A'] }, { freeText: ' ' }],
    [{ choices: ['A'] }, { freeText: 'x'.repeat(501) }],
    [{ choices: ['A'] }, [one]],
  ]) {
    // A refused answer leaves the question open, which is why the same request can still be
    // resolved below.
    assert.equal(gate.resolve({ requestId, answers }), false, JSON.stringify(answers));
  }
  // The one message is the question itself; refused answers send nothing to the window.
  assert.equal(window.heard.length, 1);
  assert.equal(
    gate.resolve({ requestId, answers: [{ choices: ['B', 'A'] }, { choice: 'Y', freeText: ' too ' }] }),
    true,
  );
  // The picks B and A come back in the order of the card, and the free text is trimmed.
  assert.deepEqual(await asked, {
    isError: false,
    answers: [{ choices: ['A', 'B'] }, { choice: 'Y', freeText: 'too' }],
  });
  // The channel is named for a timeout, but an answered question is announced on it too.
  for (const { heard } of [window, second]) {
    assert.deepEqual(heard.at(-1), { channel: CHANNELS.askUserQuestion.timeout, payload: { requestId } });
  }
  // Once ended, the request can no longer be resolved, not even by a dismissal.
  assert.equal(gate.resolve({ requestId, dismissed: true }), false);
});

test('a question ends with its turn, with its time, or at once when nobody can see it', async () => {
  const question = [{ question: 'Q', choices: ['A'] }];
  const dismissed = { isError: false, answers: [], dismissed: true };
  const stop = new AbortController();
  const open = ask();
  const asked = open.call(question, 's', stop.signal);
  stop.abort();
  assert.deepEqual(await asked, dismissed);
  assert.deepEqual(await ask({ waitMs: 1 }).call(question), dismissed);
  assert.deepEqual(await ask({ windows: false }).call(question), dismissed);

  // These calls are not awaited, so they fill the gate to its limit. One more is dismissed at once
  // instead of waiting for a place.
  const full = Array.from({ length: MAX_PENDING_QUESTIONS }, () => open.call(question));
  assert.deepEqual(await open.call(question), dismissed);
  open.gate.disposeAll();
  await Promise.all(full);
  assert.equal(open.gate.pendingCount, 0);
});

test('the user may think for longer than a tool may run', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { call, gate, requestOf } = ask();
  const ceilingMs = 10_000;
  const outcome = runWithCeiling(
    async (signal) => {
      const asked = call([{ question: 'Q', choices: ['A'] }], 's', signal);
      // The question is already open when the clock moves on by 30 seconds, three times the
      // ceiling. The outcome is still a success, so waiting for the user does not use up the
      // tool's time.
      t.mock.timers.tick(3 * ceilingMs);
      gate.resolve({ requestId: requestOf().id, answers: [{ choice: 'A' }] });
      return asked;
    },
    ceilingMs,
    undefined,
    'ask_user_question',
  );
  assert.deepEqual(await outcome, { ok: true, value: { isError: false, answers: [{ choice: 'A' }] } });
});

test('nobody is asked in a run from a command line', async () => {
  // `getGate` fails the test if it is called. The empty input shows that an unattended run is
  // answered before the questions are even checked.
  const tool = createAskUserQuestionTool({ getGate: () => assert.fail(), isUnattended: true });
  const { output, isError } = await tool.execute({}, {});
  assert.deepEqual([isError, JSON.parse(output).dismissed], [false, true]);
});
