/*
 * Connects the card region of a pane to the window's services. It decides for each card which pane
 * shows it, and builds the answers: alerts are closed through the api, agreed prompts go to a
 * pane's chat, and proposals are answered and may fill the composer. The reports to the api are
 * not awaited; when one fails, the console gets a warning and the rest of the answer goes on.
 */
import { isRecord } from '../../../../shared/is-record.ts';
import type { OverlayItem } from '../../../../shared/overlay-item.ts';
import { parseStagedEnvelope } from '../../../../shared/staged-origins.ts';
import type { ChatSlotProps } from '../../chat/slots.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { usePaneLayout } from '../panes/pane-layout.ts';
import { useWindowService } from '../window-services.ts';
import { type OverlayAnswers, OverlayCardRegion } from './overlay-card-region.tsx';

/**
 * Describes just the calls used here; because of the cast in `useAnswers`, the compiler does not
 * check it against the type of the `api` service.
 */
interface AnswerApi {
  onboarding: { answer: (key: string, disposition: string, locale: string) => Promise<unknown> };
  alerts: { cardClosed: (alertId: string, reason: 'accepted' | 'dismissed') => Promise<unknown> };
}

/** A card stands with its conversation, else in the first pane that is on screen. */
function paneOfCard(
  { originSessionId }: OverlayItem,
  tiles: readonly { chatGroupId: string; sessionId: string }[],
  panes: readonly { id: string; hidden: boolean }[],
): string {
  // The holder wins even when its pane is hidden.
  const holder = tiles.find(({ sessionId }) => sessionId === originSessionId)?.chatGroupId;
  const shown = panes.filter(({ hidden }) => !hidden).map(({ id }) => id);
  // With 'main' hidden and 'group-2' on screen, a card without a holder goes to 'group-2'; with no
  // pane on screen it falls back to 'main'.
  return holder ?? (shown.includes('main') ? 'main' : (shown[0] ?? 'main'));
}

// The overlay cards of a pane, with what their answers do.
export function PaneOverlayCards({ chatGroupId }: ChatSlotProps) {
  const { panes } = usePaneLayout();
  const chats = useWindowService('chatGroups');
  const answers = useAnswers();
  return (
    <OverlayCardRegion
      chatGroupId={chatGroupId}
      actionChatGroupId={chatGroupId}
      overlayCardTile={(item) => ({ chatGroupId: paneOfCard(item, chats.readTiles(), panes) })}
      {...answers}
    />
  );
}

function useAnswers(): OverlayAnswers {
  const { locale } = useI18n();
  const api = useWindowService('api');
  const { onboarding, alerts } = api as unknown as AnswerApi;
  const chats = useWindowService('chatGroups');
  const conversations = useWindowService('conversationActions');
  // Catches the rejection, so callers can drop the promise with `void`.
  const report = (promise: Promise<unknown>, what: string) =>
    promise.catch((error: unknown) => console.warn(`[qor] ${what} failed`, error));
  const closeAlert = ({ source }: OverlayItem, reason: 'accepted' | 'dismissed') => {
    if (source.kind === 'alert') void report(alerts.cardClosed(source.alertId, reason), 'Closing an alert');
  };

  /** The user agreed: what the card proposes goes to the agent, marked as what it is. */
  const send = ({ pendingPrompt, composerDraft }: OverlayItem, chatGroupId: string) => {
    const chat = chats.read(chatGroupId);
    const staged = pendingPrompt && parseStagedEnvelope(pendingPrompt);
    // Nothing is sent unless there is a chat, a prompt and an envelope that parses.
    if (!chat || !pendingPrompt || !staged) return;
    // A draft is staged in the chat under its source; any other prompt is asked right away.
    if (composerDraft) chat.stageAppMessage(pendingPrompt, staged.source);
    else void chat.ask(pendingPrompt, undefined, { inputOrigin: staged.kind.inputOrigin });
  };

  return {
    openSession: conversations.open,
    onRoutineAcknowledge: (routineId, firedAt) =>
      void report(api.acknowledgeRoutineResult(routineId, firedAt), 'Routine result acknowledgement'),
    onAlertDismiss: (item) => closeAlert(item, 'dismissed'),
    onPluginPrimaryAction: (item, chatGroupId) => {
      closeAlert(item, 'accepted');
      send(item, chatGroupId);
    },
    onContinueInNewConversation: async (item, chatGroupId) => {
      closeAlert(item, 'accepted');
      // The project is read from the pane before the new chat is opened for it. The prompt follows
      // only if `newChat` succeeds.
      const { currentSessionProject: project } = chats.read(chatGroupId) ?? {};
      if (await conversations.newChat(project, chatGroupId)) send(item, chatGroupId);
    },
    onProposalAnswer: ({ id, source }, disposition, chatGroupId) => {
      // The id without its prefix is the key: 'proposal:p1' is answered as 'p1'. Each disposition
      // is reported, but only an accepted one goes on to the action.
      void report(onboarding.answer(id.slice('proposal:'.length), disposition, locale), 'Answering a proposal');
      const action = source.kind === 'proposal' ? source.action : undefined;
      if (disposition !== 'accepted' || !isRecord(action) || action.kind !== 'composer') return;
      if (typeof action.prompt === 'string') chats.read(chatGroupId)?.prefillComposer(action.prompt);
    },
  };
}
