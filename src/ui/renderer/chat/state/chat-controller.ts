import type { ChatGroupSurface, UserIntentToken } from '../../../../bridge/globals.ts';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import type { RunningTurn } from '../../../../contract/types/chat.ts';
import type { ChatStreamFrame, ChatStreamFrameOf } from '../../../../shared/chat-stream-frame.ts';
import {
  appendImportedTrigger,
  appendPendingUserEntry,
  applyTerminalError,
  clearTurnInterrupted,
  confirmUserEntry,
  markTurnInterrupted,
} from '../../../../shared/chat-stream-state.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { Emitter } from '../../../../shared/event.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import {
  formatStagedEnvelope,
  parseStagedEnvelope,
  STAGED_ORIGINS,
  stagedEnvelopeCard,
} from '../../../../shared/staged-origins.ts';
import { currentTurnStart, type TranscriptEntries, type UserEntry } from '../../../../shared/transcript-entries.ts';
import type { AccessibilitySignals } from '../../accessibility/accessibility-signals.ts';
import { type SettledTurn, TurnSettleObserver } from '../../accessibility/turn-settle-observer.ts';
import { type AgentEventsApi, type AgentEventsState, ChatAgentEvents } from './agent-events.ts';
import type { ChatGroupRegistry } from './chat-group-registry.ts';
import type { ChatGroupActions, ChatGroupData } from './chat-group-state.ts';
import { ChatSend, refusalOf, type SendOptions, type SendRefusal, stoppedBeforeStart } from './chat-sends.ts';
import { FrameQueue } from './frame-queue.ts';
import { applyTurnFrame, NEW_TURN, type TurnView } from './turn-reducer.ts';

export interface ChatControllerNeeds {
  chatGroupId: string;
  surface: Pick<ChatGroupSurface, 'chatSend' | 'chatGuide' | 'chatAbort' | 'onChatStream'>;
  events: AgentEventsApi;
  registry: Pick<ChatGroupRegistry, 'publish' | 'retract'>;
  signals: Pick<AccessibilitySignals, 'signal'>;
}

export interface ChatState extends AgentEventsState {
  readonly entries: TranscriptEntries;
  readonly streaming: boolean;
  readonly childSessionIds: readonly string[];
  /** Counts turns. One runs while the two differ. */
  readonly startedTurn: number;
  readonly settledTurn: number;
}

/** What the pane knows of its chat: which conversation it shows, and how it changes it. */
export type ChatPlace = Pick<
  ChatGroupData,
  'currentSessionId' | 'currentSessionProject' | 'hidden' | 'paneHidden' | 'sideChat'
> &
  Pick<ChatGroupActions, 'loadSession' | 'startNewChat' | 'prefillComposer' | 'stageAppMessage'> & {
    /** Another conversation may be loaded than the one on screen: whatever is said now could land there. */
    inTransition?: boolean;
  };

export interface TurnEnd {
  outcome: 'finished' | 'failed' | 'stopped';
  /** A command may have changed the conversation: its history must be read again. */
  command: boolean;
}

export interface Resend {
  /** The index of the entry whose place the message takes; nothing when it goes on where the conversation stopped. */
  replacesFrom?: number | undefined;
  shownText?: string;
  onAccepted?: () => void;
}

export interface GuidanceOutcome {
  outcome: 'injected' | 'dropped';
  text: string;
}

// Frames that only a running turn sends. A compaction by hand, for one, reports on the same stream.
const TURN_FRAMES = new Set<ChatStreamFrame['type']>([
  'user_message',
  'llm_status',
  'reasoning_delta',
  'text_delta',
  'assistant_round',
  'tool_start',
  'tool_output',
  'tool_end',
  'permission_review',
]);

/** What answers a message anew names no request. */
const UNNAMED = '';

type TurnAnswer = IpcResult<{ [field: string]: unknown }>;

const stopReasonOf = ({ stopReason, result }: Record<string, unknown>): unknown =>
  stopReason ?? (isRecord(result) ? result.stopReason : undefined);

const INITIAL: ChatState = Object.freeze({
  entries: [],
  streaming: false,
  askQuestions: [],
  subAgentSpawns: [],
  loadedSkills: [],
  childSessionIds: [],
  startedTurn: 0,
  settledTurn: 0,
});

