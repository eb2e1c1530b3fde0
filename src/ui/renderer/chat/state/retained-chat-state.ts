/*
 * Keeps the transcript of one side chat and runs its turns. send() waits for conversation changes
 * and for the running turn, then calls the api and opens a turn. Frames from the shared stream
 * pass through a queue into #applyFrames, which folds those of the current turn into the entries,
 * and the answer closes the turn in #settle. changeSession() loads other conversations and raises
 * a generation number, by which a waiting send notices that its conversation is no longer the one
 * meant. State reaches listeners through #show, which replaces the snapshot.
 */
import type { QorNamespace, UserIntentToken } from '../../../../bridge/globals.ts';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import type { PaneSurface } from '../../../../contract/types/side-chat.ts';
import { t } from '../../../../i18n/runtime.ts';
import type { ChatStreamFrame } from '../../../../shared/chat-stream-frame.ts';
import {
  appendPendingUserEntry,
  applyTerminalError,
  clearTurnInterrupted,
  confirmUserEntry,
  historyToEntries,
  markTurnInterrupted,
} from '../../../../shared/chat-stream-state.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { TranscriptDisplayMessage } from '../../../../shared/transcript-display-message.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import type { QorApi } from '../../qor-api.ts';
import { ChatSend, refusalOf, type SendOptions, type SendRefusal, stoppedBeforeStart } from './chat-sends.ts';
import { FrameQueue } from './frame-queue.ts';
import { applyTurnFrame, NEW_TURN, type TurnView } from './turn-reducer.ts';

export type SideChatApi = Pick<QorApi['sideChat'], 'send' | 'abort' | 'onStream'>;
type SendAnswer = Awaited<ReturnType<SideChatApi['send']>>;

/**
 * Without inputOrigin a message counts as typed by the user, which decides both the origin sent
 * along and whether it stops a running turn or waits for it.
 */
export interface SideChatSendOptions extends Omit<SendOptions, 'inputOrigin' | 'appSource' | 'queueDelivery'> {
  inputOrigin?: 'queue-auto';
  userIntent?: UserIntentToken;
  originSessionId?: string;
  sendRequestId?: string;
  surface?: PaneSurface;
}

export type LoadedConversation = IpcResult<{
  sessionId: string | null;
  messages?: readonly TranscriptDisplayMessage[];
}>;

export interface SideChatSnapshot {
  readonly entries: TranscriptEntries;
  readonly isStreaming: boolean;
  readonly sessionId: string | null;
}

export interface SideChatHost {
  onSessionIdChange?: (sessionId: string | null) => void;
  /** A conversation began or went on: lists of conversations are out of date. */
  onSessionsChanged?: () => void;
}

const page = globalThis as {
  qor?: Pick<QorNamespace, 'env'>;
  __qorSideChatStream?: { _emit: (frame: ChatStreamFrame) => void };
};

/** One message and the turn that answers it. */
interface Turn {
  readonly sendRequestId: string;
  /** Settles with the answer, which comes when the turn is over. */
  readonly answered: Promise<unknown>;
  /**
   * Known once the message's own user_message frame has come with an id. Until then frames that
   * carry a stream id do not match this turn.
   */
  streamId?: number;
  /**
   * Set by a done or error frame, which may come before the answer. Streaming is over then, but
   * the turn keeps later sends waiting until it is settled.
   */
  hasEnded: boolean;
}

/**
 * show is set when a load succeeds but is not run at once, because a later change in the row may
 * still take its place.
 */
interface SessionChange {
  state: 'pending' | 'accepted' | 'refused';
  show?: () => void;
}

/**
 * A conversation beside another view. A retained one follows its stream and finishes its loads also while nothing shows
 * it, so that it comes back as it went on.
 */
export class RetainedChatState {
  readonly retained: boolean;
  /** It has a conversation: there is no stored history to fetch first. */
  hydrated = false;

