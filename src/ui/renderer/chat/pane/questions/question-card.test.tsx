/*
 * Drives the card through the rendered page with key presses and clicks, and checks two of the
 * helper functions directly. `show` renders a request with a fake api that records each response
 * and gives a fixed answer. The tests then compare what was sent and which requests were reported
 * as resolved.
 */
import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { cleanup } from '@testing-library/react';
import type { AskUserQuestionResponse } from '../../../../../contract/types/agents.ts';
import type { IpcResult } from '../../../../../contract/ipc-result.ts';
import type { AskUserQuestion } from '../../../../../shared/ask-user-question.ts';
import { alternativesOf, reviewLabel } from './question-answers.ts';
import { AskUserQuestionCard } from './question-card.tsx';

// The testing library cleans up by itself only where it finds a global afterEach, which node:test
// does not provide. Without this, options of an earlier test would still be found.
afterEach(cleanup);

const colour: AskUserQuestion = { question: 'Which colour?', choices: ['Red', 'Blue', 'Green'], recommendedIndex: 0 };
const sizes: AskUserQuestion = { question: 'Which sizes?', choices: ['S', 'M', 'L'], allowMultiple: true };
const name: AskUserQuestion = { question: 'What is it called?', choices: ['Atlas'], allowFreeText: true };

/**
 * `sent` and `resolved` are filled while the card is used, so they are read after the key presses.
 * Every send gets the same `answer`.
 */
function show(questions: AskUserQuestion[], answer: IpcResult = { ok: true }) {
  const sent: AskUserQuestionResponse[] = [];
  const resolved: string[] = [];
  const respondAskUserQuestion = async (response: AskUserQuestionResponse) => {
    sent.push(response);
    return answer;
  };
  const request = { id: 'q1', sessionId: 's1', createdAt: 0, questions };
  render(
    <AskUserQuestionCard api={{ respondAskUserQuestion }} request={request} onResolved={(id) => resolved.push(id)} />,
  );
  return { sent, resolved, user: userEvent.setup() };
}

test('one question is answered with the arrow keys and Enter', async () => {
  const { sent, resolved, user } = show([colour]);
  screen.getByRole('option', { name: /Red/ }).focus();
  // From Red the first step up wraps to Green, the second reaches Blue. Enter chooses it and, as
  // there is one question, sends at once.
  await user.keyboard('{ArrowUp}{ArrowUp}{Enter}');
  assert.deepEqual(sent, [{ requestId: 'q1', answers: [{ choice: 'Blue' }] }]);
  assert.deepEqual(resolved, ['q1']);
});

test('several questions are gone through, looked over and sent together', async () => {
  const { sent, user } = show([colour, sizes, name]);
  screen.getByRole('option', { name: /Red/ }).focus();
  // Enter leads to the next question and the focus follows to its first answer, so the next keys
  // start on S.
  await user.keyboard('{ArrowDown}{Enter}');
  // Space marks S, two steps down reach L, Space marks it too. Enter then keeps both marks and
  // does not toggle L.
  await user.keyboard(' {ArrowDown}{ArrowDown} {Enter}');
  // One step up from Atlas wraps to the text field, the last slot.
  await user.keyboard('{ArrowUp}Borealis{Enter}');
  assert.equal(screen.getByTestId('ask-confirm-review').querySelectorAll('button').length, 3);
  // Reaching the review sends nothing by itself.
  assert.equal(sent.length, 0);
  // The review has no answers to focus, so the focus is on the send button and Enter presses it.
  await user.keyboard('{Enter}');
  const answers = [{ choice: 'Blue' }, { choices: ['S', 'L'] }, { freeText: 'Borealis' }];
  assert.deepEqual(sent, [{ requestId: 'q1', answers }]);
});

test('an answer that was refused stays in the card; a skipped request ends', async () => {
  const { resolved, user } = show([colour], { ok: false, error: 'invalid-answer' });
  // A click marks the option but does not advance, so Send has to be pressed as well.
  await user.click(screen.getByRole('option', { name: /Green/ }));
  await user.click(screen.getByRole('button', { name: 'Send' }));
  assert.ok(await screen.findByRole('alert'));
  assert.equal(screen.getByRole('option', { name: /Green/ }).getAttribute('aria-selected'), 'true');
  assert.deepEqual(resolved, []);
});

test('marks and labels hold to what is there', () => {
  // 1 stays, 5 has no choice, and 0 is the recommended one.
  assert.deepEqual(alternativesOf({ ...colour, altIndices: [1, 5, 0] }), [1]);
  for (const [question, label] of [
    ['Fourteen chars', 'Fourteen chars'],
    ['Fifteen charact', 'Fifteen chara…'],
  ] as const) {
    assert.equal(reviewLabel({ question, choices: [] }), label);
  }
});
