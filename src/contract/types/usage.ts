// Channels of usage and cost.
import type { PricingOverride } from '../../shared/models/pricing-overrides.ts';
import type { UsageSummary } from '../../shared/models/usage-summary.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcFailure, IpcResult } from '../ipc-result.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.usage.summary]: { args: [request?: unknown]; answer: UsageSummary };
    /** Both days are part of the range. */
    [CHANNELS.usage.range]: { args: [range: { dateFrom: string; dateTo: string }]; answer: UsageSummary };
    /**
     * The bare list, with no `ok` to test first, as with the two summaries above.
     */
    [CHANNELS.usage.pricingOverrides]: { args: []; answer: readonly PricingOverride[] };
    /**
     * `day` is unknown to the compiler, so the receiver has to check it before use.
     */
    [CHANNELS.usage.dailySummary]: {
      args: [day: unknown];
      answer: { ok: true; summary: string; generatedAt: string } | IpcFailure;
    };
    /**
     * Dismissal also has `ok: false`, so look for `canceled` before treating an answer as an
     * error.
     */
    [CHANNELS.usage.exportCsv]: {
      args: [rows: object[]];
      answer: IpcResult<{ filePath: string }> | { ok: false; canceled: true };
    };
  }
}