  readonly #listeners = new Set<() => void>();
  readonly #frames = new FrameQueue<ChatStreamFrame>((frames) => this.#applyFrames(frames));
  /**
   * Sends by request id, kept until they are settled, so that a message can be accepted even when
   * its turn has left the screen.
   */
  readonly #sends = new Map<string, ChatSend>();
  #snapshot: SideChatSnapshot = { entries: [], isStreaming: false, sessionId: null };
  #api: SideChatApi | undefined;
  #host: SideChatHost | undefined;
  #unsubscribe: (() => void) | undefined;
  #round = NEW_TURN;
  #turn: Turn | undefined;
  /** Moves on whenever another conversation is about to be shown. What was begun before then no longer applies. */
  #generation = 0;
  /**
   * The row of changes not yet decided, in the order they were asked for. While it has entries,
   * new sends wait on #changed.
   */
  #changes: SessionChange[] = [];
  #refusals: string[] = [];
  #changed = Promise.withResolvers<void>();
  /**
   * The entries from before the first change in a row, to be put back when none of them can be
   * loaded.
   */
  #shownBefore: TranscriptEntries = [];

  constructor(retained: boolean) {
    this.retained = retained;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly read = (): SideChatSnapshot => this.#snapshot;

  /** Called by the view that shows it; the answer is called when the view goes. */
  mount(api: SideChatApi, host: SideChatHost): () => void {
    this.#api = api;
    this.#host = host;
    // A second view takes over as host but shares the one subscription; following the stream twice
    // would apply each frame twice.
    this.#unsubscribe ??= this.#follow(api);
    return () => {
      // A view that goes after another has been mounted must not take the newer host with it.
      if (this.#host === host) this.#host = undefined;
      if (this.retained || this.#host) return;
      this.#unsubscribe?.();
      this.#unsubscribe = undefined;
      this.#frames.flush();
    };
  }

  #follow(api: SideChatApi): () => void {
    const stop = api.onStream(this.#frames.push);
    if (!page.qor?.env.isDev) return stop;
    const tool = { _emit: this.#frames.push }; // lets test tools play a stream
    page.__qorSideChatStream = tool;
    return () => {
      stop();
      if (page.__qorSideChatStream === tool) delete page.__qorSideChatStream;
    };
  }

  async send(text: string, options: SideChatSendOptions = {}): Promise<void> {
    const { attachments = [], inputOrigin, userIntent, originSessionId, surface, injectHint } = options;
    const api = this.#api;
    const input = text.trim();
    // Takes the generation before any wait, so that the check below compares the conversation of
    // the moment of writing with the one shown when the message can go.
    const send = new ChatSend(options.shownText ?? input, options, this.#generation, 'side-chat-send');
    if (!api || !this.#host) return send.refuse({ text: t('chatPreviewRail.sideChat.unavailable') });
    if (input === '' && attachments.length === 0) return send.refuse(refusalOf('empty-text'));

    if (this.#changes.length > 0) await this.#changed.promise;
    // Looks again after each wait, since several sends can wake from the same turn and the first
    // one opens a new one. #settle is queued on the same answer before these waiters, so the old
    // turn is cleared when they go on.
    while (this.#turn) await (inputOrigin === 'queue-auto' ? this.#turn.answered : this.stop());
    if (send.generation !== this.#generation)
      return send.refuse({ text: t('chatPreviewRail.sideChat.changedMeanwhile') });

    // From here until #turn is set there must be no await, or two woken sends could both find the
    // place free and start.
    this.hydrated = true;
    const sendRequestId = options.sendRequestId ?? crypto.randomUUID();
    const sessionId = this.#snapshot.sessionId ?? undefined;
    const origin = inputOrigin
      ? { inputOrigin }
      : { inputOrigin: 'user-keyboard' as const, ...(userIntent && { userIntent }) };
    // A rejection becomes an ordinary failed answer. stop() and waiting sends await this promise
    // without a catch of their own.
    const answer = api
      .send(input, attachments, originSessionId, sendRequestId, surface, sessionId, origin)
      .catch((error: unknown): SendAnswer => {
        return { ok: false, error: '', message: errorMessageOf(error), systemNotice: 'stream-error' };
      });
    const turn: Turn = { sendRequestId, answered: answer, hasEnded: false };
    this.#turn = turn;
    this.#round = NEW_TURN;
    this.#sends.set(sendRequestId, send);
    this.#show({
      entries: appendPendingUserEntry(this.#snapshot.entries, send.shownText, injectHint, undefined, sendRequestId),
    });
    this.#settle(turn, send, await answer);
  }

  /** Stops the running turn and waits for its end. */
  async stop(): Promise<void> {
    const turn = this.#turn;
    if (!turn || !this.#api) return;
    // Marks the interruption at once; the mark is taken back if abort throws. The wait for the
    // answer follows in either case, so a failed abort means waiting for the turn's own end.
    this.#show({ entries: markTurnInterrupted(this.#snapshot.entries) });
    try {
      await this.#api.abort(turn.sendRequestId);
    } catch (error) {
      console.warn('[qor] the side chat could not be stopped:', errorMessageOf(error));
      this.#show({ entries: clearTurnInterrupted(this.#snapshot.entries) });
    }
    await turn.answered;
  }

  /**
   * Shows another conversation. Of several in a row the last one that can be loaded is shown; when none can, the old one
   * stays. What is written meanwhile waits, so that it never lands in a conversation that is not on screen.
   */
  async changeSession(load: () => Promise<LoadedConversation>, { clear = false } = {}): Promise<void> {
    // Brings the entries up to date before they are kept as the ones to return to.
    this.#frames.flush();
    if (this.#changes.length === 0) this.#shownBefore = this.#snapshot.entries;
    const change: SessionChange = { state: 'pending' };
    this.#changes.push(change);
    // Raised before the load starts: messages written earlier and still waiting become stale,
    // while those written from now on belong to the new conversation.
    this.#generation += 1;
    // A running turn still adds to these entries, so they are not cleared under it.
    if (clear && !this.#turn) this.#show({ entries: [] });

    let answer: LoadedConversation;
    try {
      answer = await load();
    } catch (error) {
      answer = { ok: false, error: '', message: errorMessageOf(error) };
    }
    if (answer.ok) {
      const { sessionId, messages = [] } = answer;
      change.state = 'accepted';
      change.show = () => this.#showConversation(sessionId, historyToEntries(messages));
    } else {
      change.state = 'refused';
      this.#refusals.push(refusalOf(answer.error, answer.message).text);
    }
    this.#settleChanges();
  }

  #settleChanges(): void {
    // Refused changes do not count. With one accepted and a later one pending this waits; with one
    // accepted and a later one refused the accepted one is shown.
    const standing = this.#changes.findLast(({ state }) => state !== 'refused');
    if (standing?.state === 'pending') return;
    const isGone = !this.#host && !this.retained;
    if (standing && !isGone) standing.show?.();
    else if (!isGone && !this.#turn) this.#show({ entries: this.#shownBefore });
    if (!isGone && this.#refusals.length > 0) {
      const notes = this.#refusals.map((text) => ({ kind: 'system', text }) as const);
      this.#show({ entries: [...this.#snapshot.entries, ...notes] });
    }
    // For example, s2 loads and the later s3 fails: a message written after s3 was asked for
    // carries the current generation, so without this step it would go to s2.
    if (this.#changes.at(-1) !== standing) this.#generation += 1; // what was written was meant for the refused one
    this.#changes = [];
    this.#refusals = [];
    // Wakes the waiting sends, which go on after this method has ended; the fresh promise is for
    // the next row of changes.
    this.#changed.resolve();
    this.#changed = Promise.withResolvers();
  }

  #showConversation(sessionId: string | null, entries: TranscriptEntries): void {
    // Frames still queued belong to the old conversation and have to be applied before its turn
    // and entries are replaced.
    this.#frames.flush();
    // Lets go of the turn without stopping it. Its answer still reaches #settle, which then tells
    // the send but leaves the new transcript alone.
    this.#turn = undefined;
    this.hydrated = true;
    this.#show({ entries });
    this.#bind(sessionId);
  }

  #bind(sessionId: string | null): void {
    if (sessionId === this.#snapshot.sessionId) return;
    this.#show({ sessionId });
    this.#host?.onSessionIdChange?.(sessionId);
  }

  #settle(turn: Turn, send: ChatSend, answer: SendAnswer): void {
    // Frames that came before the answer may hold the turn's end, which the lines below depend on.
    this.#frames.flush();
    this.#sends.delete(turn.sendRequestId);
    const isShown = this.#turn === turn;
    // When the stream has already ended the turn, a failed answer is not shown a second time and
    // the send counts as accepted.
    const failure = turn.hasEnded ? undefined : failureOf(answer, turn); // the stream has told of it
    if (failure) {
      if (isShown) {
        const { text, systemNotice, paneTabId } = failure;
        const { entries } = this.#snapshot;
        this.#show({ entries: applyTerminalError(entries, text, this.#round.thought, systemNotice, paneTabId) });
      }
      send.refuse({ ...failure, isShown });
    } else send.accept();
    if (!isShown) return;
    // The answer says the turn is over but no end has come by stream, so one is made up with the
    // turn's own stream id and takes the usual path.
    if (!failure && !turn.hasEnded) this.#applyFrames([{ type: 'done', ...streamOf(turn) }]);
    this.#turn = undefined;
    // Nothing is passed, but #show works out isStreaming anew, and with #turn gone it becomes
    // false.
    this.#show({});
    this.#host?.onSessionsChanged?.();
  }

  #applyFrames(frames: readonly ChatStreamFrame[]): void {
    let view: TurnView = { entries: this.#snapshot.entries, round: this.#round };
    // Callbacks are collected and run after the new entries are shown, so a host or sender that
    // reads the snapshot finds the whole batch in it.
    const afterwards: (() => void)[] = [];
    for (const frame of frames) view = this.#applyFrame(view, frame, afterwards);
    this.#round = view.round;
    this.#show({ entries: view.entries });
    for (const tell of afterwards) tell();
  }

  /** The stream is that of every side chat: a message tells by its request whose turn it opens. */
  #applyFrame(view: TurnView, frame: ChatStreamFrame, afterwards: (() => void)[]): TurnView {
    const turn = this.#turn;
    if (frame.type === 'user_message') {
      const { sendRequestId = '', sessionId = '', messageId, text, streamId } = frame;
      if (sessionId.trim() === '') return view;
      const send = this.#sends.get(sendRequestId);
      // Done before the turn is checked, so a message whose turn is no longer shown is accepted
      // too.
      if (send) afterwards.push(() => send.accept());
      if (!turn || turn.hasEnded || turn.sendRequestId !== sendRequestId) return view;
      if (streamId !== undefined) turn.streamId = streamId;
      const known = this.#snapshot.sessionId;
      // The message has landed in another session than the one shown: with s1 known and s2 in the
      // frame, just this message's own entry is kept. A null id means no session was bound yet,
      // and everything stays.
      const isElsewhere = known !== null && known !== sessionId;
      const kept = isElsewhere
        ? view.entries.filter((entry) => entry.kind === 'user' && entry.sendRequestId === sendRequestId)
        : view.entries;
      afterwards.push(() => this.#bind(sessionId));
      return { round: NEW_TURN, entries: confirmUserEntry(kept, { text, messageId, sendRequestId }) };
    }
    // If neither side has an id they match too, which lets the done frame made up in #settle
    // through for a turn that never got one.
    if (!turn || turn.hasEnded || frame.streamId !== turn.streamId) return view;
    if (frame.type === 'done' || frame.type === 'error') turn.hasEnded = true;
    return applyTurnFrame(view, frame);
  }

  #show(part: Partial<SideChatSnapshot>): void {
    const isStreaming = this.#turn !== undefined && !this.#turn.hasEnded;
    const next = { ...this.#snapshot, ...part, isStreaming };
    const { entries, sessionId } = this.#snapshot;
    // Compares by identity, so entries have to be replaced and not changed in place, or listeners
    // would not hear of it.
    if (next.entries === entries && next.sessionId === sessionId && isStreaming === this.#snapshot.isStreaming) return;
    this.#snapshot = next;
    // Goes over a copy, so listeners may subscribe or leave while they are being called.
    for (const listener of [...this.#listeners]) listener();
  }
}

const streamOf = ({ streamId }: Turn) => (streamId === undefined ? {} : { streamId });

function failureOf(
  answer: SendAnswer,
  { streamId }: Turn,
): (SendRefusal & { systemNotice?: string; paneTabId?: string }) | undefined {
  if (answer.ok) {
    // An ok answer can still mean the message was not read: interrupted with no stream id counts
    // as stopped before the start, while interrupted on a known stream is an ordinary end and no
    // failure.
    const wasRead = streamId !== undefined || answer.result.stopReason !== 'interrupted';
    return wasRead ? undefined : stoppedBeforeStart();
  }
  const { error, message, systemNotice, paneTabId } = answer;
  return { ...refusalOf(error, message), ...(systemNotice && { systemNotice }), ...(paneTabId && { paneTabId }) };
}
