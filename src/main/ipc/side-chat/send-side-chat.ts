/*
 * Takes a message for a side chat from a window, checks it, picks the chat it belongs to and
 * streams the turn back to the sender. `send` refuses or admits without awaiting anything, then
 * `#run` moves the chat to its session, binds a pane to it, runs the turn and has `#settle` write
 * the row. The shared state is `chat.turn`: it is set at admission, makes later messages bounce as
 * busy, and is cleared before the held-back completion is published. Whoever must wait for a turn
 * to be over awaits its `settled` promise.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { UNAUTHORIZED_FRAME_RESULT } from '../../../contract/ipc-result.ts';
import type { PaneSurface } from '../../../contract/types/side-chat.ts';
import type { AppWindow } from '../../../desktop/types.ts';
import type { ChatStreamFrame } from '../../../shared/chat-stream-frame.ts';
import { isChatSendRequestId, mintUserKeyboardIntent, USER_KEYBOARD_REQUIRED } from '../../../shared/chat-origin.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import { normalizeAttachments } from '../../conversation/chat-service/attachments.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import { redactOutgoingTurnContent } from '../../conversation/chat-service/outgoing-redaction.ts';
import type { ChatAttachment, TurnResult } from '../../conversation/contracts.ts';
import { deferTurnCompletion } from '../../conversation/turn/deferred-completion.ts';
import { runStreamedTurn, type StreamedTurnOptions } from '../../conversation/turn/streamed-turn.ts';
import { projectTurnEventFrame } from '../../conversation/turn/turn-frames.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { appWindowOf, type WindowContents } from '../chat/chat-context.ts';
import { BUSY } from '../chat/stream-turns.ts';
import { auditRefusedChannel } from '../guards.ts';
import { emit } from '../handle.ts';
import type { MessageSender } from '../messages.ts';
import { recordSideChatSessionRow } from './side-chat-session-row.ts';
import { isBusy, type SideChat, type SideChatContext, type SideChats, type SideChatTurn } from './side-chats.ts';

const { sidechat } = CHANNELS;

interface Message {
  input: string;
  attachments: ChatAttachment[];
  isTyped: boolean;
  /**
   * Kept unchecked, for a bad value does not refuse the message: recordSideChatSessionRow treats
   * an id that is not well formed as no origin.
   */
  originSessionId: unknown;
  sendRequestId: string | undefined;
  surface: PaneSurface | undefined;
  sessionId: string | undefined;
}

/** Which pages and terminals there are is known to whoever draws them; here a name is all that is needed. */
export const parseTabId = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 256 ? value : undefined;

/**
 * Gives undefined for a malformed surface as well as for a missing one, so parseMessage looks at
 * the raw field again to tell the two apart.
 */
function parseSurface(value: unknown): PaneSurface | undefined {
  if (!isRecord(value)) return undefined;
  const { kind } = value;
  const tabId = parseTabId(value['tabId']);
  return tabId !== undefined && (kind === 'browser' || kind === 'terminal') ? { kind, tabId } : undefined;
}

/**
 * The first check that fails decides the error. A value that is no object becomes an empty record,
 * so it ends as 'invalid-input' for want of a text.
 */
function parseMessage(value: unknown): Message | Refusal {
  const request: Record<string, unknown> = isRecord(value) ? value : {};
  const { input, inputOrigin = 'queue-auto', originSessionId, sendRequestId, sessionId } = request;
  if (typeof input !== 'string') return refusal('invalid-input');
  if (inputOrigin !== 'queue-auto' && inputOrigin !== 'user-keyboard') return refusal('invalid-input');
  const isTyped = inputOrigin === 'user-keyboard';
  // A message that claims to be typed needs an activation flag of exactly true. One without an
  // origin counts as 'queue-auto' and needs none.
  if (isTyped && request['userActivation'] !== true) return USER_KEYBOARD_REQUIRED;
  if (sessionId !== undefined && !isSafeSessionId(sessionId)) return refusal('invalid-session-id');
  const surface = parseSurface(request['surface']);
  // Without this a malformed surface would pass for none, and the message would land in the chat
  // of the workspace.
  if (request['surface'] !== undefined && !surface) return refusal('invalid-surface');
  if (sendRequestId !== undefined && !isChatSendRequestId(sendRequestId)) return refusal('invalid-input');
  const attachments = normalizeAttachments(request['attachments']);
  // Blank text is fine beside an attachment. The text is trimmed for this test only and goes on as
  // it was written.
  if (input.trim() === '' && attachments.length === 0) return refusal('empty-text');
  return { input, attachments, isTyped, originSessionId, sendRequestId, surface, sessionId };
}

