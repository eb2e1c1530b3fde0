/*
 * Maps the phase of the start to a pill: progress while it runs, a retry after an error or failed
 * packages, and a notice to close when the start was skipped. A predicate beside it tells the
 * toolbar whether there is something to count. The two must agree, or the count would differ from
 * what is drawn.
 */
import type { BootstrapStatus } from '../../../contract/types/app.ts';
import { useI18n } from '../i18n-provider.tsx';
import { shorten } from '../notices/notice.ts';
import { StatusPill } from './status-pill.tsx';

export interface BootstrapStatusPillProps {
  status: BootstrapStatus | null;
  onDismiss: () => void;
  onRetry: () => void;
}

const TEST_ID = 'bootstrap-status-pill';
/**
 * Applies to the error text alone, before it is put into the translated sentence, so the title may
 * be longer than this.
 */
const ERROR_CHARS = 120;

/** Whether the start left something that the user should know. */
export const isBootstrapWorthTelling = (status: BootstrapStatus | null): boolean =>
  status !== null && (status.phase !== 'complete' || status.skipped !== undefined || status.failed.length > 0);

export function BootstrapStatusPill({ status, onDismiss, onRetry }: BootstrapStatusPillProps) {
  const { t } = useI18n();
  const dismiss = t('bootstrapStatusPill.dismissNotification');
  // Shared by a broken start and by failed packages: the pill itself retries and its second button
  // dismisses. The spoken label puts the retry wording before the title, so that it names both the
  // action and the cause.
  const retryPill = (label: string, title: string) => (
    <StatusPill
      tone="destructive"
      icon="refresh"
      label={label}
      title={title}
      ariaLabel={`${t('bootstrapStatusPill.pillRetryAriaLabel')} ${title}`}
      testId={TEST_ID}
      onClick={onRetry}
      secondaryAction={{
        icon: 'close',
        title: dismiss,
        ariaLabel: dismiss,
        testId: 'bootstrap-status-dismiss',
        onClick: onDismiss,
      }}
    />
  );

  switch (status?.phase) {
    // A null status ends up here too, because the optional chaining yields undefined.
    case undefined:
      return null;
    case 'start': {
      const title = t('bootstrapStatusPill.installing');
      const label = t('bootstrapStatusPill.pillInstalling');
      return (
        <StatusPill
          tone="muted"
          icon="loader"
          busy
          disabled
          label={label}
          title={title}
          ariaLabel={title}
          testId={TEST_ID}
        />
      );
    }
    case 'error': {
      const message = shorten(status.message, ERROR_CHARS);
      return retryPill(t('bootstrapStatusPill.pillError'), t('bootstrapStatusPill.bootstrapError', { message }));
    }
    case 'complete': {
      const { failed, skipped } = status;
      // Checked before the failures, so a status with both shows the skip alone. There is no retry
      // here; the whole pill dismisses.
      if (skipped) {
        const reason = t('bootstrapStatusPill.skipped', { reason: skipped.reason });
        return (
          <StatusPill
            tone="warning"
            icon="warning"
            label={t('bootstrapStatusPill.pillSkipped')}
            title={reason}
            ariaLabel={`${dismiss} ${reason}`}
            testId={TEST_ID}
            onClick={onDismiss}
          />
        );
      }
      const [first, ...others] = failed;
      // A complete start without failures draws nothing, in line with isBootstrapWorthTelling.
      if (!first) return null;
      const { id, error } = first;
      // One failure is named with its error; three failures give the count 3 and no names.
      return retryPill(
        t('bootstrapStatusPill.pillFailed'),
        others.length === 0
          ? t('bootstrapStatusPill.singlePluginFailed', { id, error: shorten(error, ERROR_CHARS) })
          : t('bootstrapStatusPill.multiplePluginsFailed', { count: failed.length }),
      );
    }
  }
}
