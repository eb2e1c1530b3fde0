/*
 * Shows the end of the log, and exports diagnostics next to a list of crash dumps. Both sections
 * read through useAnswer, which asks again when its function changes; the log section uses this
 * for its level filter and its refresh button. The export runs on a press instead and reports
 * through the notices of the page.
 */
import { useCallback, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { NativeSelect, NativeSelectOption } from '../../kit/form.tsx';
import { formatBytes } from '../../kit/format-bytes.ts';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useSettingsPage } from '../settings-page.ts';
import { useAnswer } from './use-answer.ts';

/**
 * Each level is sent with the request and is also the end of a translation key, so a new one needs
 * a text of its own.
 */
const LEVELS = ['all', 'error', 'warn', 'info'];

export function LogsSection() {
  const { t } = useI18n();
  const api = useWindowService('api');
  // The identity of this object matters as well as its content: refresh stores an equal copy,
  // which makes a new callback below and so a new question.
  const [request, setRequest] = useState({ lines: 200, level: 'all' });
  const answer = useAnswer(useCallback(() => api.logs.tail(request), [api, request]));
  // Undefined covers both waiting and a rejected call; the rendering tells them apart by looking
  // at answer again.
  const tail = answer === 'failed' || !answer ? undefined : answer;
  // A rejected call and an answer that is not ok show the same error line. While the first answer
  // is awaited there is neither error nor log, and an answer with no lines shows the text for an
  // empty log.
  return (
    <SettingsSection
      anchor="audit-logs"
      title={t('auditTab.logsTitle')}
      description={t('auditTab.logsDescription')}
      actions={
        <>
          <NativeSelect
            aria-label={t('auditTab.logsLevel')}
            value={request.level}
            onChange={(event) => setRequest({ ...request, level: event.target.value })}
          >
            {LEVELS.map((level) => (
              <NativeSelectOption key={level} value={level}>
                {t(`auditTab.logsLevel.${level}`)}
              </NativeSelectOption>
            ))}
          </NativeSelect>
          <Button
            variant="ghost"
            className="size-8! px-0!"
            aria-label={t('auditTab.logsRefresh')}
            title={t('auditTab.logsRefresh')}
            onClick={() => setRequest({ ...request })}
          >
            <Icon name="refresh" />
          </Button>
        </>
      }
    >
      {answer === 'failed' || tail?.ok === false ? (
        <ErrorLine>{t('auditTab.logsFailed')}</ErrorLine>
      ) : (
        tail?.ok && (
          <pre
            data-selectable
            tabIndex={0}
            aria-label={t('auditTab.logsTitle')}
            className="max-h-64 overflow-auto rounded-control border border-code-border bg-code-bg p-2 text-meta"
          >
            {tail.lines.join('\n') || t('auditTab.logsEmpty')}
          </pre>
        )
      )}
    </SettingsSection>
  );
}

export function DiagnosticsSection() {
  const { t, locale } = useI18n();
  const api = useWindowService('api');
  const { notify } = useSettingsPage();
  const [busy, setBusy] = useState(false);
  // Handed over without a wrapper, so it is called without its object as this, and it is asked
  // again if the function is ever replaced.
  const crashes = useAnswer(api.diagnostics.crashList);
  // While waiting and after a failure there are no dumps to list, so the text for none is shown.
  const dumps = crashes !== 'failed' && crashes?.ok ? crashes.dumps : [];
  const save = async () => {
    // Disables the button, so a second export cannot be started from it during the first.
    setBusy(true);
    // A rejection becomes undefined, so the next line runs either way and the button comes back.
    const answer = await api.diagnostics.export().catch(() => undefined);
    setBusy(false);
    // There are three outcomes: success names the size, an answer with a canceled field passes in
    // silence, and anything else is reported as a failure.
    if (answer?.ok) {
      notify({ severity: 'success', message: t('auditTab.exportDone', { size: formatBytes(answer.bytes) }) });
    } else if (!answer || !('canceled' in answer)) {
      notify({ severity: 'error', message: t('auditTab.exportFailed') });
    }
  };
  return (
    <SettingsSection
      anchor="audit-diagnostics"
      title={t('auditTab.diagnosticsTitle')}
      description={t('auditTab.diagnosticsDescription')}
    >
      <Button size="sm" variant="outline" className="w-fit" disabled={busy} onClick={() => void save()}>
        <Icon name="download" />
        {t('auditTab.exportButton')}
      </Button>
      <p className="font-medium">{t('auditTab.crashTitle')}</p>
      {dumps.length === 0 ? (
        <p className="text-muted-foreground">{t('auditTab.crashNone')}</p>
      ) : (
        <ul className="text-meta text-muted-foreground">
          {dumps.map(({ name, time, size }) => (
            <li key={name}>
              {new Date(time).toLocaleString(locale)} · {formatBytes(size)} · {name}
            </li>
          ))}
        </ul>
      )}
    </SettingsSection>
  );
}
