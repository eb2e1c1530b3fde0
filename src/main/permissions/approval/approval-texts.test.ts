/*
 * Pins down the exact wording of two one-line texts about an approval request: the body of a
 * notification and the fields of an audit row. The notification cases vary one base request and
 * the title that the lookup returns.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalRequest } from '../contracts.ts';
import { formatApprovalAuditFields } from './audit-fields.ts';
import { approvalNotificationBody } from './notification-line.ts';

/**
 * The session id has ten characters so that the cut to eight shows: `0123456789` appears as
 * `01234567` when there is no title.
 */
const request = {
  category: 'tool',
  toolName: 'write_file',
  toolCategory: 'write',
  args: { path: '/w/report.txt' },
  sessionId: '0123456789',
} as unknown as ApprovalRequest;

// Forty letters become 29 and an ellipsis, thirty characters in all.
for (const [name, more, title, line] of [
  ['an unnamed conversation', {}, undefined, 'Write report.txt file · Conversation 01234567'],
  ['a long name', {}, 'n'.repeat(40), `Write report.txt file · ${'n'.repeat(29)}…`],
  ['no conversation', { sessionId: undefined }, 'x', 'Write report.txt file'],
  [
    'what an app proposed',
    { trustOrigin: 'app-emitted' },
    'Plans',
    'Write report.txt file · Message from an MCP app · Plans',
  ],
] as [string, Partial<ApprovalRequest>, string | undefined, string][]) {
  test(`the notification of ${name}`, () => {
    assert.equal(
      approvalNotificationBody({ ...request, ...more }, () => title),
      line,
    );
  });
}

test('an audit row names what is not known', () => {
  assert.equal(
    formatApprovalAuditFields({ toolName: 'x', category: 'tool' }),
    'toolName=x category=tool toolCategory=unknown kind=tool source=unknown sourcePluginId=none approvalScope=none trustOrigin=unknown remoteControllerOrigin=none',
  );
  const plan = { version: 1, capability: { kind: 'bubblewrap' } };
  // The plan gives no `confines`, yet the row must end with an empty object; the `$` also holds
  // that field to the last place.
  assert.match(formatApprovalAuditFields({ toolName: 'x', category: 'tool' }, plan), /capability\.confines=\{\}$/);
});
