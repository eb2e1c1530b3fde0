/*
 * Renders the conversation of one pane: its entries, the search bar, the banner of a checkpoint
 * view, and the empty state when there is nothing to show. Entries and streaming come from the
 * chat controller, the conversation's id, project and status from the sessions store. The small
 * hooks below turn these into the edit, star and answered values that the children take. While a
 * turn streams, the actions that would change the conversation are withheld.
 */
import { type RefObject, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import { useOpenProjects } from '../../sidebar/projects/open-projects.ts';
import { useStarred } from '../../sidebar/sessions/starred.ts';
import { useChatValue } from '../state/use-chat-state.ts';
import { SessionResumeDivider } from '../transcript/entries/checkpoint-divider.tsx';
import { Transcript } from '../transcript/transcript.tsx';
import type { EntryRef, MessageEdit } from '../transcript/transcript-context.ts';
import type { CheckpointView, TranscriptHandle } from '../transcript/transcript-props.ts';
import { TranscriptSearchBar } from '../transcript/transcript-search-bar.tsx';
import type { TranscriptSearch } from '../transcript/transcript-search.ts';
import { showTarget, type SidePanelOfPane } from './documents/side-panel-of-pane.ts';
import { ViewModeBanner } from './notices/view-mode-banner.tsx';
import type { PaneStores } from './pane-stores.ts';
import { EmptyChat } from './surroundings/empty-chat.tsx';
import { TranscriptScrollView } from './surroundings/transcript-scroll-view.tsx';

interface PaneTranscriptProps {
  pane: PaneStores;
  settings: AppSettings;
  search: TranscriptSearch;
  /**
   * When set, the banner appears and the divider for the summarized beginning is left out.
   */
  viewMode: CheckpointView | undefined;
  /**
   * A hidden pane still renders, but does not observe its terminal.
   */
  hidden: boolean;
  /**
   * Without a panel there is no preview handler at all.
   */
  panel: SidePanelOfPane | undefined;
  ref: RefObject<TranscriptHandle | null>;
}

/** What was said in a pane, and all that can be done with it. */
export function PaneTranscript({ pane, settings, search, viewMode, hidden, panel, ref }: PaneTranscriptProps) {
  const { chat, sessions, draft, history, checkpoints, position } = pane;
  const entries = useChatValue(chat, (state) => state.entries);
  const streaming = useChatValue(chat, (state) => state.streaming);
  const loadedSkills = useChatValue(chat, (state) => state.loadedSkills);
  const hasQuestions = useChatValue(chat, (state) => state.askQuestions.length > 0);
  const { currentSessionId, currentSessionProject, preambleChars, status } = useSyncExternalStore(
    sessions.subscribe,
    sessions.getSnapshot,
  );
  const { projects } = useOpenProjects();
  // Undefined when the project is not among the open ones. The empty state then falls back to the
  // name that the session carries; for the default project it gets no name.
  const project = projects.find(({ projectRoot }) => projectRoot === currentSessionProject.projectRoot);
  // The streaming test comes first, so the entries are not searched while nothing runs.
  const usesTerminal = useChatValue(chat, (state) => state.streaming && hasRunningTerminal(state.entries));
  // No entries alone is not enough: a pane starts with none and status 'changing', and the empty
  // state would flash before the first conversation arrives.
  const isEmpty = entries.length === 0 && status === 'shown';
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      {viewMode && <ViewModeBanner viewMode={viewMode} onExit={() => void checkpoints.handleExitView()} />}
      <TranscriptSearchBar search={search} />
      <TranscriptScrollView
        position={position}
        loadedSkills={loadedSkills}
        streaming={streaming}
        isAnswered={useAnswered(pane, currentSessionId)}
        isEmpty={isEmpty}
        announcesEmpty={!hasQuestions}
        emptyState={
          <EmptyChat
            projectName={project?.isDefault ? undefined : (project?.projectName ?? currentSessionProject.projectName)}
            onChoose={({ prompt }) => draft.setText(prompt)}
          />
        }
      >
        {preambleChars > 0 && !viewMode && <SessionResumeDivider preambleChars={preambleChars} />}
        <Transcript
          ref={ref}
          entries={entries}
          streaming={streaming}
          observeTerminal={usesTerminal && !hidden}
          currentSessionId={currentSessionId}
          viewMode={viewMode ?? null}
          processingDisplayLevel={settings.chat.processingDisplayLevel}
          activeVendor={settings.llm.provider}
          edit={useMessageEdit(pane, streaming)}
          onPreviewTarget={panel && ((target) => showTarget(panel, currentSessionId, target))}
          actions={{
            ...useStars(pane, currentSessionId),
            handleEnterView: (compactNum) => void checkpoints.handleEnterView(compactNum),
            handleBranchFrom: (compactNum) => void checkpoints.handleBranchFrom(compactNum),
            // What changes the conversation waits until nobody writes in it.
            ...(!streaming && {
              // These keys are absent during a turn, not set to functions that do nothing.
              onFork: (entry: EntryRef) => void history.fork(entry),
              onReturnHere: history.askRewind,
              onRetryEffort: () => void history.retry(),
            }),
          }}
          search={{
            searchOpen: search.open,
            searchMatches: search.matches,
            searchMatchSet: search.matchSet,
            searchIdx: search.matchIdx,
            searchHighlight: search.highlight,
          }}
        />
      </TranscriptScrollView>
    </div>
  );
}

