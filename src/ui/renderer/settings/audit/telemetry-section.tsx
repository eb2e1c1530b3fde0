/*
 * Edits the telemetry settings: two switches, two endpoints and a Sentry DSN. The values come from
 * a settings listener, and until it has first reported, the controls are disabled and show
 * defaults. A change is displayed at once and sent as a patch, and the next report replaces what
 * is shown. The allowed hosts are fetched separately and serve as a hint.
 */
import { useEffect, useId, useState } from 'react';
import type { TelemetrySettings } from '../../../../shared/settings/telemetry.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Switch } from '../../kit/form.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { CommittedTextField } from '../blocks/committed-text-field.tsx';
import { EnvForcedNote, useEnvForcedSettings } from '../blocks/env-forced-note.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';

/**
 * Both the lock on the field and its note look for this path, so they agree on whether the
 * environment sets the value.
 */
const SENTRY_PATH = 'telemetry.sentryDsn';

export function TelemetrySection() {
  const { t } = useI18n();
  // One id serves both switches: the second adds "-crash", which keeps each label tied to its own
  // switch.
  const id = useId();
  const api = useWindowService('api');
  const forced = useEnvForcedSettings();
  const [telemetry, setTelemetry] = useState<TelemetrySettings>();
  // Stays empty when the hosts cannot be fetched, and the line that names them is then left out.
  const [hosts, setHosts] = useState<readonly string[]>([]);
  useSettingsListener(api, (settings) => setTelemetry(settings.telemetry));
  useEffect(() => {
    // Cleared when the section goes away or api changes, so that a late answer is dropped.
    let wanted = true;
    api.telemetryAllowedHosts().then(
      (answer) => wanted && setHosts(answer),
      (error: unknown) => console.warn('[qor] the hosts of telemetry are not known:', error),
    );
    return () => void (wanted = false);
  }, [api]);

  // No telemetry means not yet known, which is different from switched off; without this lock a
  // press could overwrite a stored choice that was never shown.
  const disabled = !telemetry;
  const { enabled = false, crashReportingEnabled = false } = telemetry ?? {};
  const { endpoint = '', crashReportEndpoint = '', sentryDsn = '' } = telemetry ?? {};
  // Sends just the changed fields, while the display merges them into the settings it already has.
  const change = (patch: Partial<TelemetrySettings>) => {
    // Before the first report there is nothing to merge into. It then stays undefined, since a
    // partial object would unlock the controls.
    setTelemetry((shown) => shown && { ...shown, ...patch });
    // What was stored comes back with the next announcement of the settings.
    api.updateSettings({ telemetry: patch }).catch((error: unknown) => console.warn('[qor] telemetry:', error));
  };
  // Moving the first switch either way also marks the telemetry prompt as answered. The crash
  // endpoint can be edited only while crash reporting is on, and the DSN only while the
  // environment does not force it.
  return (
    <SettingsSection
      anchor="audit-telemetry"
      title={t('auditTab.telemetrySectionTitle')}
      description={t('auditTab.telemetrySectionDesc')}
    >
      <SettingRow label={t('auditTab.telemetryEnabledLabel')} hint={t('auditTab.telemetryEnabledHelp')} htmlFor={id}>
        <Switch
          id={id}
          disabled={disabled}
          checked={enabled}
          onCheckedChange={(on) => change({ enabled: on, telemetryPromptAnswered: true })}
        />
      </SettingRow>
      <CommittedTextField
        label={t('auditTab.telemetryEndpointLabel')}
        help={t('auditTab.telemetryEndpointHelp')}
        placeholder="https://"
        disabled={disabled}
        value={endpoint}
        onCommit={(text) => change({ endpoint: text })}
      >
        {hosts.length > 0 && (
          <p className="text-meta text-muted-foreground">
            {t('auditTab.telemetryAllowedHosts', { hosts: hosts.join(', ') })}
          </p>
        )}
      </CommittedTextField>
      <SettingRow
        label={t('auditTab.telemetryCrashReportingLabel')}
        hint={t('auditTab.telemetryCrashReportingHelp')}
        htmlFor={`${id}-crash`}
      >
        <Switch
          id={`${id}-crash`}
          disabled={disabled}
          checked={crashReportingEnabled}
          onCheckedChange={(on) => change({ crashReportingEnabled: on })}
        />
      </SettingRow>
      <CommittedTextField
        label={t('auditTab.telemetryCrashEndpointLabel')}
        help={t('auditTab.telemetryCrashEndpointHelp')}
        placeholder="https://"
        disabled={disabled || !crashReportingEnabled}
        value={crashReportEndpoint}
        onCommit={(text) => change({ crashReportEndpoint: text })}
      />
      <CommittedTextField
        label={t('auditTab.telemetrySentryDsnLabel')}
        help={t('auditTab.telemetrySentryDsnHelp')}
        placeholder="https://"
        disabled={disabled || forced.includes(SENTRY_PATH)}
        value={sentryDsn}
        onCommit={(text) => change({ sentryDsn: text })}
      >
        <EnvForcedNote
          settingsPath={SENTRY_PATH}
          forcedPaths={forced}
          messageKey="auditTab.telemetrySentryDsnEnvForced"
        />
      </CommittedTextField>
    </SettingsSection>
  );
}
