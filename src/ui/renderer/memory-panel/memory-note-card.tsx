/*
 * Draws one note of the memory list as a toggle button with a title, badges and a line on where it
 * came from. The age of the last use decides between two looks: an idle note gets a dashed border
 * and its idle days, another one its use count if there is a summary. `secondLine` picks the
 * origin or, failing that, an excerpt.
 */
import type { MemoryNote, MemoryNoteSummary } from '../../../contract/types/memory.ts';
import type { Translate } from '../../../i18n/runtime.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { formatRelativeTime } from '../relative-time.ts';
import { idleDays, isIdle } from './note-age.ts';
import { noteExcerpt } from './note-text.ts';
import { sessionTitle } from './session-title.ts';

interface MemoryNoteCardProps {
  note: MemoryNote;
  selected: boolean;
  /**
   * Missing for notes without usage data, such as the user's own files; the card then falls back
   * to the note itself.
   */
  summary?: MemoryNoteSummary | undefined;
  onSelect: () => void;
}

export function MemoryNoteCard({ note, selected, summary, onSelect }: MemoryNoteCardProps) {
  const { t } = useI18n();
  const days = idleDays(note, summary);
  // React writes this boolean into `data-idle` as the text 'true' or 'false', so the attribute is
  // there in both cases.
  const idle = isIdle(note, days);
  // The kind in the summary wins over the one in the note.
  const kind = summary?.kind ?? note.kind;
  const line = secondLine(note, summary, t);
  // The global badge needs an id and no project root, so a file without an id gets none. A note
  // idle for 30 days reads “Not used for 30 days · Learned in “Trip””, and its use count is left
  // out.
  return (
    <button
      type="button"
      aria-pressed={selected}
      data-testid="memory-note-card"
      data-idle={idle}
      onClick={onSelect}
      className={cn(
        'focus-inside flex w-full flex-col gap-1 rounded-card border p-2.5 text-left hover:bg-accent/60',
        idle ? 'border-dashed border-border text-muted-foreground' : 'border-border-subtle',
        selected && 'bg-accent text-foreground',
      )}
    >
      <span className="flex w-full items-center gap-1.5">
        <span className="min-w-0 flex-1 truncate text-ui font-medium">{note.title}</span>
        {kind && <NoteBadge text={t(`memorySearchPanel.kind.${kind}`)} />}
        {note.id && !note.projectRoot && <NoteBadge text={t('memorySearchPanel.global')} />}
      </span>
      <span className="line-clamp-2 text-meta text-muted-foreground">
        {idle ? `${t('memorySearchPanel.idleDays', { days })} · ${line}` : line}
      </span>
      {summary && !idle && (
        <span className="text-meta text-muted-foreground tabular-nums">
          {t('memorySearchPanel.useCount', { count: summary.useCount })}
          {summary.lastUsedAt && ` · ${formatRelativeTime(summary.lastUsedAt, t)}`}
        </span>
      )}
    </button>
  );
}

export function NoteBadge({ text }: { text: string }) {
  return <span className="shrink-0 rounded-code border border-border px-1 text-tiny">{text}</span>;
}

/**
 * A recorded origin gives the conversation's title and an unavailable one a fixed text. Everything
 * else, a missing summary included, falls through to the excerpt.
 */
function secondLine(note: MemoryNote, summary: MemoryNoteSummary | undefined, t: Translate): string {
  const origin = summary?.origin;
  if (origin?.status === 'recorded') return t('memorySearchPanel.learnedIn', { title: sessionTitle(origin, t) });
  if (origin?.status === 'unavailable') return t('memorySearchPanel.originUnavailable');
  return noteExcerpt(note.content);
}
