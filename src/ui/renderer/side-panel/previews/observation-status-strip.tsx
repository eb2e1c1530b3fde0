/*
 * Shows one line on how the view follows the agent, or nothing when there is neither a status nor
 * an error. An error or a problem status turns the strip into an alert and hides the summary and
 * the time. Otherwise it is a polite status with a coloured dot, the last action and its time.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';

export type ObservationStatus = 'live' | 'reconciling' | 'reload-required' | 'resync-required' | 'observation-error';

/**
 * The type admits undefined so that a missing status can be looked up without a check of its own.
 */
const PROBLEMS: ReadonlySet<ObservationStatus | undefined> = new Set<ObservationStatus>([
  'reload-required',
  'resync-required',
  'observation-error',
]);

export interface ObservationStatusStripProps {
  status?: ObservationStatus | undefined;
  /** What the agent did last. */
  summary?: string | undefined;
  /**
   * Milliseconds since the epoch, as Date takes them.
   */
  ts?: number | undefined;
  error?: string | undefined;
  /** In place of the usual words for the status. */
  label?: string | undefined;
  source?: 'document' | 'browser';
}

/** Whether a document or a page is shown as the agent changes it. */
export function ObservationStatusStrip(props: ObservationStatusStripProps) {
  const { status, summary, ts, error, label, source = 'document' } = props;
  const { t, locale } = useI18n();
  // Past this line, a missing status means that there is an error text, so the translation key
  // below is never built from undefined.
  if (!status && !error) return null;
  const isProblem = error !== undefined || PROBLEMS.has(status);
  // The error goes before the label, and the label before the translated status. With the status
  // 'live' and neither of the others, the key is chatPreviewRail.observation.live.
  const text = error ?? label ?? t(`chatPreviewRail.observation.${status}`);
  const isBrowser = source === 'browser';
  return (
    <div
      role={isProblem ? 'alert' : 'status'}
      data-testid={isBrowser ? 'browser-preview-live-strip' : 'document-preview-live-strip'}
      title={isBrowser ? text : undefined}
      className={cn(
        'flex shrink-0 items-center gap-2 border-b px-3 text-meta',
        isBrowser ? 'h-7 overflow-hidden whitespace-nowrap' : 'min-h-7 flex-wrap py-1',
        isProblem ? 'border-destructive/25 bg-destructive/8' : 'border-agent/25 bg-agent/8',
      )}
    >
      {status && error === undefined && (
        <span
          aria-hidden="true"
          className={cn(
            'size-1.5 shrink-0 rounded-full',
            isProblem ? 'bg-destructive' : 'bg-agent',
            status === 'reconciling' && 'motion-safe:animate-pulse',
          )}
        />
      )}
      <span
        data-testid={`${source}-observation-status`}
        className={cn('shrink-0', isProblem && isBrowser && 'min-w-0 shrink truncate')}
      >
        {text}
      </span>
      {!isProblem && summary && (
        <span data-testid={`${source}-observation-summary`} title={summary} className="min-w-0 truncate font-mono">
          {summary}
        </span>
      )}
      {!isProblem && ts !== undefined && (
        <time className="ml-auto shrink-0 tabular-nums">{new Date(ts).toLocaleTimeString(locale)}</time>
      )}
    </div>
  );
}
