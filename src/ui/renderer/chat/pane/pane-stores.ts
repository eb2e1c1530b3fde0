/*
 * Builds the stores of one chat pane, connects them to each other and ties their lifetime to the
 * mounted component. Most connections are callbacks that read a snapshot when they are called, so
 * they follow the conversation, project or preset of that moment. The hook creates the set once
 * and starts it in effects, whose cleanups end the subscriptions. Turn events of the chat
 * controller then decide when the conversation is read again and the session list refreshed.
 */
import { useEffect, useState } from 'react';
import { MAIN_CHAT_GROUP_ID } from '../../../../contract/app-contract.ts';
import { t } from '../../../../i18n/runtime.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useWindowService, type WindowServices } from '../../shell/window-services.ts';
import { ComposerDraft } from '../composer/composer-draft.ts';
import type { ChatController } from '../state/chat-controller.ts';
import { MessageQueueDelivery } from '../state/message-queue-delivery.ts';
import { MessageQueueStore } from '../state/message-queue-store.ts';
import { useChatState } from '../state/use-chat-state.ts';
import { ReadingPosition } from '../transcript/reading-position.ts';
import { AppDrafts } from './app-drafts.ts';
import { PaneHistory } from './pane-history.ts';
import { PaneSending } from './pane-sending.ts';
import { PaneSessions } from './pane-sessions.ts';
import { PaneWarning } from './pane-warning.ts';
import { QueueKeeper, returnExpired } from './queue-keeper.ts';
import { RoleChoice } from './role-choice.ts';
import { CheckpointActions } from './review/checkpoint-actions.ts';
import { keepUnsentText } from './unsent-text.ts';

export type PaneStores = ReturnType<typeof createStores>;

type Needs = Pick<
  WindowServices,
  'api' | 'paneLayout' | 'sessionsList' | 'projectSelection' | 'memoryFixes' | 'approvals'
>;

/** All that one pane keeps of its conversation. The stores reach the host through the surface of this pane alone. */
function createStores(chatGroupId: string, chat: ChatController, services: Needs) {
  const { api, paneLayout: layout, sessionsList, projectSelection, memoryFixes, approvals } = services;
  // Decides two things: which surface the stores talk to, and whether the first load may resume
  // the conversation the window had active.
  const isMain = chatGroupId === MAIN_CHAT_GROUP_ID;
  const surface = isMain ? api : api.chatGroup(chatGroupId);
  const draft = new ComposerDraft();
  const position = new ReadingPosition();
  const warning = new PaneWarning();
  const sessions = new PaneSessions({
    surface,
    chat,
    onSessionsChanged: () => void sessionsList.refreshSessions(),
    // The answer becomes part of the result of handleLoadSession. It is false when the holder is
    // not among the groups of this layout, and then nothing is focused.
    focusSessionHolder: (holder) => {
      if (!layout.getSnapshot().groups.some(({ id }) => id === holder)) return false;
      layout.focus(holder);
      return true;
    },
    resumeWindowActiveSession: isMain,
    // PaneSessions asks for this only on the first load of a pane other than the main one, and
    // only if the loaded conversation has no messages.
    freshProject: () => projectSelection.getSnapshot().selectedProject,
    onChatNewRefused: (error) => warning.show(formatIpcError(error)),
  });
  const history = new PaneHistory({ surface, chat, sessions, draft, onWarning: warning.show });
  const checkpoints = new CheckpointActions({
    surface,
    chat,
    // A function and not a value, because the conversation changes while these stores live on.
    currentSessionId: () => sessions.getSnapshot().currentSessionId,
    loadSession: sessions.handleLoadSession,
    continueFromLastUser: history.continueFromLastUser,
    scrollToEnd: position.toEnd,
  });
  const roles = new RoleChoice(api);
  const appDrafts = new AppDrafts(draft);
  const queueStore = new MessageQueueStore();
  const queueKeeper = new QueueKeeper();
  const queue = { store: queueStore, delivery: new MessageQueueDelivery({ store: queueStore, chat }) };
  const sending = new PaneSending({
    ...{ chat, draft, queue },
    appSourceOf: appDrafts.sourceOf,
    takesAnswer: (text) =>
      approvals.takeSentence(sessions.getSnapshot().currentSessionId, text, (error, message) =>
        warning.show(formatIpcError(error, message)),
      ),
    personaPromptId: () => roles.getSnapshot().activePresetId,
    // Clears the stored memory before answering, so that it introduces a single message. Without
    // one the answer is undefined.
    takePreface: () => {
      const memory = memoryFixes.get(chatGroupId);
      memoryFixes.set(chatGroupId, undefined);
      return memory && t('memorySaveNotice.fixPreface', { title: memory.title });
    },
    onSpeak: position.toEnd,
    onWarning: warning.show,
  });
  return {
    ...{ chatGroupId, surface, chat, sessions, history, checkpoints },
    ...{ draft, appDrafts, roles, queue, queueKeeper, sending, position, warning },
  };
}

