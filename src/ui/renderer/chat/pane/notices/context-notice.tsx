/*
 * Warns in a band when the context is at least 90 percent full, and otherwise renders nothing.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { Band } from './band.tsx';

interface ContextNoticeProps {
  /** How full the context is: 1 means full. */
  percent: number;
  autoCompactEnabled: boolean | undefined;
}

export function ContextNotice({ percent, autoCompactEnabled }: ContextNoticeProps) {
  const { t } = useI18n();
  // A use that is not a finite number shows nothing.
  if (!Number.isFinite(percent) || percent < 0.9) return null;
  // An error needs both: 1.05 with compaction off is one, but exactly 1, or an undefined setting,
  // stays a warning.
  const severity = percent > 1 && autoCompactEnabled === false ? 'error' : 'warning';
  const next = percent >= 1 ? 'chatView.contextOverflowWarning' : 'chatView.contextNearingWarning';
  return (
    <Band tone={severity} data-testid="composer-context-notice" data-severity={severity} aria-atomic="true">
      {t('chatView.contextUsagePercent', { pct: Math.round(percent * 100) })}
      {autoCompactEnabled && ` ${t(next)}`}
    </Band>
  );
}
