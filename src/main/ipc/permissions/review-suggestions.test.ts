import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PendingApprovalObserver } from '../../permissions/approval/open-questions.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { suggestReviews } from './review-suggestions.ts';

function open(mode = 'default') {
  let observer: PendingApprovalObserver;
  let now = 0;
  const { context, main } = openTestWindows();
  const approvalGate = { observePendingApprovals: (given: PendingApprovalObserver) => ((observer = given), () => {}) };
  suggestReviews({ ...context, approvalGate, permissionManager: { getMode: () => mode } } as never, () => now);
  const answer = (choice: string, { toolName = 'bash', later = 1000 } = {}) => {
    now += later;
    observer.onPending({ requestId: 'r', toolName } as never);
    observer.onSettled('r', { requestId: 'r', choice } as never);
  };
  return { answer, reasons: () => main.heard.map(({ payload }) => (payload as { reason: string }).reason) };
}

test('five answers in a short time, or one for good, suggest a reviewer once a day', () => {
  const often = open();
  for (let count = 0; count < 4; count += 1) often.answer('allow-once');
  often.answer('deny-once');
  assert.deepEqual(often.reasons(), []);
  often.answer('allow-once');
  often.answer('allow-always');
  assert.deepEqual(often.reasons(), ['repeat-allow']);
  often.answer('allow-always', { later: 25 * 60 * 60_000 });
  assert.deepEqual(often.reasons(), ['repeat-allow', 'allow-always']);
});

test('nobody is offered a reviewer who has one, or who only takes their time', () => {
  const reviewed = open('auto');
  reviewed.answer('allow-always');
  const slow = open();
  for (let count = 0; count < 9; count += 1) slow.answer('allow-once', { later: 5 * 60_000 });
  slow.answer('allow-always', { toolName: '/permission mode' });
  assert.deepEqual([reviewed.reasons(), slow.reasons()], [[], []]);
});
