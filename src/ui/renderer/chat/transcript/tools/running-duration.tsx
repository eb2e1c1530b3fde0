/*
 * Shows how long a running call has taken, counting up five times a second. Mounted durations
 * share one interval and one `now`: the first subscriber starts the interval and the last to leave
 * stops it.
 */
import { useSyncExternalStore } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { durationUnits, formatDuration } from '../../../kit/format-duration.ts';

const TICK_MS = 200;

// One clock for all running calls: it ticks while somebody looks at it.
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;
let now = Date.now();

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  timer ??= setInterval(() => {
    now = Date.now();
    for (const tell of [...listeners]) tell();
  }, TICK_MS);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/**
 * Between ticks a running clock must give the same value, since React renders again whenever a
 * snapshot differs from the last. With no interval, `now` may be long out of date and is read
 * afresh.
 */
const currentTime = () => (timer ? now : (now = Date.now()));

export function RunningDuration({ startedAt }: { startedAt: number }) {
  const { t, locale } = useI18n();
  // A call that started after the last tick would come out negative, so it counts as 0.
  const elapsed = Math.max(0, useSyncExternalStore(subscribe, currentTime) - startedAt);
  return (
    <span
      data-testid="tool-duration-running"
      aria-hidden="true"
      title={`${elapsed} ms (${t('toolGroupCard.running')})`}
      className="shrink-0 tabular-nums"
    >
      ⏱ {formatDuration(elapsed, durationUnits(locale))}
    </span>
  );
}
