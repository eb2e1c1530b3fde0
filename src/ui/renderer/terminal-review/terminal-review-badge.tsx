/*
 * Draws the count of used agent files on a terminal's tab and turns a click into a reveal request
 * in the shared store. It stays away while there is nothing to count, unless the last refresh
 * failed.
 */
import { useI18n } from '../i18n-provider.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { useTerminalFileReview } from './terminal-file-reviews.ts';

/** On the tab of a terminal: how many files of agents its commands used. */
export function TerminalReviewBadge({ tabId, onOpen }: { tabId: string; onOpen?: () => void }) {
  const { t } = useI18n();
  const reviews = useWindowService('terminalFileReviews');
  const { changed = 0, refreshFailed = false } = useTerminalFileReview(tabId) ?? {};
  if (changed === 0 && !refreshFailed) return null;
  const label = t('terminalFileReview.changed', { count: changed });
  return (
    <button
      type="button"
      data-testid="terminal-tab-file-review-badge"
      title={refreshFailed ? t('terminalFileReview.refreshFailed') : label}
      onClick={(event) => {
        // The badge sits inside the tab, whose own click handler must not run as well.
        event.stopPropagation();
        onOpen?.();
        // No path is given, so the changes view picks the file.
        reviews.requestReveal(tabId);
      }}
      className="focus-inside inline-flex h-6 shrink-0 items-center gap-1.5 rounded-control px-1.5 text-meta hover:bg-accent/60 active:bg-accent"
    >
      <span aria-hidden="true" className="size-1.5 rounded-full bg-warning" />
      {refreshFailed ? `${label} !` : label}
    </button>
  );
}
