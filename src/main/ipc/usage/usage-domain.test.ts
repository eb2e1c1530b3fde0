/*
 * Tests the usage requests against a real audit logger in a temporary home directory, with fixed
 * prices and a text generator that has one answer. `openDomain` registers the handlers and hands
 * back the logger and the home, so that a test can log a turn, ask for the summaries and read the
 * saved file from disk.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { dayKeyOf } from '../../../shared/day-key.ts';
import type { UsageSummary } from '../../../shared/models/usage-summary.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerUsageIpc } from './register-usage-ipc.ts';

const { usage } = CHANNELS;

function openDomain(t: TestContext) {
  const home = temporaryHome(t);
  const auditLogger = new AuditLogger();
  const windows = openTestWindows();
  const pricingOverrides = [{ vendor: 'ollama', model: 'm', inputPer1M: 1, outputPer1M: 0 }];
  // The order counts: the window context brings an audit logger whose `flush` does nothing, and
  // the real one must come after the spread to replace it.
  registerUsageIpc({
    ...windows.context,
    auditLogger,
    settingsService: { get: () => ({ pricingOverrides }) },
    conversationLoop: { generateText: async () => ' A good day. ' },
  });
  return { ...windows, home, auditLogger, pricingOverrides };
}

test("the turn that has just ended counts, at the user's own prices", async (t) => {
  const { ask, askRaw, auditLogger, pricingOverrides } = openDomain(t);
  const tokenUsage = { inputTokens: 2_000_000, outputTokens: 5 };
  const turn = { sessionId: 's', input: 'hi', output: 'ho', toolCalls: [], toolExposure: null, route: 'ollama/m' };
  // The test does not flush. The turn shows up below only if the handlers do so before they read.
  auditLogger.logTurn({ ...turn, tokenUsage });
  const today = dayKeyOf(Date.now());
  // Two million input tokens at 1 per million cost 2, and the output is free at a price of 0. The
  // summary and the range of today alone must agree on it.
  for (const answer of [await ask(usage.summary), await ask(usage.range, { dateFrom: today, dateTo: today })]) {
    assert.deepEqual([(answer as UsageSummary).today.cost, (answer as UsageSummary).perModel[0]?.model], [2, 'm']);
  }
  assert.deepEqual(await ask(usage.pricingOverrides), pricingOverrides);
  assert.equal(((await ask(usage.dailySummary, {})) as { summary: string }).summary, 'A good day.');
  // The first three fail the handler's own type check. `'x'` is a string and passes it, so the
  // refusal comes from the reading of the range, under the same code.
  for (const range of [undefined, {}, { dateFrom: today }, { dateFrom: 'x', dateTo: today }]) {
    assert.equal(((await askRaw(usage.range, [range])) as { error: string }).error, 'invalid-date-range');
  }
});

test('a table is saved as other programs read it', async (t) => {
  const { ask, askRaw, main, home } = openDomain(t);
  // `extra` has no column and must not appear. The missing counts become empty cells, while
  // `unknownCostTurns` stays 0, since only null and undefined count as missing.
  const rows = [
    { date: '2026-05-03', vendor: 'a, b', model: 'the "big" \\ one', inputTokens: 7, unknownCostTurns: 0, extra: 1 },
  ];
  // No answer is set yet, which stands for a user who cancels the dialog.
  assert.deepEqual(await ask(usage.exportCsv, rows), { ok: false, canceled: true });
  const filePath = join(home, 'usage.csv');
  main.dialogs.answer = filePath;
  assert.deepEqual(await ask(usage.exportCsv, rows), { ok: true, filePath });
  assert.equal(
    readFileSync(filePath, 'utf8'),
    'date,vendor,model,inputTokens,outputTokens,cacheReadTokens,cacheWriteTokens,totalTokens,cost,unknownCostTurns\n' +
      '"2026-05-03","a, b","the ""big"" \\\\ one",7,"","","","","",0',
  );
  await assert.rejects(askRaw(usage.exportCsv, [['row']]), /list of records/);
});
