/*
 * Draws a side conversation with its transcript, its questions, a warning and the composer, or a
 * notice when the api offers no side chat. The conversation lives in a `RetainedChatState`, either
 * handed in by the caller or owned by the view, and the view redraws from its snapshots. Once that
 * state is mounted on the host, effects load a page's history or a requested conversation into it
 * through `changeSession`. Session changes, claims and open questions are passed to the
 * surrounding pane through callbacks, and cleanups take claims and reported state back.
 */
import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from 'react';
import type { PaneSurface } from '../../../../contract/types/side-chat.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Icon } from '../../kit/icon.tsx';
import type { QorApi } from '../../qor-api.ts';
import { useSlots } from '../../shell/slot-lists.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { Transcript } from '../transcript/transcript.tsx';
import { TranscriptViewport } from '../transcript/transcript-viewport.tsx';
import { useChatAgentEvents } from './agent-events.ts';
import type { SideChatOfPane } from './chat-group-state.ts';
import { type LoadedConversation, RetainedChatState } from './retained-chat-state.ts';
import { SideChatComposer } from './side-chat-composer.tsx';

export interface SideChatProps {
  api: QorApi;
  chatGroupId: string;
  /** The page or terminal that the conversation belongs to. */
  boundSurface?: PaneSurface;
  /** Keeps the conversation while the view is away. */
  runtime?: RetainedChatState;
  /** A conversation to open; a new record for each request. */
  openRequest?: { sessionId: string };
  shown?: boolean;
  targetChip?: ReactNode;
  onSessionsChanged?: () => void;
  onSessionIdChange?: (sessionId: string | null) => void;
  /** Says that this view draws what the conversation asks, until the answer is called. */
  onSessionClaim?: (sessionId: string) => () => void;
  /** For the pane around it; nothing while there is no conversation. */
  onStateChange?: (state: SideChatOfPane | null) => void;
}

/** A second conversation beside a page, a terminal or another chat. */
export function SideChat(props: SideChatProps) {
  const { t } = useI18n();
  // Decided in a component of its own, so that the hooks of `AvailableSideChat` never run with an
  // api that lacks `sideChat`.
  if (props.api.sideChat) return <AvailableSideChat {...props} />;
  return (
    <EmptyState data-testid="chat-side-panel-side-chat-unavailable" title={t('chatPreviewRail.sideChat.unavailable')} />
  );
}

function AvailableSideChat(props: SideChatProps) {
  const { api, chatGroupId, boundSurface, openRequest, shown = true, targetChip } = props;
  const { t } = useI18n();
  // Made once per mounted view, even when a runtime is given, because a hook can't be called
  // conditionally. Without a runtime the conversation ends with the view.
  const [own] = useState(() => new RetainedChatState(false));
  const chat = props.runtime ?? own;
  const { entries, isStreaming, sessionId } = useSyncExternalStore(chat.subscribe, chat.read);
  const [warning, setWarning] = useState<string>();
  // Must stand above the loading effects: React runs a component's effects in the order they are
  // declared, so the chat is mounted before either of them asks for a conversation.
  useHost(chat, props);
  // Keeps its identity while the chat is the same. As a new function on each render it would
  // restart both loading effects below.
  const changeSession = useCallback(
    (load: () => Promise<LoadedConversation>) => void chat.changeSession(load, { clear: true }),
    [chat],
  );

  // The effect depends on the id rather than on `boundSurface`, which a parent may build anew on
  // each render.
  const tabId = boundSurface?.tabId;
  useEffect(() => {
    // A retained chat that is already hydrated keeps its entries when the view returns, instead of
    // being cleared and loaded again.
    if (tabId !== undefined && !chat.hydrated) changeSession(() => api.sideChat.paneHistory(tabId));
  }, [api, chat, tabId, changeSession]);
  useEffect(() => {
    // The record is compared by identity, so asking for the same `sessionId` again in a new object
    // loads it again. A parent that builds the object inline would reload on every render.
    if (openRequest) changeSession(() => loadConversation(api, openRequest.sessionId));
  }, [api, openRequest, changeSession]);

  const questions = useQuestions(props, sessionId, shown);
  const [questionDock] = useSlots('questionDock');
  return (
    <section aria-label={t('chatPreviewRail.sideChat.label')} className="@container-size flex size-full flex-col">
      {!boundSurface && entries.length > 0 && (
        <div className="flex justify-end px-2 pt-1">
          <Button variant="ghost" size="sm" disabled={isStreaming} onClick={() => changeSession(api.sideChat.new)}>
            <Icon name="newChat" />
            {t('chatPreviewRail.sideChat.new')}
          </Button>
        </div>
      )}
      <TranscriptViewport>
        {entries.length === 0 ? (
          <EmptyState
            title={t(boundSurface ? `sideChatTarget.empty.${boundSurface.kind}` : 'chatPreviewRail.sideChat.empty')}
          />
        ) : (
          <Transcript entries={entries} streaming={isStreaming} currentSessionId={sessionId ?? undefined} />
        )}
      </TranscriptViewport>
      <div className="relative flex flex-col gap-2 p-2">
        {questionDock && questions.askQuestions.length > 0 && (
          <questionDock.view requests={questions.askQuestions} onResolved={questions.dismissAskQuestion} />
        )}
        {warning && (
          <p role="status" className="rounded-card border border-warning/25 bg-warning/8 px-3 py-2 text-ui">
            {warning}
          </p>
        )}
        {targetChip}
        <SideChatComposer
          api={api}
          chat={chat}
          chatGroupId={chatGroupId}
          surface={boundSurface}
          onWarning={setWarning}
        />
      </div>
    </section>
  );
}