/** The conversation of one pane: what it says, what is sent to it, and what the rest of the window learns of it. */
export class ChatController {
  readonly #needs: ChatControllerNeeds;
  readonly #events: ChatAgentEvents;
  readonly #observer: TurnSettleObserver;
  readonly #frames = new FrameQueue<ChatStreamFrame>((frames) => this.#applyFrames(frames));
  readonly #sends = new Map<string, ChatSend>();
  readonly #listeners = new Set<() => void>();
  readonly #turnEnded = new Emitter<TurnEnd>();
  readonly #guidance = new Emitter<GuidanceOutcome>();
  readonly #moved = new Emitter<string>();
  readonly #toolsBegan = new Emitter<void>();
  readonly #admitted = new Emitter<void>();

  #state = INITIAL;
  #place: ChatPlace | undefined;
  #round = NEW_TURN;
  #generation = 0;
  /** The stream that is followed; ids rise, so one that is over never comes back. */
  #streamId = -1;
  #turn: 'none' | 'running' | 'failed' = 'none';
  #isStopped = false;
  #startedTurn = 0;
  #stopWatching: (() => void) | undefined;

  /** After the group can take the next turn. */
  readonly onTurnEnded = this.#turnEnded.event;
  readonly onGuidance = this.#guidance.event;
  /** Another surface moved this chat to that conversation: its history must be read. */
  readonly onMoved = this.#moved.event;
  /** A message has become part of the conversation. */
  readonly onAdmitted = this.#admitted.event;
  /** The model has spoken and its tools work: what is said now reaches its next round. */
  readonly onToolsBegan = this.#toolsBegan.event;

  constructor(needs: ChatControllerNeeds) {
    this.#needs = needs;
    this.#events = new ChatAgentEvents(needs.signals);
    this.#observer = new TurnSettleObserver(needs.chatGroupId);
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly getSnapshot = (): ChatState => this.#state;

  /** Follows the chat until the answer is called. */
  start(): () => void {
    const stopStream = this.#needs.surface.onChatStream(this.#frames.push);
    const stopEvents = this.#events.subscribe(() => this.#change({}));
    this.#watch();
    this.#publish();
    return () => {
      stopStream();
      stopEvents();
      this.#stopWatching?.();
      this.#stopWatching = undefined;
      this.#frames.flush();
      this.#needs.registry.retract(this.#needs.chatGroupId);
    };
  }

  /** Called whenever the pane shows another conversation, or is shown or hidden. */
  readonly setPlace = (place: ChatPlace): void => {
    const isOther = this.#place?.currentSessionId !== place.currentSessionId;
    this.#place = place;
    if (isOther && this.#stopWatching) this.#watch();
    this.#publish();
  };

  readonly send = async (text: string, userIntent?: UserIntentToken, options: SendOptions = {}): Promise<void> => {
    const { appSource, attachments = [], personaPromptId, pluginPromptId, injectHint, queueDelivery } = options;
    const shownText = (options.shownText ?? text).trim();
    const send = new ChatSend(shownText, options, this.#generation);
    if (text.trim() === '' && attachments.length === 0) return send.refuse(refusalOf('empty-text'));
    if (this.#place?.inTransition) return send.refuse(refusalOf('session-transition'));

    const sendRequestId = queueDelivery?.sendRequestId ?? crypto.randomUUID();
    const input = appSource ? formatStagedEnvelope(STAGED_ORIGINS['app-emitted'], text, appSource) : text.trim();
    const inputOrigin = appSource ? 'app-emitted' : (options.inputOrigin ?? 'user-keyboard');
    this.#sends.set(sendRequestId, send);
    this.#startedTurn += 1;
    // A turn that is still being stopped writes on; the message then shows once it is admitted, below all of that.
    const showsNow = this.#turn === 'none' && !parseStagedEnvelope(input);
    this.#change({
      entries: showsNow
        ? appendPendingUserEntry(this.#state.entries, shownText, injectHint, undefined, sendRequestId)
        : this.#state.entries,
    });

    await this.#deliver(sendRequestId, send, () =>
      this.#needs.surface.chatSend(input, attachments, inputOrigin, userIntent, personaPromptId, {
        ...(pluginPromptId && { pluginPromptId }),
        sendRequestId,
        interrupt: injectHint === 'interrupt',
      }),
    );
  };

