/*
 * Draws the pane of one conversation and ties its stores to the window around it. ChatPane
 * subscribes to the stores of its chat group and hands title, header actions and content to a
 * render function, so the caller decides where each of them stands. The hooks below it publish the
 * pane's state and commands to the window, carry out requests to reveal a message, and feed the
 * search. Keys pressed inside the pane bubble to one handler, which sends at once or stops the
 * agent.
 */
import { type KeyboardEvent, type ReactNode, use, useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import type { RewindMode } from '../../../../contract/types/chat.ts';
import { deriveSessionTitle } from '../../../../shared/session-title.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { FloatingRightLane } from '../../shell/floating-right-lane.tsx';
import { PaneContext } from '../../shell/panes/pane-context.ts';
import { useSlots } from '../../shell/slot-lists.ts';
import type { ChatPaneProps } from '../../shell/slots.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { useSessionsList } from '../../sidebar/sessions/sessions-list.ts';
import type { SideChatOfPane } from '../state/chat-group-state.ts';
import { useChatPlace, useChatValue } from '../state/use-chat-state.ts';
import type { TranscriptHandle } from '../transcript/transcript-props.ts';
import { useTranscriptSearch } from '../transcript/transcript-search.ts';
import { CodeRewindDialog } from './dialogs/code-rewind-dialog.tsx';
import { useDocumentOpenHandshake } from './documents/document-open-handshake.ts';
import { useSideChatOf, useSidePanel } from './documents/side-panel-of-pane.ts';
import { PaneComposer } from './pane-composer.tsx';
import { type PaneStores, usePaneStores } from './pane-stores.ts';
import { PaneTranscript } from './pane-transcript.tsx';
import { useStatusBarVendor } from './status/use-status-bar-vendor.ts';
import { ChatThumbnails, useHasThumbnails } from './surroundings/chat-thumbnails.tsx';
import { usePendingApprovals } from './use-pending-approvals.ts';

/** One conversation: what was said, what is written next, and all that keeps the two together. */
export function ChatPane(props: ChatPaneProps) {
  const { chatGroupId, panelOpen, thumbnailOpen, focused, hidden, children } = props;
  const { t } = useI18n();
  const api = useWindowService('api');
  const pane = usePaneStores(chatGroupId);
  const { chat, position, sessions, history, checkpoints, queue } = pane;
  const {
    currentSessionId,
    currentSessionTitle,
    status: sessionStatus,
  } = useSyncExternalStore(sessions.subscribe, sessions.getSnapshot);
  const status = useStatusBarVendor(api);
  const sidePanel = useSidePanel(chatGroupId);
  usePlace(pane, props, useSideChatOf(sidePanel));
  const hasQuestions = useChatValue(chat, (state) => state.askQuestions.length > 0);
  // Approvals are looked up by session, while questions lie in the chat's own state; either one
  // means that the user has to answer first.
  const awaitsUser = usePendingApprovals(currentSessionId).length > 0 || hasQuestions;
  // Holds back queued messages while the user owes an answer, and also while the conversation is
  // not yet shown, when a message could go to the wrong one.
  useEffect(() => queue.delivery.setHeld(awaitsUser || sessionStatus !== 'shown'), [queue, awaitsUser, sessionStatus]);

  const { viewMode, forkToast } = useSyncExternalStore(checkpoints.subscribe, checkpoints.getSnapshot);
  // A view mode belongs to the session in which it was opened. Without this comparison it would
  // carry over to the next conversation and make that composer read-only.
  const shownView = viewMode?.sessionId === currentSessionId ? viewMode : undefined;
  const transcript = useRef<TranscriptHandle>(null);
  useReveal(props, pane, transcript);
  // Only a pane that is focused and visible listens for the search shortcut; otherwise one key
  // press could open the search in several panes.
  const search = usePaneSearch(pane, focused && !hidden, status.settings.chat.processingDisplayLevel);
  const commandActions = useMemo(
    () => [
      { id: 'new-chat', label: t('mainToolbar.newChat'), run: () => void sessions.startNew() },
      { id: 'search', label: t('transcript.searchLabel'), run: search.openOverlay },
    ],
    [t, sessions, search.openOverlay],
  );

  const root = useRef<HTMLElement>(null);
  // The root is passed as a function because the element does not exist until the first render is
  // in the DOM.
  useDocumentOpenHandshake({ sessionId: currentSessionId, rootElement: () => root.current, panel: sidePanel });
  const panels = useSlots('sidePanel');
  // The element into which the side panels are drawn. Outside a pane context, or before there is
  // such an element, they are not drawn at all.
  const place = use(PaneContext)?.panel;
  const hasThumbnails = useHasThumbnails(currentSessionId);
  const { rewindTo } = useSyncExternalStore(history.subscribe, history.getSnapshot);

  const row = useSessionsList().sessions.find(({ id }) => id === currentSessionId);
  // A chat in which nothing has been said gets no title, even if the store already has one.
  const isNamed = useChatValue(chat, (state) => state.entries.length > 0);
  // The title in the sessions list comes before that of the store. An empty one counts as missing,
  // hence `||` and not `??`.
  const title = row?.title || currentSessionTitle;
  return children({
    ...(isNamed && title && { title: deriveSessionTitle({ sessionId: currentSessionId, title }, t) }),
    currentSessionId,
    settle: position.settle,
    actions: (
      <>
        <HeaderButton
          icon="search"
          label={t('transcript.searchLabel')}
          isOn={search.open}
          onClick={search.toggleOverlay}
        />
        {(hasThumbnails || thumbnailOpen) && (
          <HeaderButton
            icon="layers"
            label={t('chatThumbnails.title')}
            isOn={thumbnailOpen}
            onClick={() => props.onThumbnailOpenChange(!thumbnailOpen)}
          />
        )}
        {panels.length > 0 && (
          <HeaderButton
            icon="panelRight"
            label={t('chatView.sidePanel')}
            isOn={panelOpen}
            onClick={() => props.onSidePanelOpenChange(!panelOpen)}
          />
        )}
      </>
    ),
    content: (
      <section
        ref={root}
        aria-label={t('chatView.paneLabel')}
        data-approval-scope={currentSessionId}
        className="@container-size relative flex size-full flex-col"
        onKeyDown={(event) => handlePaneKey(event, pane)}
      >
        <PaneTranscript
          ref={transcript}
          pane={pane}
          settings={status.settings}
          search={search}
          viewMode={shownView}
          hidden={hidden}
          panel={sidePanel}
        />
        <PaneComposer {...{ pane, status, commandActions, awaitsUser }} isReadOnly={shownView !== undefined} />
        {thumbnailOpen && (
          <FloatingRightLane>
            <ChatThumbnails sessionId={currentSessionId} visible={!hidden} />
          </FloatingRightLane>
        )}
        {forkToast && <PaneToast>{forkToast}</PaneToast>}
        <CodeRewindDialog
          open={rewindTo !== undefined}
          onCancel={() => history.askRewind(undefined)}
          onRestore={(mode: RewindMode) => history.rewind(mode)}
        />
        {!hidden &&
          place &&
          panels.map(({ key, view: View }) =>
            createPortal(<View {...{ chatGroupId, pane }} open={panelOpen} />, place, key),
          )}
      </section>
    ),
  });
}

/** Tells the rest of the window which conversation stands here, and lets it be changed from there. */
function usePlace(
  pane: PaneStores,
  { hidden, paneHidden, focused }: ChatPaneProps,
  sideChat: SideChatOfPane | null,
): void {
  const { chat, sessions, draft, appDrafts } = pane;
  const { currentSessionId, currentSessionProject, status } = useSyncExternalStore(
    sessions.subscribe,
    sessions.getSnapshot,
  );
  // The memo keeps the same object through renders that change none of the listed values. Whatever
  // the object reads must be in that list, or the window would go on calling functions with old
  // values.
  useChatPlace(
    chat,
    useMemo(
      () => ({
        ...{ currentSessionId, currentSessionProject, hidden, paneHidden },
        sideChat,
        inTransition: status !== 'shown',
        loadSession: sessions.handleLoadSession,
        // Resolves to whether a chat was started. If not, the draft is left alone. An empty text
        // still counts as given and clears the composer; only without any text does a focused pane
        // put the cursor there, one frame later.
        startNewChat: async (project, text) => {
          const isStarted = await sessions.startNew(project);
          if (isStarted && text !== undefined) draft.setText(text);
          // A chat behind another view can take the focus once it is shown.
          else if (isStarted && focused) requestAnimationFrame(draft.focus);
          return isStarted;
        },
        prefillComposer: draft.setText,
        stageAppMessage: appDrafts.stage,
      }),
      [
        currentSessionId,
        currentSessionProject,
        status,
        hidden,
        paneHidden,
        focused,
        sideChat,
        sessions,
        draft,
        appDrafts,
      ],
    ),
  );
}

function useReveal(
  { revealMessage, onMessageRevealHandled }: ChatPaneProps,
  { sessions }: PaneStores,
  transcript: { current: TranscriptHandle | null },
): void {
  const { currentSessionId, status } = useSyncExternalStore(sessions.subscribe, sessions.getSnapshot);
  // A request may come before its conversation has loaded. It waits here until that session is the
  // current one and is shown, and the effect then runs because this value has changed.
  const isThere = revealMessage?.sessionId === currentSessionId && status === 'shown';
  useEffect(() => {
    if (!isThere || !revealMessage) return;
    transcript.current?.revealMessage(revealMessage.messageId);
    onMessageRevealHandled(revealMessage.token);
  }, [isThere, revealMessage, onMessageRevealHandled, transcript]);
}

function usePaneSearch(
  { chat }: PaneStores,
  listensForShortcut: boolean,
  processingDisplayLevel: NonNullable<Parameters<typeof useTranscriptSearch>[1]>['processingDisplayLevel'] & string,
) {
  const isOpen = useRef(false); // while nobody searches, a growing answer draws none of this again
  const entries = useChatValue(chat, (state) => (isOpen.current ? state.entries : noEntries));
  const streaming = useChatValue(chat, (state) => state.streaming);
  const search = useTranscriptSearch(entries, { processingDisplayLevel, streaming, listensForShortcut });
  // The search is built from the entries, so whether it is open is known only after they were
  // chosen; the ref carries the answer to later reads. `void` keeps the assigned boolean from
  // being returned, since React takes what an effect returns for its cleanup function.
  useEffect(() => void (isOpen.current = search.open));
  return search;
}

/**
 * One shared array, because a new [] on each read would be a different value each time and look
 * like a change.
 */
const noEntries: TranscriptEntries = [];

function handlePaneKey(event: KeyboardEvent<HTMLElement>, { chat, surface, draft, sending }: PaneStores): void {
  // While an input method is composing, Enter and Escape belong to it: they accept or drop its
  // suggestion.
  if (event.nativeEvent.isComposing) return;
  const isInComposer = event.target === draft.textarea();
  // The composer keeps the line break of this key back, and leaves the rest to its pane.
  if (isInComposer && matchesShortcut('composer.sendNow', event)) {
    event.preventDefault();
    sending.sendNow(surface.captureUserKeyboardIntent());
    return;
  }
  // React passes events up the component tree, so a key pressed in a portal, such as a side panel,
  // arrives here although its element lies outside this section.
  const isOfPane = event.currentTarget.contains(event.target as Node); // and not a menu or dialog that is drawn elsewhere
  // Other text areas within the pane keep these keys for themselves; from the composer they may
  // stop the agent.
  const isOtherField = !isInComposer && event.target instanceof HTMLTextAreaElement;
  // This must come after the send key, whose default the composer has already prevented by the
  // time the event gets here. A key that something inside the pane has used is left alone, and so
  // is any key while no answer is streaming, so that copying works as usual.
  if (event.defaultPrevented || !isOfPane || isOtherField || !stops(event) || !chat.getSnapshot().streaming) return;
  event.preventDefault();
  void chat.stop();
}

/** The key that copies stops the agent where there is nothing to copy. */
function stops(event: KeyboardEvent<HTMLElement>): boolean {
  // Escape stops whether or not text is selected; only the copy keys depend on the selection.
  if (event.key === 'Escape') return true;
  const isCopy = matchesShortcut('chat.stopWithCopyKey', event) || matchesShortcut('chat.stopWithControlC', event);
  if (!isCopy) return false;
  const { target } = event;
  // The selection inside a text area is not part of the document's, so it is read from the
  // offsets: 3 and 3 means nothing is selected, 3 and 8 means five characters. Elsewhere the
  // document's selection counts, and having none is the same as a collapsed one.
  const hasSelection =
    target instanceof HTMLTextAreaElement
      ? target.selectionStart !== target.selectionEnd
      : !(getSelection()?.isCollapsed ?? true);
  return !hasSelection;
}

/**
 * For buttons that switch something on and off; the state itself lies with the caller.
 */
interface HeaderButtonProps {
  icon: IconName;
  label: string;
  isOn: boolean;
  onClick: () => void;
}

/**
 * The button shows nothing but an icon, so the label is both its accessible name and its tooltip,
 * and aria-pressed tells assistive technology whether it is on.
 */
function HeaderButton({ icon, label, isOn, onClick }: HeaderButtonProps) {
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground"
      aria-label={label}
      aria-pressed={isOn}
      title={label}
      onClick={onClick}
    >
      <Icon name={icon} />
    </Button>
  );
}

/**
 * The status role lets screen readers announce the text without taking the focus. The toast is
 * placed against the pane's section, which is positioned, and so stays within its own pane when
 * several stand side by side.
 */
const PaneToast = ({ children }: { children: ReactNode }) => (
  <p
    role="status"
    className="absolute top-3 left-1/2 z-20 max-w-[calc(100%-2rem)] -translate-x-1/2 rounded-card border border-border-strong bg-popover px-3 py-2 text-ui shadow-menu"
  >
    {children}
  </p>
);
