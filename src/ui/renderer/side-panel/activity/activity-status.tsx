/*
 * Labels a tool call that is not done with its translated status, with failures in the destructive
 * colour.
 */
import type { ToolRow } from '../../../../shared/transcript-entries.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';

/** A call that went well says nothing. */
export function ActivityStatus({ status }: { status: ToolRow['status'] }) {
  const { t } = useI18n();
  if (status === 'done') return null;
  // Only 'error' is renamed, to 'failed'; other statuses are themselves the translation key.
  const hasFailed = status === 'error';
  return (
    <span className={cn('shrink-0 text-meta', hasFailed ? 'text-destructive' : 'text-muted-foreground')}>
      {t(`toolGroupCard.${hasFailed ? 'failed' : status}`)}
    </span>
  );
}
