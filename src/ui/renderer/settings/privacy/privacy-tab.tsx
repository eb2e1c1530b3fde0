/*
 * Shows the privacy page: a switch for redaction, and below it what was redacted in the last 30
 * days. The switch works on the settings form that the view lends, while the statistics come
 * straight from the window API into the state of their own section. A failed request for them
 * therefore shows an error there and leaves the switch usable.
 */
import { useEffect, useId, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Switch } from '../../kit/form.tsx';
import type { QorApi } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';
import { PrivacySparkline } from './privacy-sparkline.tsx';

const DAYS = 30;
type RedactionStats = Awaited<ReturnType<QorApi['dlp']['getStats']>>;

export default function PrivacyTab() {
  const { t } = useI18n();
  const id = useId();
  const { form } = useSettingsPage();
  const { fields, settings } = useSettingsForm(form);
  return (
    <>
      <SettingsPageHeader title={t('privacyTab.pageTitle')} description={t('privacyTab.pageDescription')} />
      <SettingsSection anchor="privacy-redaction">
        <SettingRow label={t('privacyTab.redact')} hint={t('privacyTab.redactHint')} htmlFor={id}>
          <Switch
            id={id}
            disabled={!settings}
            checked={fields.piiRedactEnabled}
            onCheckedChange={(piiRedactEnabled) => {
              // The edit comes first, because the save is told only the tab and not the value: the
              // form must hold the new state by then.
              form.edit({ piiRedactEnabled });
              void form.saveSettingsTab('privacy');
            }}
          />
        </SettingRow>
      </SettingsSection>
      <RedactionsSection />
    </>
  );
}

/** How much has been taken out of what goes to models and into logs. */
function RedactionsSection() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const [stats, setStats] = useState<RedactionStats | 'failed'>();
  useEffect(() => {
    // The cleanup below clears this, so an answer that comes after the section is gone, or for an
    // earlier `api`, is dropped.
    let wanted = true;
    api.dlp.getStats(DAYS).then(
      (answer) => wanted && setStats(answer),
      () => wanted && setStats('failed'),
    );
    return () => void (wanted = false);
  }, [api]);
  // Nothing is shown while the answer is pending, after a failure, or for an answer without
  // `byDay`. Only the failure draws an error line; otherwise the title and description stand
  // alone.
  const shown = stats !== 'failed' && stats && 'byDay' in stats ? stats : undefined;
  return (
    <SettingsSection
      anchor="privacy-statistics"
      title={t('privacyTab.statsTitle')}
      description={t('privacyTab.statsDescription', { days: DAYS })}
    >
      {stats === 'failed' && <ErrorLine>{t('privacyTab.statsFailed')}</ErrorLine>}
      {shown && (
        <>
          <p>{t('privacyTab.total', { count: shown.totalHits })}</p>
          <PrivacySparkline counts={shown.byDay} />
          {shown.topPatterns.length > 0 && (
            <dl className="grid w-fit grid-cols-[auto_auto] gap-x-6 gap-y-1">
              {shown.topPatterns.map(({ kind, count }) => (
                <div key={kind} className="contents">
                  <dt className="text-muted-foreground">{kind}</dt>
                  <dd className="text-right tabular-nums">{count}</dd>
                </div>
              ))}
            </dl>
          )}
        </>
      )}
    </SettingsSection>
  );
}
