/*
 * Connects the side-chat requests of windows to two kinds of conversation: the one rail, and pane
 * chats addressed by window and tab. The handlers share one SideChats, which finds chats by target
 * or session, and SideChatSends runs the sends on it. A request is first matched to a chat or
 * target; what does not fit is mostly answered with a refusal, not an exception. Work that would
 * switch the rail's session is turned away while the rail is busy.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import {
  loadLiveSessionForDisplay,
  loadSessionMessagesForDisplay,
} from '../../conversation/chat-service/session-display.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { appWindowOf, type WindowContents } from '../chat/chat-context.ts';
import { offerOpenConversations } from '../chat/open-conversations.ts';
import { controlShellTask } from '../chat/read-handlers.ts';
import { BUSY } from '../chat/stream-turns.ts';
import { readSubAgentTranscript } from '../chat/sub-agent-transcript.ts';
import { claimedByPane, parseTabId, SideChatSends } from './send-side-chat.ts';
import { isBusy, type PaneTarget, type SideChatContext, SideChats } from './side-chats.ts';

const { sidechat } = CHANNELS;

const log = createLogger('side-chat');

/** Answers what windows ask about the conversations beside their chats. */
export function registerSideChatIpc(context: SideChatContext): void {
  const { handle, sideChatMemoryManager: memoryManager, shellTasks } = context;
  const chats = new SideChats(context);
  const sends = new SideChatSends(context, chats);
  offerOpenConversations(chats.open);
  const { rail } = chats;
  const historyOf = (sessionId: string) => loadSessionMessagesForDisplay({ ...context, memoryManager }, sessionId);
  /** The side chat with this session, if it is that of the window which asks. */
  const shownIn = ({ id }: WindowContents, sessionId: unknown) =>
    chats.all().find(({ loop, host }) => loop.getSessionId() === sessionId && (!host || host.id === id));
  // The window comes from the sender and not from the request, so a request can name only a tab.
  // Gives undefined if the request is no record, its tab id does not parse or the sender has no
  // window.
  const targetOf = (contents: WindowContents, request: unknown): PaneTarget | undefined => {
    const tabId = isRecord(request) ? parseTabId(request['tabId']) : undefined;
    const window = appWindowOf(context, contents);
    return tabId === undefined || !window ? undefined : { windowId: window.id, tabId };
  };

  handle(sidechat.send, {}, (sender, request) => sends.send(sender, request));

  handle(sidechat.abort, {}, ({ contents }, request) => {
    const sendRequestId = isRecord(request) ? request.sendRequestId : undefined;
    const turn = chats.all().find((chat) => chat.turn?.sendRequestId === sendRequestId)?.turn;
    // The check for undefined is needed: an absent id would equal that of a chat without a turn. A
    // turn started by another sender is answered as if it did not exist.
    if (sendRequestId === undefined || turn?.sender.id !== contents.id) return refusal('turn-not-found');
    turn.abort.abort(new Error('the user stopped the side chat'));
    return { ok: true };
  });

  handle(sidechat.new, {}, async () => {
    if (isBusy(rail)) return BUSY;
    await rail.loop.newConversation('main');
    return { ok: true, sessionId: rail.loop.getSessionId() };
  });

  handle(sidechat.load, {}, async (_sender, sessionId) => {
    if (!isSafeSessionId(sessionId)) return refusal('invalid-session-id');
    // A session that belongs to a pane is not loaded into the rail as well; the answer names the
    // tab that has it.
    const tabId = chats.tabOfSession(sessionId);
    if (tabId !== undefined) return claimedByPane(tabId);
    // Asking for the session the rail already shows loads nothing, so it is answered even while a
    // turn runs.
    if (sessionId !== rail.loop.getSessionId()) {
      if (isBusy(rail)) return BUSY;
      if (!(await rail.loop.loadSession(sessionId))) return refusal('session-not-found');
    }
    return { ok: true, messages: loadLiveSessionForDisplay({ ...context, conversationLoop: rail.loop }).messages };
  });

  handle(sidechat.paneHistory, {}, ({ contents }, request) => {
    const target = targetOf(contents, request);
    if (!target) return refusal('invalid-surface');
    const sessionId = chats.sessionOf(target);
    // A pane that has no conversation yet is a success with a null session, not an error.
    if (sessionId === undefined) return { ok: true, sessionId: null, messages: [] };
    const chat = chats.get(target);
    // Once a chat is restored, its loop supplies the messages; before that, or without a chat,
    // they are read by session id.
    const { messages } = chat?.restored
      ? loadLiveSessionForDisplay({ ...context, conversationLoop: chat.loop })
      : historyOf(sessionId);
    return { ok: true, sessionId, messages };
  });

  handle(sidechat.endPaneChat, {}, async ({ contents }, request) => {
    const target = targetOf(contents, request);
    if (!target) return refusal('invalid-surface');
    // Read before the chat is ended, so that the answer names the session the pane had.
    const sessionId = chats.sessionOf(target) ?? null;
    const chat = chats.get(target);
    log.info({ reason: String(request.reason).slice(0, 64) }, 'a pane chat ends');
    // A running turn is not cut off: the chat is only marked to end after it. Otherwise it ends
    // here, before the answer.
    if (chat?.turn) chat.endAfterTurn = true;
    else await chats.end(target);
    return { ok: true, sessionId };
  });

  // A session that is not shown in the asking window gives an empty list, while controlling its
  // tasks below is refused.
  handle(sidechat.listShellTasks, {}, async ({ contents }, sessionId) =>
    shownIn(contents, sessionId) ? ((await shellTasks?.listShellTasks(sessionId)) ?? []) : [],
  );
  handle(sidechat.controlShellTask, {}, async ({ contents }, sessionId, action, shellId) =>
    shownIn(contents, sessionId)
      ? controlShellTask(shellTasks, sessionId, action, shellId)
      : refusal('session-mismatch'),
  );
  handle(sidechat.getSubAgentTranscript, {}, ({ contents }, request) => {
    const { originSessionId, childSessionId }: Record<string, unknown> = isRecord(request) ? request : {};
    // Falls back to the loop of the rail if no chat shown in this window has the origin session. A
    // request that is no record leaves both ids undefined.
    const { loop } = shownIn(contents, originSessionId) ?? rail;
    return readSubAgentTranscript(context.getSubAgentRunner, loop, { originSessionId, childSessionId });
  });
}