/** Where somebody read in one conversation says nothing about the next one. */
function beginAtEnd(sessions: PaneSessions, position: ReadingPosition): () => void {
  // Snapshots also change for status or title, so the id is compared. Going from s1 to s2 fires
  // for 'changing' with s1 still shown, then with s2, then for 'shown'; only the second moves the
  // position.
  let shown = sessions.getSnapshot().currentSessionId;
  return sessions.subscribe(() => {
    const { currentSessionId } = sessions.getSnapshot();
    if (currentSessionId !== shown) position.toEnd();
    shown = currentSessionId;
  });
}

export function usePaneStores(chatGroupId: string): PaneStores {
  const chat = useChatState(chatGroupId);
  const services = {
    api: useWindowService('api'),
    paneLayout: useWindowService('paneLayout'),
    sessionsList: useWindowService('sessionsList'),
    projectSelection: useWindowService('projectSelection'),
    memoryFixes: useWindowService('memoryFixes'),
    approvals: useWindowService('approvals'),
  };
  // The initializer runs once for each mounted component. Another chatGroupId in a later render
  // would leave the stores with the first group, so a different pane needs its own mount.
  const [stores] = useState(() => createStores(chatGroupId, chat, services));
  const { sessions, checkpoints, warning, roles, queue, queueKeeper, draft, appDrafts, position } = stores;
  // Taken out so that the last effect depends on this function and not on the services object,
  // which is new at each render.
  const { refreshSessions } = services.sessionsList;
  // The cleanup raises the generation, so a load still under way can no longer show anything. The
  // first load waits at least one await, by which time the effects below have subscribed.
  useEffect(() => sessions.start(), [sessions]);
  // Nothing happens on mount; dispose itself is the cleanup.
  useEffect(() => checkpoints.dispose, [checkpoints]);
  useEffect(() => roles.start(), [roles]);
  useEffect(() => queue.delivery.start(warning.show), [queue, warning]);
  useEffect(() => queueKeeper.follow(sessions, queue.store), [queueKeeper, sessions, queue]);
  useEffect(() => beginAtEnd(sessions, position), [sessions, position]);
  useEffect(() => returnExpired(queue.store, draft), [queue, draft]);
  useEffect(
    () => keepUnsentText(localStorage, chatGroupId, { draft, queue: queue.store, queueKeeper, appDrafts }),
    [chatGroupId, draft, queue, queueKeeper, appDrafts],
  );
  useEffect(() => {
    // followTurn puts the history above the latest turn, and only if the host reports another
    // session id, while refreshSessionId reads and shows the conversation anew. A turn that was no
    // command leaves the conversation alone and refreshes just the list.
    const stops = [
      chat.onMoved(() => void sessions.followTurn()),
      chat.onTurnEnded(({ command, outcome }) => {
        // A command that was stopped is no message without an answer: nothing of it remains.
        if (command) void (outcome === 'stopped' ? sessions.refreshSessionId() : sessions.followTurn());
        void refreshSessions();
      }),
      chat.onAdmitted(() => {
        warning.clear();
        void refreshSessions(); // a conversation is listed from its first message on
      }),
    ];
    return () => stops.forEach((stop) => stop());
  }, [chat, sessions, warning, refreshSessions]);
  return stores;
}
