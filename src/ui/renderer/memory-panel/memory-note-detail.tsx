/*
 * Shows a whole note with its actions, and below it where the note was learned, how it was used
 * and how it changed. The body comes from the `note` prop and is there at once; `useDetail`
 * fetches the rest by id, and the lower sections appear when the answer arrives. If that fails, a
 * message takes their place while the note stays readable.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { MemoryDetail, MemoryNote, MemoryReadOptions } from '../../../contract/types/memory.ts';
import { noteBody } from '../../../shared/memory-note.ts';
import { Markdown } from '../chat/transcript/markdown/markdown.tsx';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { EmptyState } from '../kit/empty-state.tsx';
import { Icon } from '../kit/icon.tsx';
import type { QorApi } from '../qor-api.ts';
import { formatDateTime } from '../relative-time.ts';
import { NoteBadge } from './memory-note-card.tsx';
import { MemoryUsageHistory } from './memory-usage-history.tsx';
import { sessionTitle } from './session-title.ts';

interface MemoryNoteDetailProps {
  api: Pick<QorApi, 'memoryGetDetail'>;
  note: MemoryNote;
  /**
   * Keep the same object between renders: the detail is fetched anew whenever its identity
   * changes.
   */
  options: MemoryReadOptions | undefined;
  /**
   * Locks Correct and Delete while another change is running.
   */
  busy: boolean;
  /**
   * The message id is undefined when the conversation is known but no message in it.
   */
  openAt: (sessionId: string, messageId: string | undefined) => void;
  onCorrect: () => void;
  onDelete: () => void;
}

export function MemoryNoteDetail({ api, note, options, busy, openAt, onCorrect, onDelete }: MemoryNoteDetailProps) {
  const { t } = useI18n();
  // Undefined until an answer is there, 'failed' after an error, otherwise the detail. This is why
  // the sections below test for both.
  const detail = useDetail(api, note, options);
  // The history is turned round so that its last entry stands on top. `toReversed` makes a copy,
  // which matters because the list belongs to React state and must not be reordered in place.
  // Sections with no entries are left out together with their headings.
  return (
    <article aria-label={note.title} data-testid="memory-note-detail" className="flex flex-col gap-4 p-4">
      <header className="flex items-start gap-2">
        <h3 className="min-w-0 flex-1 pt-1 text-read font-semibold text-balance">{note.title}</h3>
        {note.kind && (
          <span className="flex h-8 items-center">
            <NoteBadge text={t(`memorySearchPanel.kind.${note.kind}`)} />
          </span>
        )}
        {/* The agent finds notes by their ids, and overviews are made anew from the notes. */}
        {note.id && note.kind !== 'reference' && (
          <Button size="sm" variant="outline" disabled={busy} onClick={onCorrect}>
            <Icon name="edit" />
            {t('memorySearchPanel.correct')}
          </Button>
        )}
        <Button size="sm" variant="outline" disabled={busy} onClick={onDelete}>
          <Icon name="delete" />
          {t('memorySearchPanel.delete')}
        </Button>
      </header>
      <Markdown text={noteBody(note.content)} />
      {detail === 'failed' && <EmptyState role="alert" className="px-0!" title={t('memorySearchPanel.detailFailed')} />}
      {detail && detail !== 'failed' && <Origin origin={detail.origin} openAt={openAt} />}
      {detail && detail !== 'failed' && detail.usage.entries.length > 0 && (
        <Section title={t('memorySearchPanel.usage')}>
          <MemoryUsageHistory uses={detail.usage.entries} canOpen openAt={openAt} />
        </Section>
      )}
      {detail && detail !== 'failed' && detail.history.entries.length > 0 && (
        <Section title={t('memorySearchPanel.history')}>
          <ol className="flex flex-col gap-1 px-2 text-ui">
            {detail.history.entries.toReversed().map(({ at, op, actor }) => (
              <li key={`${at} ${op}`} className="flex gap-2">
                <span className="min-w-0 flex-1">
                  {t(`memorySearchPanel.change.${op}`, { actor: t(`memorySearchPanel.actor.${actor}`) })}
                </span>
                <time dateTime={at} className="text-meta text-muted-foreground">
                  {formatDateTime(at)}
                </time>
              </li>
            ))}
          </ol>
        </Section>
      )}
    </article>
  );
}

/**
 * The negative margin cancels the inner padding that the lists bring along, so that their text
 * lines up with the heading while their rows reach further out.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="border-t border-border-subtle pt-3">
      <h4 className="pb-1 text-meta font-medium text-muted-foreground">{title}</h4>
      <div className="-mx-2">{children}</div>
    </section>
  );
}

/**
 * Draws nothing for an absent origin and a plain sentence for an unavailable one. What is left has
 * a session to open, so the title becomes a link.
 */
function Origin({ origin, openAt }: { origin: MemoryDetail['origin'] } & Pick<MemoryNoteDetailProps, 'openAt'>) {
  const { t } = useI18n();
  if (origin.status === 'absent') return null;
  if (origin.status === 'unavailable') {
    return <p className="text-ui text-muted-foreground">{t('memorySearchPanel.originUnavailable')}</p>;
  }
  // The two returns above have narrowed the type, so the session id can be read here. The quote
  // may be missing.
  const { sessionId, messageId, quote } = origin;
  return (
    <div className="flex flex-col items-start gap-1.5">
      {quote && (
        <blockquote className="border-l-2 border-border pl-3 text-ui text-muted-foreground">{quote}</blockquote>
      )}
      <Button variant="link" size="sm" className="px-0! underline" onClick={() => openAt(sessionId, messageId)}>
        {t('memorySearchPanel.learnedIn', { title: sessionTitle(origin, t) })}
      </Button>
    </div>
  );
}

/** Nothing while it is read, and for files that the application does not keep itself. */
function useDetail(
  api: MemoryNoteDetailProps['api'],
  { id, updatedAt }: MemoryNote,
  options: MemoryReadOptions | undefined,
): MemoryDetail | 'failed' | undefined {
  const [detail, setDetail] = useState<MemoryDetail | 'failed'>();
  // `updatedAt` is among the dependencies although the request does not send it: a note that was
  // corrected keeps its id, and its detail has to be read again.
  useEffect(() => {
    // Without an id there is nothing to ask for, and no cleanup is needed.
    if (!id) return undefined;
    // Belongs to this run of the effect alone. If the user moves from note A to note B and A's
    // answer comes last, A's flag is already set and its answer is dropped.
    let isOver = false;
    const scope: [MemoryReadOptions?] = options ? [options] : [];
    // A rejected call and an answer that is not ok both end as 'failed'. The catch stands before
    // `then`, so the chain itself does not reject for a failed request.
    void api
      .memoryGetDetail(id, ...scope)
      .catch(() => undefined)
      .then((answer) => {
        if (!isOver) setDetail(answer?.ok ? answer : 'failed');
      });
    // Runs before the next fetch and when the view is removed. The request is not stopped; its
    // answer is merely ignored.
    return () => {
      isOver = true;
    };
  }, [api, id, updatedAt, options]);
  return detail;
}
