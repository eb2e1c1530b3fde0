import { type KeyboardEvent, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { MAIN_CHAT_GROUP_ID } from '../../../../contract/app-contract.ts';
import { deriveSessionTitle } from '../../../../shared/session-title.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { useSlots } from '../../shell/slot-lists.ts';
import type { ChatPaneProps } from '../../shell/slots.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { attachmentNotices } from '../composer/attachment-notices.ts';
import { composerAttachmentPolicy } from '../composer/attachment-policy.ts';
import { Composer } from '../composer/composer.tsx';
import { ComposerDraft } from '../composer/composer-draft.ts';
import { earlierInputs } from '../composer/input-history.ts';
import { useComposerAttachments } from '../composer/use-composer-attachments.ts';
import type { ChatPlace } from '../state/chat-controller.ts';
import { MessageQueuePanel } from '../state/message-queue-panel.tsx';
import { useChatPlace, useChatState, useChatValue } from '../state/use-chat-state.ts';
import { useMessageQueue } from '../state/use-message-queue.ts';
import { ReadingPosition } from '../transcript/reading-position.ts';
import { Transcript } from '../transcript/transcript.tsx';
import type { TranscriptHandle } from '../transcript/transcript-props.ts';
import { TranscriptViewport } from '../transcript/transcript-viewport.tsx';
import { PaneSending } from './pane-sending.ts';
import { useSessions } from './use-sessions.ts';

/** One conversation: what was said, what is written next, and all that keeps the two together. */
export function ChatPane(props: ChatPaneProps) {
  const { chatGroupId, hidden, paneHidden, children } = props;
  const { t } = useI18n();
  const api = useWindowService('api');
  const layout = useWindowService('paneLayout');
  const sessionsList = useWindowService('sessionsList');
  const projects = useWindowService('projectSelection');
  const isMain = chatGroupId === MAIN_CHAT_GROUP_ID;
  const [surface] = useState(() => (isMain ? api : api.chatGroup(chatGroupId)));
  const chat = useChatState(chatGroupId);
  const entries = useChatValue(chat, (state) => state.entries);
  const streaming = useChatValue(chat, (state) => state.streaming);
  const questions = useChatValue(chat, (state) => state.askQuestions);
  const [warning, setWarning] = useState<string>();

  const { sessions, ...session } = useSessions(() => ({
    surface,
    chat,
    onSessionsChanged: () => void sessionsList.refreshSessions(),
    focusSessionHolder: (holder) => {
      if (!layout.getSnapshot().groups.some(({ id }) => id === holder)) return false;
      layout.focus(holder);
      return true;
    },
    resumeWindowActiveSession: isMain,
    freshProject: () => projects.getSnapshot().selectedProject,
    onChatNewRefused: (error) => setWarning(formatIpcError(error)),
  }));

  const [draft] = useState(() => new ComposerDraft());
  const place = useMemo<ChatPlace>(
    () => ({
      currentSessionId: session.currentSessionId,
      currentSessionProject: session.currentSessionProject,
      hidden,
      paneHidden,
      sideChat: null,
      inTransition: session.status !== 'shown',
      loadSession: sessions.handleLoadSession,
      startNewChat: async (project, text) => {
        const isStarted = await sessions.startNew(project);
        if (isStarted && text !== undefined) draft.setText(text);
        return isStarted;
      },
      prefillComposer: draft.setText,
      stageAppMessage: (text) => draft.setText(text),
    }),
    [session.currentSessionId, session.currentSessionProject, session.status, hidden, paneHidden, sessions, draft],
  );
  useChatPlace(chat, place);
  useEffect(() => chat.onMoved(() => void sessions.followTurn()), [chat, sessions]);
  useEffect(
    () =>
      chat.onTurnEnded(({ command }) => {
        if (command) void sessions.followTurn();
        void sessionsList.refreshSessions();
      }),
    [chat, sessions, sessionsList],
  );

  const queue = useMessageQueue(chat, {
    held: questions.length > 0 || session.status !== 'shown',
    onFailed: setWarning,
  });
  const [sending] = useState(
    () => new PaneSending({ chat, draft, queue, personaPromptId: () => undefined, onWarning: setWarning }),
  );

  const [llm, setLlm] = useState(useWindowService('startSettings').llm);
  useSettingsListener(api, (settings) => setLlm(settings.llm));
  const llmModel = llm.vendors[llm.provider]?.model;
  const { attachments: attached } = useSyncExternalStore(draft.subscribe, draft.getSnapshot);
  const policy = composerAttachmentPolicy({ attachments: attached, llmVendor: llm.provider, llmModel });
  const attachments = useComposerAttachments(chatGroupId, draft, policy, attachmentNotices(setWarning));
  const [slashPickerOpen, setSlashPickerOpen] = useState(false);

  const [position] = useState(() => new ReadingPosition());
  const transcript = useRef<TranscriptHandle>(null);
  const [questionDock] = useSlots('questionDock');
  const above = useSlots('composerAbove');

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.defaultPrevented || event.nativeEvent.isComposing) return;
    if (!event.currentTarget.contains(event.target as Node)) return; // a menu or dialog of the pane, drawn elsewhere
    if (matchesShortcut('composer.sendNow', event)) {
      event.preventDefault();
      sending.sendNow(surface.captureUserKeyboardIntent());
    } else if (event.key === 'Escape' && chat.getSnapshot().streaming) {
      event.preventDefault();
      void chat.stop();
    }
  };

  const { currentSessionId, currentSessionTitle } = session;
  const row = sessionsList.getSnapshot().sessions.find(({ id }) => id === currentSessionId);
  const title = row?.title ?? currentSessionTitle;
  return children({
    ...(title && { title: deriveSessionTitle({ sessionId: currentSessionId, title }, t) }),
    currentSessionId,
    settle: position.settle,
    content: (
      <section
        aria-label={t('chatView.paneLabel')}
        data-approval-scope={currentSessionId}
        className="@container-size flex size-full flex-col"
        onKeyDown={onKeyDown}
      >
        <TranscriptViewport position={position}>
          <Transcript ref={transcript} entries={entries} streaming={streaming} currentSessionId={currentSessionId} />
        </TranscriptViewport>
        <div className="mx-auto flex w-[min(48rem,100%-2rem)] flex-col gap-2 pb-3">
          {above.map(({ key, view: View }) => (
            <View key={key} chatGroupId={chatGroupId} />
          ))}
          {questionDock && questions.length > 0 && (
            <questionDock.view requests={questions} onResolved={chat.resolveAskQuestion} />
          )}
          {session.status === 'unknown' && (
            <p role="alert" className="rounded-card border border-warning/25 bg-warning/8 px-3 py-2 text-ui">
              {t('chatView.sessionUnknown')}{' '}
              <Button variant="link" size="sm" onClick={() => void sessions.refreshSessionId()}>
                {t('chatView.sessionRetry')}
              </Button>
            </p>
          )}
          {warning && (
            <p role="status" className="rounded-card border border-warning/25 bg-warning/8 px-3 py-2 text-ui">
              {warning}
            </p>
          )}
          <MessageQueuePanel
            store={queue.store}
            heldByApproval={questions.length > 0}
            onSendNow={({ id }) =>
              queue.delivery.sendPending({ itemIds: [id], intent: surface.captureUserKeyboardIntent() })
            }
          />
          <Composer
            {...{ chatGroupId, draft, attachments, surface, policy, streaming, llmModel }}
            sessionId={currentSessionId}
            disabled={false}
            sendBlocked={session.status !== 'shown'}
            hasApiKey={undefined}
            recallInputs={() => earlierInputs(chat.getSnapshot().entries)}
            commandActions={[]}
            offers={{
              rolePresets: [],
              activePresetId: undefined,
              onSelectPreset() {},
              plugins: [],
              onSelectPlugin() {},
              onRunMcpPrompt() {},
              onRunPluginPrompt() {},
            }}
            slashPickerOpen={slashPickerOpen}
            onSlashPickerOpenChange={setSlashPickerOpen}
            onSend={sending.send}
            onCancel={() => void chat.stop()}
            onWarning={setWarning}
          />
        </div>
      </section>
    ),
  });
}
