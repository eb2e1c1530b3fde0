/*
 * Reads the usage from the first day of the current month to today and hands it to the breakdown.
 * One state value carries the whole course: undefined while the request runs, then either the
 * summary or 'failed'.
 */
import { useEffect, useState } from 'react';
import { dayKeyOf } from '../../../shared/day-key.ts';
import type { UsageSummary } from '../../../shared/models/usage-summary.ts';
import { useI18n } from '../i18n-provider.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { UsageBreakdown } from './usage-breakdown.tsx';

/** How much the agent has used since the month began. */
export default function InsightsView() {
  const { locale } = useI18n();
  const api = useWindowService('api');
  // Worked out once and kept, since a new Date on each render would change the effect's
  // dependencies and send the request again.
  const [{ today, firstDay }] = useState(() => {
    const now = new Date();
    return { today: dayKeyOf(now), firstDay: new Date(now.getFullYear(), now.getMonth(), 1) };
  });
  const [usage, setUsage] = useState<UsageSummary | 'failed'>();
  useEffect(() => {
    let isOver = false;
    void api
      .getUsageRange({ dateFrom: dayKeyOf(firstDay), dateTo: today })
      .catch(() => 'failed' as const)
      .then((answer) => {
        // A rejected request arrives here as the string 'failed', and an object without perVendor
        // is treated the same way.
        if (!isOver) setUsage(typeof answer === 'object' && 'perVendor' in answer ? answer : 'failed');
      });
    return () => {
      isOver = true;
    };
  }, [api, today, firstDay]);
  return (
    <div className="size-full overflow-y-auto">
      <div className="mx-auto max-w-[64rem] px-4 py-8">
        <UsageBreakdown
          summary={usage === 'failed' ? undefined : usage}
          monthLabel={firstDay.toLocaleDateString(locale, { year: 'numeric', month: 'long' })}
          loading={usage === undefined}
          error={usage === 'failed'}
        />
      </div>
    </div>
  );
}
