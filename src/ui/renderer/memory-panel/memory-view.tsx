/*
 * Shows the notes, documents and past conversations that a search finds on one side, and the
 * selected note or document on the other. The query and its results come from useUnifiedSearch,
 * while the selection is a filename held by the memoryPlace service. Deleting goes through
 * MemoryChanges, whose busy flag and notice are read back here; correcting goes through a new
 * chat. A save or a change ends in refresh, which brings the lists up to date.
 */
import { type ReactNode, useMemo, useState, useSyncExternalStore } from 'react';
import type { MemoryNote } from '../../../contract/types/memory.ts';
import { noteBody } from '../../../shared/memory-note.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { cn } from '../kit/class-names.ts';
import { EmptyState } from '../kit/empty-state.tsx';
import { Input } from '../kit/form.tsx';
import { Icon } from '../kit/icon.tsx';
import { memoryOptionsOf, type NoteResult, useUnifiedSearch } from '../search/unified-search.ts';
import { useSearchScope } from '../search/use-search-scope.ts';
import { useWindowService } from '../shell/window-services.ts';
import { MemoryChanges } from './memory-changes.ts';
import { MemoryDocumentView } from './memory-document-view.tsx';
import { MemoryNoteCard } from './memory-note-card.tsx';
import { MemoryNoteDetail } from './memory-note-detail.tsx';
import { MemoryPanelNotice } from './memory-panel-notice.tsx';
import { MemorySessionCard } from './memory-session-card.tsx';