/**
 * Adds the requested id to a successful answer, so that the loaded conversation knows its session.
 * A failed answer is passed on as it is.
 */
async function loadConversation(api: QorApi, sessionId: string): Promise<LoadedConversation> {
  const answer = await api.sideChat.load(sessionId);
  return answer.ok ? { ...answer, sessionId } : answer;
}

function useHost(chat: RetainedChatState, { api, onSessionIdChange, onSessionsChanged }: SideChatProps): void {
  // Effect events call the latest callbacks without being dependencies. A parent passing new
  // functions on each render therefore doesn't unmount and mount the chat again.
  const tellSession = useEffectEvent((sessionId: string | null) => onSessionIdChange?.(sessionId));
  const tellChange = useEffectEvent(() => onSessionsChanged?.());
  useEffect(() => {
    const host = {
      onSessionIdChange: (sessionId: string | null) => tellSession(sessionId),
      onSessionsChanged: () => tellChange(),
    };
    // What `mount` returns is the cleanup, run when the view goes away or when the chat or api
    // changes.
    return chat.mount(api.sideChat, host);
  }, [chat, api]);
}

/** What the conversation asks, which nobody else shows while this view has claimed it. */
function useQuestions({ api, onSessionClaim, onStateChange }: SideChatProps, sessionId: string | null, shown: boolean) {
  const signals = useWindowService('accessibilitySignals');
  // Without a conversation `sessionId` is null, which equals no string, so no event is taken as
  // its own.
  const ownsSession = useCallback((id: string) => id === sessionId, [sessionId]);
  const events = useChatAgentEvents(
    api,
    signals,
    useMemo(() => ({ ownsSession }), [ownsSession]),
  );
  const claim = useEffectEvent((id: string) => onSessionClaim?.(id));
  // The release function returned by the claim serves as the cleanup. When the session changes,
  // the old claim is given up before the new one is made.
  useEffect(() => (sessionId === null ? undefined : claim(sessionId)), [sessionId]);

  const { askQuestions } = events;
  const tellState = useEffectEvent((state: SideChatOfPane | null) => onStateChange?.(state));
  // The cleanup runs before each new report as well as at the end. When a first question arrives,
  // the pane hears null and then the state with one question, so null alone doesn't mean that the
  // view is gone.
  useEffect(() => {
    tellState(sessionId === null ? null : { sessionId, shown, askQuestions });
    return () => tellState(null);
  }, [sessionId, shown, askQuestions]);
  return events;
}
