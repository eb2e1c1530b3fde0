/*
 * Answers the page's questions about token usage and cost, and saves the usage table as a file.
 * The summaries first let the audit log finish writing, then compute with the prices that the
 * settings hold at that moment. The daily insight is written by the conversation loop as a text
 * generator. The export works on the rows that the page sends and reads no log.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { t } from '../../../i18n/runtime.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import { resolvePricingOverrides } from '../../../shared/models/pricing-overrides.ts';
import { generateDailyInsight, type TextGenerator } from '../../conversation/chat-service/daily-insight.ts';
import { currentUsageSummary, usageSummaryForRange } from '../../models/usage-summary/audit-usage.ts';
import type { Ipc } from '../handle.ts';
import { askWhereToSave, saveDocument, type SaveDialogs } from '../save-file.ts';
import { usageCsv } from './usage-csv.ts';

interface UsageNeeds extends Pick<Ipc, 'handle'>, SaveDialogs {
  readonly settingsService: { get(section: 'llm'): Pick<LlmSettings, 'pricingOverrides'> };
  readonly conversationLoop: TextGenerator;
  readonly auditLogger?: { flush(): Promise<void> };
}

export function registerUsageIpc(context: UsageNeeds): void {
  const { handle, settingsService, conversationLoop } = context;
  const { usage } = CHANNELS;
  // A function rather than a value, so that a price changed in the settings counts from the next
  // request on.
  const prices = () => resolvePricingOverrides(settingsService.get('llm').pricingOverrides);
  /** Usage is read from the audit log, and the turn that has just ended may still be on its way there. */
  const settled = () => context.auditLogger?.flush();

  handle(usage.summary, {}, async () => {
    await settled();
    return currentUsageSummary(Date.now(), prices());
  });
  handle(usage.range, {}, async (_sender, range: unknown) => {
    // Anything that is not a record becomes an empty one, so it fails the type check below like a
    // range with a missing date.
    const { dateFrom, dateTo } = isRecord(range) ? range : {};
    if (typeof dateFrom !== 'string' || typeof dateTo !== 'string') return { ok: false, error: 'invalid-date-range' };
    try {
      // Inside the `try`, `return await` matters: without the `await`, a rejection would leave the
      // function without passing through the `catch`.
      await settled();
      return await usageSummaryForRange({ dateFrom, dateTo }, Date.now(), prices());
    } catch (error) {
      // A coded error is an answer that the page can show, such as for a date string that cannot
      // be read. Other errors go on to the caller.
      if (error instanceof CodedError) return { ok: false, error: error.code, message: error.message };
      throw error;
    }
  });
  handle(usage.pricingOverrides, {}, prices);
  handle(usage.dailySummary, {}, (_sender, day) => generateDailyInsight(conversationLoop, day));

  handle(usage.exportCsv, {}, async (sender, rows: unknown) => {
    // Every row must be a record because `usageCsv` reads its columns by name. Unlike a bad range,
    // a bad table throws instead of giving an error code.
    if (!Array.isArray(rows) || !rows.every(isRecord)) throw new TypeError('usage rows must be a list of records');
    const question = { title: t('mainDialog.exportUsageTitle'), path: 'qor-usage.csv' };
    const filePath = await askWhereToSave(context, sender, question);
    // Cancelling is marked as such, so that the page can tell it from a failure. Nothing has been
    // written by then.
    if (filePath === undefined) return { ok: false, canceled: true };
    await saveDocument(filePath, usageCsv(rows));
    return { ok: true, filePath };
  });
}