  /**
   * Has a message of the conversation answered anew, by whatever request does that. Once the host has taken it, it stands
   * in the place of all from there on. Answers why it did not end well, else nothing.
   */
  readonly resend = async (
    { replacesFrom, shownText = '', onAccepted }: Resend,
    request: () => Promise<TurnAnswer>,
  ): Promise<(SendRefusal & { admitted: boolean }) | undefined> => {
    if (this.#place?.inTransition) return { ...refusalOf('session-transition'), admitted: false };
    const options = { onRefused: () => {}, ...(onAccepted && { onAccepted }) };
    const send = new ChatSend(shownText, options, this.#generation);
    send.replacesFrom = replacesFrom;
    this.#sends.set(UNNAMED, send);
    this.#startedTurn += 1;
    this.#change({});
    const refusal = await this.#deliver(UNNAMED, send, request);
    return refusal && { ...refusal, admitted: send.admitted };
  };

  /** Puts words into the running turn. They show in the transcript once the agent gets them. */
  readonly guide = async (
    text: string,
    userIntent?: UserIntentToken,
    appSource?: string,
  ): ReturnType<ChatControllerNeeds['surface']['chatGuide']> =>
    this.#place?.inTransition
      ? { ok: false, error: 'session-transition' }
      : this.#needs.surface.chatGuide(text, userIntent, appSource);

  readonly stop = async (): Promise<void> => {
    this.#frames.flush();
    if (!this.#state.streaming) return;
    this.#isStopped = true;
    this.#observer.noteUserStop();
    this.#change({ entries: markTurnInterrupted(this.#state.entries) });
    try {
      await this.#needs.surface.chatAbort();
    } catch (error) {
      console.warn('[qor] the turn could not be stopped:', errorMessageOf(error));
      this.#isStopped = false;
      this.#observer.clearUserStop();
      this.#change({ entries: clearTurnInterrupted(this.#state.entries) });
    }
  };

  /** The user may have written before the history was there: that stays, below it. */
  readonly applyInitialSession = (entries: TranscriptEntries): void => {
    this.#frames.flush();
    const known = new Set(entries.map((entry) => entry.kind === 'user' && entry.messageId));
    const written = this.#state.entries.findIndex((entry) => entry.kind === 'user' && !isKnown(entry, known));
    this.#change({ entries: written === -1 ? entries : [...entries, ...this.#state.entries.slice(written)] });
  };

  /** The page came in the middle of a turn: the history holds its messages, and this the answer that streams. */
  readonly joinTurn = ({ streamId, text, thought }: RunningTurn): void => {
    this.#frames.flush();
    const isOver = this.#turn === 'none' && streamId <= this.#streamId;
    if (isOver || streamId < this.#streamId) return;
    if (this.#turn === 'none') this.#startedTurn += 1;
    // The stream may have gone on while the answer was on its way.
    const heard = streamId === this.#streamId ? this.#round : NEW_TURN;
    this.#streamId = streamId;
    this.#turn = 'running';
    const thoughts = applyTurnFrame(
      { entries: this.#state.entries, round: NEW_TURN },
      { type: 'reasoning_delta', text: continued(thought, heard.thought) },
    );
    const { entries, round } = applyTurnFrame(thoughts, {
      type: 'text_delta',
      text: continued(text, heard.text),
    });
    this.#round = round;
    this.#change({ entries });
  };

  readonly applyLoadedSession = (entries: TranscriptEntries): void => {
    this.#frames.flush(); // they belong to what was shown until now
    this.#generation += 1;
    this.#change({ entries });
  };

  /** The latest turn led into another conversation. It stays on screen, below what that one holds. */
  readonly putHistoryAboveLatestTurn = (history: TranscriptEntries): void => {
    this.#frames.flush();
    const latest = this.#state.entries.slice(Math.max(0, currentTurnStart(this.#state.entries) - 1));
    const ids = new Set(latest.flatMap((entry) => (entry.kind === 'user' && entry.messageId) || []));
    const known = history.findIndex((entry) => entry.kind === 'user' && isKnown(entry, ids));
    this.applyLoadedSession([...(known === -1 ? history : history.slice(0, known)), ...latest]);
  };

  readonly clearForNewChat = (): void => {
    this.applyLoadedSession([]);
    this.resetForNewSession();
  };

  readonly appendSystemEntry = (text: string): void => {
    this.#frames.flush();
    this.#change({ entries: [...this.#state.entries, { kind: 'system', text }] });
  };

  readonly resetForNewSession = (): void => this.#events.resetForNewSession();
  readonly restoreSubAgentSpawns: ChatGroupActions['restoreSubAgentSpawns'] = (spawns) =>
    this.#events.restoreSubAgentSpawns(spawns);
  readonly resolveAskQuestion = (requestId: string): void => this.#events.dismissAskQuestion(requestId);

  async #deliver(
    sendRequestId: string,
    send: ChatSend,
    request: () => Promise<TurnAnswer>,
  ): Promise<SendRefusal | undefined> {
    let refusal: SendRefusal | undefined;
    try {
      const answer = await request();
      if (!answer.ok) refusal = refusalOf(answer.error, answer.message);
      else if (stopReasonOf(answer) === 'interrupted') refusal = stoppedBeforeStart();
    } catch (error) {
      refusal = refusalOf(undefined, errorMessageOf(error));
    }
    this.#frames.flush();
    this.#settleSend(sendRequestId, send, refusal);
    return refusal;
  }

  #settleSend(sendRequestId: string, send: ChatSend, refusal: SendRefusal | undefined): void {
    this.#sends.delete(sendRequestId);
    const isRefused = refusal !== undefined && !send.admitted; // what fails later is told by the stream
    let { entries } = this.#state;
    if (isRefused && send.generation === this.#generation) {
      entries = entries.filter((entry) => entry.kind !== 'user' || entry.sendRequestId !== sendRequestId);
      if (!send.options.onRefused) entries = withFailedSend(entries, send, refusal);
    }
    const hasEnded = send.admitted && this.#turn === 'failed'; // its answer is the last that comes of a turn
    if (hasEnded) this.#turn = 'none';
    this.#change({ entries });
    if (isRefused) send.refuse(refusal);
    else send.accept();
    if (hasEnded) this.#turnEnded.fire({ outcome: 'failed', command: false });
  }

  #applyFrames(frames: readonly ChatStreamFrame[]): void {
    const afterwards: (() => void)[] = [];
    let view: TurnView = { entries: this.#state.entries, round: this.#round };
    for (const frame of frames) view = this.#applyFrame(view, frame, afterwards);
    this.#round = view.round;
    this.#change({ entries: view.entries });
    for (const tell of afterwards) tell();
  }

  #applyFrame(view: TurnView, frame: ChatStreamFrame, afterwards: (() => void)[]): TurnView {
    const settled = this.#observer.observe(frame);
    if (settled) afterwards.push(() => this.#signal(settled));
    const { streamId = this.#streamId } = frame;
    if (streamId < this.#streamId) return view;
    if (streamId > this.#streamId) {
      if (this.#turn === 'running') view = applyTurnFrame(view, { type: 'done' }); // its end was lost
      this.#streamId = streamId;
      this.#turn = 'none';
    }
    if (this.#turn === 'failed' && frame.type !== 'done') return view;
    if (this.#turn === 'none' && TURN_FRAMES.has(frame.type)) this.#openTurn(frame);

    switch (frame.type) {
      case 'user_message':
        return { round: NEW_TURN, entries: this.#admit(view.entries, frame, afterwards) };
      case 'guidance_injected': {
        const { text, messageId, subAgentReport } = frame;
        afterwards.push(() => this.#guidance.fire({ outcome: 'injected', text }));
        const injectHint = subAgentReport ? 'sub-agent' : 'queue';
        const title = subAgentReport?.title;
        const message = { text, messageId, injectHint, ...(title && { subAgentTitle: title }) } as const;
        return { ...view, entries: confirmUserEntry(view.entries, message) };
      }
      case 'guidance_dropped':
        afterwards.push(() => this.#guidance.fire({ outcome: 'dropped', text: frame.text }));
        return view;
      case 'error':
        this.#turn = 'failed'; // "done" follows once the next turn can be admitted
        return applyTurnFrame(view, frame);
      case 'done': {
        const hasFailed = this.#turn === 'failed';
        const outcome = this.#isStopped ? 'stopped' : hasFailed ? 'failed' : 'finished';
        this.#turn = 'none';
        afterwards.push(() => this.#turnEnded.fire({ outcome, command: frame.route === 'command' }));
        return hasFailed ? view : applyTurnFrame(view, frame);
      }
      case 'assistant_round':
        if (frame.hasToolCalls) afterwards.push(() => this.#toolsBegan.fire());
        return applyTurnFrame(view, frame);
      default:
        return applyTurnFrame(view, frame);
    }
  }

  #openTurn(frame: ChatStreamFrame): void {
    this.#turn = 'running';
    this.#isStopped = false;
    const isOurs = frame.type === 'user_message' && this.#waitingSend(frame.sendRequestId);
    if (!isOurs) this.#startedTurn += 1;
  }

  #admit(
    entries: TranscriptEntries,
    frame: ChatStreamFrameOf<'user_message'>,
    afterwards: (() => void)[],
  ): TranscriptEntries {
    const { messageId, sessionId = '', sendRequestId } = frame;
    afterwards.push(() => this.#admitted.fire());
    const send = this.#waitingSend(sendRequestId);
    if (send) {
      send.admitted = true;
      afterwards.push(() => send.accept());
    }
    const shown = this.#place?.currentSessionId;
    const isElsewhere = Boolean(shown && sessionId && sessionId !== shown);
    if (isElsewhere) afterwards.push(() => this.#moved.fire(sessionId));
    const kept = isElsewhere ? [] : entries.slice(0, send?.replacesFrom);

    const card = stagedEnvelopeCard(frame.text);
    if (card) {
      const { source, prompt, summary } = card;
      const importedAt = new Date().toISOString();
      return appendImportedTrigger(kept, {
        sessionId: `live-imported-${messageId}`,
        source,
        prompt,
        summary,
        toolCallCount: 0,
        importedAt,
      });
    }
    const injectHint = send?.options.injectHint;
    return confirmUserEntry(kept, {
      text: send?.shownText || frame.text,
      messageId,
      ...(sendRequestId && { sendRequestId }),
      ...(injectHint && { injectHint }),
    });
  }

  #waitingSend(sendRequestId: string | undefined): ChatSend | undefined {
    const send = this.#sends.get(sendRequestId ?? UNNAMED);
    return send?.admitted ? undefined : send;
  }

  #signal({ id, eventKey }: SettledTurn): void {
    this.#needs.signals.signal(id, eventKey);
  }

  #watch(): void {
    this.#stopWatching?.();
    const ownsSession = (sessionId: string) => sessionId === this.#place?.currentSessionId;
    const drawsSession = (sessionId: string) =>
      ownsSession(sessionId) || this.#state.childSessionIds.includes(sessionId);
    this.#stopWatching = this.#events.watch(this.#needs.events, { ownsSession, drawsSession });
  }

  #change(part: Partial<ChatState>): void {
    const waiting = [...this.#sends.values()].filter(({ admitted }) => !admitted).length;
    const running = waiting + (this.#turn === 'none' ? 0 : 1);
    const next: ChatState = {
      ...this.#state,
      ...part,
      ...this.#events.getSnapshot(),
      streaming: running > 0,
      startedTurn: this.#startedTurn,
      settledTurn: this.#startedTurn - running,
    };
    if ((Object.keys(next) as (keyof ChatState)[]).every((field) => next[field] === this.#state[field])) return;
    const children = next.subAgentSpawns.flatMap(({ childSessionId }) => childSessionId ?? []);
    const hasSameChildren = children.join(' ') === next.childSessionIds.join(' ');
    this.#state = hasSameChildren ? next : { ...next, childSessionIds: children };
    this.#publish();
    for (const listener of [...this.#listeners]) listener();
  }

  #publish(): void {
    if (!this.#place || !this.#stopWatching) return;
    const { entries, streaming, askQuestions, childSessionIds } = this.#state;
    this.#needs.registry.publish(this.#needs.chatGroupId, {
      ...this.#place,
      entries,
      streaming,
      askQuestions,
      childSessionIds,
      resolveAskQuestion: this.resolveAskQuestion,
      applyLoadedSession: this.applyLoadedSession,
      applyInitialSession: this.applyInitialSession,
      clearForNewChat: this.clearForNewChat,
      resetForNewSession: this.resetForNewSession,
      restoreSubAgentSpawns: this.restoreSubAgentSpawns,
      ask: this.send,
      appendSystemEntry: this.appendSystemEntry,
    });
  }
}

/** The whole of a text, of which one part is known from its beginning and another up to its end. */
function continued(beginning: string, end: string): string {
  let common = Math.min(beginning.length, end.length);
  while (!beginning.endsWith(end.slice(0, common))) common -= 1;
  return beginning + end.slice(common);
}

const isKnown = ({ messageId }: UserEntry, known: ReadonlySet<unknown>) =>
  messageId !== undefined && known.has(messageId);

function withFailedSend(
  entries: TranscriptEntries,
  { shownText, options: { injectHint } }: ChatSend,
  { text }: SendRefusal,
): TranscriptEntries {
  const message: UserEntry = {
    kind: 'user',
    text: shownText,
    createdAt: Date.now(),
    ...(injectHint && { injectHint }),
  };
  return applyTerminalError([...entries, message], text);
}