// What the agent remembers for this project, and where it learned that.
export default function MemoryView() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const conversations = useWindowService('conversationActions');
  const fixes = useWindowService('memoryFixes');
  const layout = useWindowService('paneLayout');
  const place = useWindowService('memoryPlace');
  const selected = useSyncExternalStore(place.subscribe, place.getSnapshot);
  const scope = useSearchScope();
  // Without a project root there are no options, and the detail and deleteNote are then given
  // undefined.
  const options = useMemo(() => (scope.projectRoot ? memoryOptionsOf(scope) : undefined), [scope]);
  const found = useUnifiedSearch(api, scope);
  const { query, setQuery, summaries, noteCatalog, noteResults, sessionResults, loading, refresh } = found;
  // Made once by the lazy initializer. A new instance in each render would lose the busy flag and
  // the notice, and would make the store hook below subscribe again each time.
  const [changes] = useState(() => new MemoryChanges({ api, reload: () => void refresh() }));
  const { busy, notice } = useSyncExternalStore(changes.subscribe, changes.getSnapshot);

  // Keyed by the id in lower case, and the lookup in the list lowers its id too, so "AB1" and
  // "ab1" meet. Summaries that failed or have not come yet give an empty map, and the cards then
  // go without one.
  const summaryById = useMemo(
    () => new Map((summaries?.ok ? summaries.entries : []).map((entry) => [entry.id.toLowerCase(), entry])),
    [summaries],
  );
  // Looked up in the whole catalog and not in the results, so that what is open does not depend on
  // what the query lists. A filename that the catalog does not have gives undefined, and the view
  // falls back to the list.
  const shown = noteCatalog.find(({ filename }) => filename === selected);
  // The property `document` tells the two kinds of result apart; the detail below decides by the
  // same test.
  const documents = noteResults.filter((note) => 'document' in note);
  const notes = noteResults.filter((note): note is MemoryNote => !('document' in note));
  const openAt = (sessionId: string, messageId: string | undefined) => void conversations.open(sessionId, messageId);

  /** In a conversation of its own: the agent changes the note as the next message says. */
  const correct = async ({ title, content }: MemoryNote) => {
    const { projectRoot, projectName } = scope;
    // If no chat was opened, nothing is handed over; otherwise the fix would land in whichever
    // pane happens to have the focus.
    if (!(await conversations.newChat(projectRoot ? { projectRoot, projectName } : undefined))) return;
    // The focused pane is read only after the new chat has opened. Read before the await, it could
    // be the pane the user came from, and the fix would be kept under the wrong id.
    fixes.set(layout.getSnapshot().focusedId, { title, content: noteBody(content) });
  };

  // The key is the filename, so choosing another note mounts a fresh detail and no local state
  // passes from one note to the next. After a deletion the selection is cleared only if deleteNote
  // reports that the note has gone; otherwise the note stays open.
  const detailOf = (note: NoteResult): ReactNode =>
    'document' in note ? (
      <MemoryDocumentView key={note.filename} api={api} document={note} onSaved={() => void refresh()} />
    ) : (
      <MemoryNoteDetail
        key={note.filename}
        {...{ api, note, options, busy, openAt }}
        onCorrect={() => void correct(note)}
        onDelete={() => void changes.deleteNote(note, options).then((gone) => gone && place.select(undefined))}
      />
    );

  // The failure takes the whole view only when there is nothing else to show. With anything in the
  // catalog the lists stay usable, and summaries that are still undefined count as not loaded, not
  // as failed.
  if (summaries && !summaries.ok && noteCatalog.length === 0) {
    return (
      <EmptyState
        role="alert"
        title={t('memorySearchPanel.failedTitle')}
        description={t('memorySearchPanel.failedBody')}
        action={{ label: t('memorySearchPanel.retry'), onClick: () => void refresh(), disabled: loading }}
      />
    );
  }
  // From a container width of 40rem both sides stand next to each other; below that `shown`
  // decides which one is visible, and the back button clears the selection to return to the list.
  // A second click on a selected note closes it, while a document stays selected. The text for no
  // notes waits until summaries are there and loading is over, so it does not flash up during a
  // search. Conversations are listed only for a query that is more than blanks.
  return (
    <div data-testid="memory-view" className="@container flex size-full">
      <div
        className={cn(
          'min-w-0 flex-1 flex-col border-border-subtle @min-[40rem]:flex @min-[40rem]:max-w-88 @min-[40rem]:border-r',
          shown ? 'hidden' : 'flex',
        )}
      >
        <div className="p-3 pb-2">
          <Input
            type="search"
            value={query}
            placeholder={t('memorySearchPanel.placeholder')}
            aria-label={t('memorySearchPanel.placeholder')}
            onChange={({ target }) => setQuery(target.value)}
          />
        </div>
        {notice && <MemoryPanelNotice {...{ notice, busy, changes }} />}
        <div aria-busy={loading} className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-3 pt-1">
          <Group title={t('memorySearchPanel.documents')} isEmpty={documents.length === 0}>
            {documents.map((document) => (
              <Button
                key={document.filename}
                variant="ghost"
                size="sm"
                aria-pressed={document === shown}
                className="w-full justify-start! px-2! font-normal!"
                onClick={() => place.select(document.filename)}
              >
                <Icon name="document" className="text-muted-foreground" />
                <span className="truncate">{t(document.titleKey)}</span>
              </Button>
            ))}
          </Group>
          <Group title={t('memorySearchPanel.notes')} isEmpty={notes.length === 0}>
            {notes.map((note) => (
              <MemoryNoteCard
                key={note.filename}
                note={note}
                selected={note.filename === selected}
                summary={note.id ? summaryById.get(note.id.toLowerCase()) : undefined}
                onSelect={() => place.select(note.filename === selected ? undefined : note.filename)}
              />
            ))}
          </Group>
          {summaries && !loading && notes.length === 0 && (
            <EmptyState
              className="p-0!"
              title={t(query.trim() ? 'memorySearchPanel.nothingFound' : 'memorySearchPanel.noNotes')}
            />
          )}
          {query.trim() && (
            <Group title={t('memorySearchPanel.conversations')} isEmpty={sessionResults.length === 0}>
              {sessionResults.map((session) => (
                <MemorySessionCard key={session.sessionId} session={session} onOpenSession={conversations.open} />
              ))}
            </Group>
          )}
        </div>
      </div>
      <div className={cn('min-w-0 flex-1 flex-col overflow-y-auto @min-[40rem]:flex', shown ? 'flex' : 'hidden')}>
        {shown ? (
          <>
            <Button
              variant="ghost"
              size="sm"
              className="mt-2 ml-2 self-start px-2! @min-[40rem]:hidden"
              onClick={() => place.select(undefined)}
            >
              <Icon name="arrowLeft" />
              {t('memorySearchPanel.back')}
            </Button>
            {detailOf(shown)}
          </>
        ) : (
          <EmptyState title={t('memorySearchPanel.choose')} />
        )}
      </div>
    </div>
  );
}

function Group({ title, isEmpty, children }: { title: string; isEmpty: boolean; children: ReactNode }) {
  // The caller has to say that it is empty: a mapped empty list is still an array, so testing
  // children for truth would leave a heading with nothing under it.
  if (isEmpty) return null;
  return (
    <section aria-label={title} className="flex flex-col gap-1.5">
      <h3 className="text-meta font-medium text-muted-foreground">{title}</h3>
      {children}
    </section>
  );
}