export type SideChatAnswer =
  | { ok: true; result: TurnResult }
  | (Refusal & { systemNotice?: string; paneTabId?: string });

// Carries a message into its side chat. From the admission on the chat is taken, also while it still moves to the session
// that the message is meant for; and the page that sent it is watched, for nobody else could stop the turn.
export class SideChatSends {
  readonly #context: SideChatContext;
  readonly #chats: SideChats;
  readonly #rows = new KeyedQueue();
  /**
   * Counted up before use, so the first stream is 1. All chats share the counter, which keeps the
   * frames of turns that run side by side apart.
   */
  #lastStreamId = 0;

  constructor(context: SideChatContext, chats: SideChats) {
    this.#context = context;
    this.#chats = chats;
  }

  /**
   * Nothing is awaited between the busy check and the setting of `chat.turn`, so two messages
   * cannot both be admitted. An await put in between would break that. Whatever #run throws comes
   * back as a refusal with the error's message.
   */
  async send(sender: MessageSender, value: unknown): Promise<SideChatAnswer> {
    const { contents } = sender;
    const window = appWindowOf(this.#context, contents);
    if (!window) {
      auditRefusedChannel(this.#context.auditLogger, sidechat.send, sender);
      return UNAUTHORIZED_FRAME_RESULT;
    }
    const message = parseMessage(value);
    if ('error' in message) return message;
    const { surface, sessionId, sendRequestId } = message;
    const pane = surface && { windowId: window.id, tabId: surface.tabId };
    // Must come before `resolve`, which would open a new chat for a tab whose chat has ended.
    if (pane && this.#chats.hasEnded(pane)) return refusal('pane-chat-ended');
    // Only the workspace chat goes by the session id in the message. For a pane it is ignored,
    // since the tab itself decides the conversation.
    const tabId = pane || sessionId === undefined ? undefined : this.#chats.tabOfSession(sessionId);
    if (tabId !== undefined) return claimedByPane(tabId);
    const chat = pane ? this.#chats.resolve(pane, contents) : this.#chats.rail;
    if (isBusy(chat)) return BUSY;

    const abort = new AbortController();
    // Resolved in the finally block whatever happens and never rejected, so those who wait for the
    // turn, such as `release`, cannot be left hanging by an error.
    const settled = Promise.withResolvers<void>();
    const turn: SideChatTurn = { sendRequestId, sender: contents, abort, settled: settled.promise };
    chat.turn = turn;
    const stopWatching = watchPage(window, () => abort.abort(new Error('the page of the side chat has gone')));
    try {
      // The await matters: without it the finally block would free the chat while the turn still
      // runs, and the catch would miss its errors.
      return await this.#run(chat, message, contents, abort.signal);
    } catch (error) {
      return refusal(errorMessageOf(error));
    } finally {
      stopWatching();
      if (chat.turn === turn) chat.turn = undefined; // the next message may be there already
      settled.resolve();
    }
  }

  async #run(
    chat: SideChat,
    message: Message,
    contents: WindowContents,
    abortSignal: AbortSignal,
  ): Promise<SideChatAnswer> {
    const { updateApprovalSurface, browserTabAuthority, settingsService } = this.#context;
    const { loop, pane } = chat;
    await this.#turnToSession(chat, message.sessionId);
    // The pane may have been released or ended while its session was loading. The map then holds
    // no chat for it, or a newer one, and this loop must not start a turn.
    if (pane && this.#chats.get(pane) !== chat) return refusal('pane-chat-ended');
    // From here on `sessionOf` believes the loop instead of the stored binding, so this may only
    // be set once the transition is through.
    chat.restored = true;

    // Read after the transition, which can end in another session than the one wanted.
    const sessionId = loop.getSessionId();
    if (pane && message.surface) {
      const { windowId } = pane;
      const bound = browserTabAuthority?.bindConversationSurface(sessionId, { windowId, surface: message.surface });
      if (bound && !bound.ok) {
        // Not awaited, because `release` waits for this turn to settle, and that happens only
        // after this method has returned.
        void this.#chats.release(pane);
        return bound;
      }
    }
    chat.host = contents;
    updateApprovalSurface?.({ kind: 'attach', sessionId, surface: contents });

    const completion = deferTurnCompletion(this.#sinkFor(contents, sessionId, message.sendRequestId));
    const sink: TurnEventSink = (event) => completion.sink(event);
    const { input, attachments } = redactOutgoingTurnContent(settingsService, sink, message.input, message.attachments);
    const { isTyped } = message;
    // `input` and `attachments` are what the redaction gave back, not the fields of `message`; the
    // anchor text of a typed message is therefore the redacted one too.
    const options: StreamedTurnOptions = {
      abortSignal,
      inputOrigin: isTyped ? 'user-keyboard' : 'queue-auto',
      userKeyboardIntent: mintUserKeyboardIntent({ inputOrigin: 'user-keyboard', userActivation: isTyped }),
      attachments: attachments.length > 0 ? attachments : undefined,
      requestAnchorRawIntent: isTyped ? input : undefined,
    };
    try {
      return { ok: true, result: await runStreamedTurn(loop, input, sink, definedFields(options)) };
    } finally {
      await this.#settle(chat, sessionId, message);
      completion.publish();
    }
  }

  /** A pane goes on with what was last said in it; the side chat of the workspace with what its window shows. */
  async #turnToSession(chat: SideChat, wanted: string | undefined): Promise<void> {
    const { loop, pane, restored } = chat;
    // An undefined id means stay: a restored pane keeps its loop's session, and a workspace
    // message without an id goes on where the chat is.
    const sessionId = pane ? (restored ? undefined : this.#chats.sessionOf(pane)) : wanted;
    if (sessionId === undefined || sessionId === loop.getSessionId()) return;
    await loop.runSessionTransition('sidechat-turn-session', async (lease) => {
      // A session that cannot be loaded gives way to a new conversation under the same lease, so
      // the message is still answered.
      if (!(await loop.loadSession(sessionId, lease))) await loop.newConversation('main', {}, lease);
    });
  }

  /** The window may send again at once when it hears "done": by then the chat is free and its row written. */
  async #settle(chat: SideChat, sessionId: string, { originSessionId }: Message): Promise<void> {
    const { pane, loop } = chat;
    // Cleared before `end` below, whose `release` would otherwise wait for a promise that resolves
    // only after this method is done.
    chat.turn = undefined;
    const { sessions } = this.#context.sideChatMemoryManager;
    // A turn that left nothing in the history gets no row.
    if (loop.getHistory().length > 0) {
      await this.#rows.run(sessionId, () =>
        recordSideChatSessionRow(sessions, sessionId, originSessionId, pane?.tabId),
      );
    }
    if (!pane || !chat.endAfterTurn) return;
    // Reset first, so that the wish to end the pane is carried out once.
    chat.endAfterTurn = false;
    await this.#chats.end(pane);
  }

  #sinkFor(contents: WindowContents, sessionId: string, sendRequestId: string | undefined): TurnEventSink {
    const streamId = (this.#lastStreamId += 1);
    const { stream: streamChannel, fallback: fallbackChannel } = sidechat;
    const options = definedFields({ streamId, sessionId, sendRequestId, streamChannel, fallbackChannel });
    return (event) => {
      // Events that project to no frame are dropped.
      const frame = projectTurnEventFrame(event, options);
      if (frame) emit({ contents }, frame.channel as typeof streamChannel, frame.payload as ChatStreamFrame);
    };
  }
}

/** The window leads the user to the tab. */
export const claimedByPane = (paneTabId: string) => ({
  ...refusal('session-open-elsewhere'),
  systemNotice: 'pane-chat',
  paneTabId,
});

/**
 * Calls `onGone` when the page is replaced, crashes, is destroyed or fails to load in its main
 * frame; a failing subframe does not count. It may be called more than once, which does no harm,
 * as a second abort changes nothing. The caller must run the returned function, or each message
 * would leave four listeners on the window.
 */
function watchPage({ contents }: AppWindow, onGone: () => void): () => void {
  const stops = [
    contents.on('did-navigate', onGone),
    contents.on('render-process-gone', onGone),
    contents.on('destroyed', onGone),
    contents.on('did-fail-load', ({ isMainFrame, errorDescription }) => {
      if (isMainFrame && !errorDescription.includes('ERR_ABORTED')) onGone(); // an aborted load leaves the page as it was
    }),
  ];
  return () => stops.forEach((stop) => stop());
}
