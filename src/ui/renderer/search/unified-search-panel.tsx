/*
 * Shows the search dialog, opens it by shortcut and lists the notes and conversations that match.
 * The dialog component reads its open state from the shared search store, while the panel inside
 * gets query and results from one hook. Choosing a result opens it elsewhere and then closes the
 * dialog. Arrow keys are handled once for the whole panel, by looking up the input and the rows in
 * the page.
 */
import { type KeyboardEvent, useEffect, useRef, useSyncExternalStore } from 'react';
import type { MemorySession } from '../../../contract/types/memory.ts';
import { matchesShortcut } from '../hooks/shortcut-store.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Dialog, DialogContent } from '../kit/dialog.tsx';
import { EmptyState } from '../kit/empty-state.tsx';
import { Input } from '../kit/form.tsx';
import { highlightMatches } from '../kit/highlight-matches.tsx';
import { blockingOverlaySelector } from '../kit/test-ids.ts';
import { noteExcerpt } from '../memory-panel/note-text.ts';
import { sessionTitle } from '../memory-panel/session-title.ts';
import { formatRelativeTime } from '../relative-time.ts';
import { useWindowService } from '../shell/window-services.ts';
import { UnifiedSearchRow, UnifiedSearchSection } from './search-results.tsx';
import { type NoteResult, useUnifiedSearch } from './unified-search.ts';
import { useSearchScope } from './use-search-scope.ts';

export default function UnifiedSearchDialog() {
  const { t } = useI18n();
  const search = useWindowService('unifiedSearch');
  const isOpen = useSyncExternalStore(search.subscribe, search.getSnapshot);
  // Called here and not in the panel, so the keys are heard while the dialog is closed.
  useSearchShortcut();
  return (
    <Dialog open={isOpen} onOpenChange={search.set}>
      <DialogContent size="medium" title={t('unifiedSearchPanel.title')} data-testid="unified-search">
        <UnifiedSearchPanel onDone={() => search.set(false)} />
      </DialogContent>
    </Dialog>
  );
}

/** Where a chat is in use the same keys search through that chat. */
function useSearchShortcut(): void {
  const search = useWindowService('unifiedSearch');
  const layout = useWindowService('paneLayout');
  useEffect(() => {
    const press = (event: globalThis.KeyboardEvent) => {
      // Leaves the key alone when another handler has already taken it, or when it belongs to text
      // still being composed with an input method.
      if (event.defaultPrevented || event.isComposing || !matchesShortcut('app.search', event)) return;
      // Read at the time of the key press, so the listener need not be renewed when the focus
      // moves to another pane.
      if (layout.contentOf(layout.getSnapshot().focusedId).view === 'home') return;
      // Does not open on top of an overlay that blocks the window.
      if (document.querySelector(blockingOverlaySelector)) return;
      // Reached only when the search does open; in the cases above the key keeps its usual effect.
      event.preventDefault();
      search.open();
    };
    window.addEventListener('keydown', press);
    // Removes the same function that was added, or each new run of the effect would leave one more
    // listener behind.
    return () => window.removeEventListener('keydown', press);
  }, [search, layout]);
}

/**
 * Notes and conversations come as two lists under one loading flag. A note that has a document
 * field gets a translated title and no age; other notes show their own title and when they were
 * updated.
 */
export function UnifiedSearchPanel({ onDone }: { onDone: () => void }) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const conversations = useWindowService('conversationActions');
  const memory = useWindowService('memoryPlace');
  const notify = useWindowService('notify');
  const panel = useRef<HTMLDivElement>(null);
  const found = useUnifiedSearch(api, useSearchScope());
  const { query, setQuery, summaries, noteResults, sessionResults, loading, refresh } = found;
  // Nothing counts as empty while a search runs. The messages for a failure and for no result also
  // depend on summaries: with none yet, neither appears, and with any result listed, a failure is
  // not shown.
  const isEmpty = !loading && noteResults.length + sessionResults.length === 0;

  const openNote = ({ filename }: NoteResult) => {
    memory.show(filename);
    onDone();
  };
  const openSession = async ({ sessionId }: MemorySession) => {
    // Closes only after the conversation has really opened. Otherwise the dialog stays, with query
    // and results in place, and a warning appears.
    if (await conversations.open(sessionId)) onDone();
    else notify({ severity: 'warning', message: t('unifiedSearchPanel.openFailed') });
  };
  return (
    <div ref={panel} role="search" onKeyDown={moveInRows} className="flex min-h-0 flex-col gap-2">
      <Input
        autoFocus
        type="search"
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        placeholder={t('unifiedSearchPanel.placeholder')}
        aria-label={t('unifiedSearchPanel.placeholder')}
      />
      <div className="-mx-2 h-[min(55vh,30rem)] overflow-y-auto">
        <UnifiedSearchSection
          title={t('unifiedSearchPanel.notes')}
          icon="layers"
          count={noteResults.length}
          loading={loading}
        >
          {noteResults.map((note) => (
            <UnifiedSearchRow
              key={note.filename}
              icon="document"
              label={'document' in note ? t(note.titleKey) : note.title}
              meta={'document' in note ? undefined : formatRelativeTime(note.updatedAt, t)}
              onClick={() => openNote(note)}
            >
              {markedText(noteExcerpt(note.content, query.trim()), query)}
            </UnifiedSearchRow>
          ))}
        </UnifiedSearchSection>
        <UnifiedSearchSection
          title={t('unifiedSearchPanel.conversations')}
          icon="message"
          count={sessionResults.length}
          loading={loading}
        >
          {sessionResults.map((session) => (
            <UnifiedSearchRow
              key={session.sessionId}
              icon="message"
              label={sessionTitle(session, t)}
              meta={formatRelativeTime(session.timestamp, t)}
              onClick={() => void openSession(session)}
            >
              {markedText(session.matchedMessage, query)}
            </UnifiedSearchRow>
          ))}
        </UnifiedSearchSection>
        {isEmpty && summaries?.ok === false && (
          <EmptyState
            role="alert"
            className="px-2!"
            title={t('unifiedSearchPanel.failed')}
            action={{ label: t('unifiedSearchPanel.retry'), onClick: () => void refresh() }}
          />
        )}
        {isEmpty && summaries?.ok && (
          <EmptyState role="status" className="px-2!" title={t('unifiedSearchPanel.nothing')} />
        )}
      </div>
    </div>
  );
}

/**
 * Trimmed, so a space typed after a word does not spoil the match. Where the highlighter returns
 * nothing, the plain text is shown.
 */
const markedText = (text: string, query: string) => highlightMatches(text, query.trim()) ?? text;

/** The arrow keys lead from the words into the results and back. */
function moveInRows(event: KeyboardEvent<HTMLElement>): void {
  // Keys other than these two give undefined and are left to the browser. During composition the
  // arrows belong to the input method.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || event.nativeEvent.isComposing) return;
  // In page order, so the input comes first, then the notes, then the conversations. Looked up on
  // each press, because the rows change with the query.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [data-search-row]')];
  // With an input and two rows, down from the input goes from 0 to 1, the first row, and up from
  // there leads back to 0. Down from the last row asks for index 3, finds nothing and leaves the
  // focus where it is.
  const next = stops[stops.indexOf(document.activeElement as HTMLElement) + step];
  if (!next) return;
  // Keeps the arrow from also scrolling the list or moving the caret.
  event.preventDefault();
  next.focus();
}
