/*
 * Puts the audit page together from its sections and defines the first of them, the statistics of
 * the week. That section asks for its numbers through useAnswer and derives a small chart and a
 * short table from them. The other sections fetch their own data, so one that fails leaves the
 * rest in place.
 */
import { useCallback, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { Sparkline } from '../blocks/sparkline.tsx';
import { RecentlyDeniedDialog } from '../permissions/recently-denied-panel.tsx';
import { AuditSearchSection } from './audit-search-section.tsx';
import { DiagnosticsSection, LogsSection } from './diagnostics-sections.tsx';
import { TelemetrySection } from './telemetry-section.tsx';
import { useAnswer } from './use-answer.ts';

/**
 * Used for the question and for the titles alike, so the text names the span that was asked for.
 */
const DAYS = 7;

export default function AuditTab() {
  const { t } = useI18n();
  return (
    <>
      <SettingsPageHeader title={t('auditTab.pageTitle')} description={t('auditTab.pageDescription')} />
      <WeekSection />
      <AuditSearchSection />
      <LogsSection />
      <DiagnosticsSection />
      <TelemetrySection />
    </>
  );
}

function WeekSection() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const [showsDenied, setShowsDenied] = useState(false);
  // Depends on api alone, so the numbers are asked for when the section opens and not on each
  // render.
  const answer = useAnswer(useCallback(() => api.audit.getStats(DAYS), [api]));
  // Stays undefined for a failure and for an answer without totals, and the lists below are then
  // empty.
  const stats = answer !== 'failed' && answer && 'totalByDay' in answer ? answer : undefined;
  // Sorted as text, which is the order of time as long as the keys are written year first with
  // padded parts. The chart takes its points in this order.
  const days = Object.entries(stats?.totalByDay ?? {}).toSorted(([a], [b]) => (a < b ? -1 : 1));
  // The largest count comes first, because the table shows the first five: read 3 and write 8 are
  // listed as write, read.
  const types = Object.entries(stats?.totalByType ?? {}).toSorted(([, a], [, b]) => b - a);
  // The chart waits for a second day, since a single point makes no line. The table appears with
  // the statistics, even when no types were counted.
  return (
    <SettingsSection
      anchor="audit-statistics"
      title={t('auditTab.statsTitle', { days: DAYS })}
      actions={
        <Button size="sm" variant="outline" data-testid="open-recently-denied" onClick={() => setShowsDenied(true)}>
          {t('recentlyDenied.title')}
        </Button>
      }
    >
      {answer === 'failed' && <ErrorLine>{t('auditTab.statsFailed')}</ErrorLine>}
      {stats && (
        <div className="flex flex-wrap items-start gap-x-8 gap-y-3">
          {days.length > 1 && (
            <Sparkline points={days.map(([, count]) => count)} label={t('auditTab.statsTitle', { days: DAYS })} />
          )}
          <dl className="grid grid-cols-[auto_auto] gap-x-4 gap-y-1 text-meta">
            <dt>{t('auditTab.statsSensitive')}</dt>
            <dd className="text-right tabular-nums">{stats.sensitiveOps}</dd>
            {types.slice(0, 5).map(([type, count]) => (
              <div key={type} className="contents text-muted-foreground">
                <dt>{type}</dt>
                <dd className="text-right tabular-nums">{count}</dd>
              </div>
            ))}
          </dl>
        </div>
      )}
      <RecentlyDeniedDialog open={showsDenied} onOpenChange={setShowsDenied} />
    </SettingsSection>
  );
}
