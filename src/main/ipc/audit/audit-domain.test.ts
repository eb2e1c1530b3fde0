/*
 * Checks the filter parser by itself, then the registered channels with an actual logger in a
 * temporary home. The table gives one faulty filter a row, next to the message it must cause. The
 * last test logs a single row and finds it again through the three channels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { parseAuditFilter } from './audit-filter.ts';
import { registerAuditIpc } from './register-audit-ipc.ts';

// A string has to equal the whole message, while a pattern covers messages that go on with limits
// or an example. The day 2026-02-30 has the right form but does not exist.
for (const [filter, message] of [
  [null, 'search filter must be an object'],
  [[], 'search filter must be an object'],
  [{ foo: 1 }, 'unknown search field: foo'],
  [{ dateFrom: '2026-02-30' }, /^dateFrom must be a day/],
  [{ dateTo: 7 }, /^dateTo must be a day/],
  [{ dateFrom: '2026-05-03', dateTo: '2026-05-02' }, 'dateFrom must not be later than dateTo'],
  [{ type: 'Turn' }, /^type must be/],
  [{ textSearch: 'x'.repeat(501) }, /^textSearch must be/],
  [{ limit: 0 }, /^limit must be/],
  [{ offset: 1.5 }, /^offset must be/],
] as const) {
  // The cut keeps the text of 501 characters out of the test's name.
  test(`the audit log is not searched with ${JSON.stringify(filter).slice(0, 50)}`, () => {
    assert.throws(() => parseAuditFilter(filter), { message });
  });
}

test('a filter keeps what was given and has a page of its own', () => {
  assert.deepEqual(parseAuditFilter({}), { limit: 100, offset: 0 });
  // Equal dates are a valid range of one day. Only the offset is missing here, so it alone is
  // filled in.
  const whole = { dateFrom: '2026-05-02', dateTo: '2026-05-02', type: 'kill_switch', textSearch: 'a', limit: 5 };
  assert.deepEqual(parseAuditFilter(whole), { ...whole, offset: 0 });
});

test('windows search and count rows that were logged a moment ago', async (t) => {
  temporaryHome(t);
  const auditLogger = new AuditLogger();
  const { ask, askRaw, context } = openTestWindows();
  registerAuditIpc({ ...context, auditLogger });
  const timestamp = new Date().toISOString();
  auditLogger.log({ timestamp, type: 'dlp', dlp: { byKind: { EMAIL: 2 }, totalRedactions: 2 } });
  // Sent without a number of days, so the handler's default applies.
  const stats = await ask(CHANNELS.dlp.stats);
  // An answer without the field makes the expression false, which then fails the comparison with
  // 2.
  assert.equal('totalHits' in stats && stats.totalHits, 2);
  const found = await ask(CHANNELS.audit.search, { type: 'dlp' });
  assert.equal('total' in found && found.total, 1);
  const counts = await ask(CHANNELS.audit.stats, 1);
  assert.deepEqual('totalByType' in counts && counts.totalByType, { dlp: 1 });
  await assert.rejects(askRaw(CHANNELS.audit.stats, ['week']), /days must be a whole number/);
});