/**
 * True when the last turn seen here finished in the given conversation.
 */
function useAnswered({ chat }: PaneStores, sessionId: string): boolean {
  // Keeps the id and not a flag, so a switch needs no reset. After a turn finishes in s1 this
  // holds 's1'; on s2 the comparison fails, and back on s1 it holds again unless another turn has
  // ended since. Any outcome but 'finished' empties it.
  const [answered, setAnswered] = useState<string>();
  useEffect(
    () => chat.onTurnEnded(({ outcome }) => setAnswered(outcome === 'finished' ? sessionId : undefined)),
    [chat, sessionId],
  );
  return answered === sessionId;
}

function hasRunningTerminal(entries: TranscriptEntries): boolean {
  // Only the latest tool group counts. A running terminal tool in an earlier group is ignored, and
  // without any group the result is false.
  const latest = entries.findLast((entry) => entry.kind === 'tool_group');
  return latest?.tools.some(({ name, status }) => status === 'running' && name.startsWith('terminal_')) ?? false;
}

function useMessageEdit({ history }: PaneStores, streaming: boolean): MessageEdit | undefined {
  const { editingEntryIdx, editBusy } = useSyncExternalStore(history.subscribe, history.getSnapshot);
  // An edit that is being sent may itself start the streaming, so editBusy keeps the edit in
  // place. With streaming on and editBusy off, the result is undefined and editing is withdrawn.
  const isOffered = !streaming || editBusy;
  // Keeps one object until a dependency changes, so that streamed entries alone do not hand the
  // transcript a new edit.
  return useMemo(
    () =>
      isOffered
        ? {
            editingEntryIdx,
            editBusy,
            setEditingEntryIdx: history.setEditingEntryIdx,
            onEditSave: (ref, text) => void history.editAndResend(ref, text),
          }
        : undefined,
    [isOffered, editingEntryIdx, editBusy, history],
  );
}

function useStars({ chat }: PaneStores, sessionId: string) {
  const { starred, isEntryStarred, handleToggleStar } = useStarred();
  // Both callbacks read the entries from the snapshot when called. The entries therefore need not
  // be a dependency, and the actions do not change with each streamed piece.
  return useMemo(
    () => ({
      onToggleStar: ({ idx }: EntryRef) => void handleToggleStar(idx, chat.getSnapshot().entries, sessionId),
      // With no stars the lookup is skipped; otherwise null means that the entry has none.
      isEntryStarred: ({ idx }: EntryRef) =>
        starred.length > 0 && isEntryStarred(idx, chat.getSnapshot().entries, sessionId) !== null,
    }),
    [chat, sessionId, starred, isEntryStarred, handleToggleStar],
  );
}
