/*
 * Lists the uses of a note as buttons, each with a title, a badge and a local time. Rows keep the
 * order of the array, and a day heading goes in wherever the formatted day differs from that of
 * the row before. A click hands the session and its anchor message to the caller, which does the
 * opening.
 */
import type { MemoryUse } from '../../../contract/types/memory.ts';
import { shortSessionId } from '../../../shared/session-ids.ts';
import { sanitizeDisplayText } from '../../../shared/session-title.ts';
import { useI18n } from '../i18n-provider.tsx';
import { NoteBadge } from './memory-note-card.tsx';

interface MemoryUsageHistoryProps {
  uses: readonly MemoryUse[];
  /**
   * When false, the rows can still be read but not clicked.
   */
  canOpen: boolean;
  openAt: (sessionId: string, anchorMessageId: string | undefined) => void;
}

/** When a note was of use, the newest first, by day. */
export function MemoryUsageHistory({ uses, canOpen, openAt }: MemoryUsageHistoryProps) {
  const { t, locale } = useI18n();
  const dayOf = ({ at }: MemoryUse) => new Date(at).toLocaleDateString(locale, { dateStyle: 'medium' });
  return (
    <ol>
      {uses.map((use, index) => {
        const { at, sessionId, anchorMessageId, title, via } = use;
        const day = dayOf(use);
        // Undefined for the first row, which therefore gets a heading. Only neighbours are
        // compared, so the uses must come sorted by time: days A, A, B give two headings, but A,
        // B, A would give three.
        const before = uses[index - 1];
        // The index is in the key because two uses can share a time and a session.
        return (
          <li key={`${at} ${sessionId} ${index}`}>
            {(!before || dayOf(before) !== day) && (
              <h4 className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">{day}</h4>
            )}
            <button
              type="button"
              disabled={!canOpen}
              data-testid="memory-use"
              onClick={() => openAt(sessionId, anchorMessageId)}
              className="focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-left text-ui enabled:hover:bg-accent/60"
            >
              <span className="min-w-0 flex-1 truncate">
                {sanitizeDisplayText(title ?? '') ||
                  t('memorySearchPanel.sessionFallbackTitle', { id: shortSessionId(sessionId) })}
              </span>
              <NoteBadge text={t(`memorySearchPanel.via.${via}`)} />
              <time dateTime={at} className="shrink-0 text-meta text-muted-foreground tabular-nums">
                {new Date(at).toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit' })}
              </time>
            </button>
          </li>
        );
      })}
    </ol>
  );
}
