/*
 * Keeps the chats that windows have open, each with its conversation loop, its activity, its
 * timeline and the subscriptions between them. `resolveChatGroup` turns the name a window uses
 * into an entry, building it the first time, and attaches the session to the window that gets its
 * cards. From then on timeline frames flow to the owning window, or to all windows for the main
 * chat, and a session goal can start turns of its own. What an entry subscribes to is collected in
 * one list, which `release` runs through when the pane or its window goes. Before a session is
 * given up, `stopWork` has to end what runs in it.
 */
import { CHANNELS, MAIN_CHAT_GROUP_ID } from '../../../contract/app-contract.ts';
import type { PayloadOf } from '../../../contract/channel-map.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import {
  type ConversationCommandPort,
  createConversationCommandPort,
} from '../../conversation/chat-service/command-port.ts';
import type { ChatServiceContext } from '../../conversation/chat-service/contracts.ts';
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';
import {
  type ConversationSurfaceRuntime,
  createConversationSurfaceRuntime,
} from '../../conversation/events/surface-runtime.ts';
import { createTimelineTurnSink, streamTurnId } from '../../conversation/events/turn-sink.ts';
import { runStreamedTurn } from '../../conversation/turn/streamed-turn.ts';
import { subscribeTimelineFrames } from '../../conversation/turn/turn-frames.ts';
import { createLogger } from '../../logging/logger.ts';
import { emit } from '../handle.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from './chat-context.ts';
import type { OpenConversation } from './open-conversations.ts';
import { createSessionGoalReviver } from './session-goal-reviver.ts';
import { RunningTurnRecorder } from './running-turn.ts';
import { StreamTurnHelpers } from './stream-turns.ts';

const log = createLogger('chat');

/** One chat of a window with all that serves it. */
export interface ChatGroupEntry {
  /**
   * For a pane the window id and the group id, as in `2:pane-1`; for the main chat its bare id.
   */
  readonly key: string;
  /** As the window calls it. */
  readonly rendererGroupId: string;
  /** The main chat is that of all windows. */
  readonly owner: WindowContents | undefined;
  readonly loop: ConversationLoop;
  /**
   * For a pane a copy of the context in which the loop is its own; for the main chat the context
   * itself.
   */
  readonly deps: ChatServiceContext;
  readonly surfaceRuntime: ConversationSurfaceRuntime;
  readonly commandPort: ConversationCommandPort;
  readonly buildGroupSink: (streamId?: number, sendRequestId?: string) => TurnEventSink;
  readonly turns: StreamTurnHelpers;
  readonly runningTurn: RunningTurnRecorder;
  /** Ends what the group hears of its conversation. */
  readonly unsubscribeStream: () => void;
  /** Where the user last did something in this chat; cards of its session appear there. */
  host: WindowContents | undefined;
  /** Returns the message that waits for the running turn to end to whoever sent it. */
  giveBackWaiting: (() => void) | undefined;
}

const MAX_GROUP_ID_CHARS = 128;

export class ChatGroupRegistry {
  readonly #context: ChatDomainContext;
  readonly #entries = new Map<string, ChatGroupEntry>();

  constructor(context: ChatDomainContext) {
    this.#context = context;
  }

  /** Makes the chat when the window first names it. `takesOver`: the user acts there, so that window gets its cards. */
  resolveChatGroup(
    rendererGroupId: unknown,
    sender: WindowContents,
    { takesOver = false }: { takesOver?: boolean } = {},
  ): ChatGroupEntry {
    // An id of 128 characters passes, one of 129 is refused like an empty one, before anything is
    // created.
    if (typeof rendererGroupId !== 'string' || rendererGroupId === '' || rendererGroupId.length > MAX_GROUP_ID_CHARS) {
      throw new CodedError('chat-group-required');
    }
    const isMain = rendererGroupId === MAIN_CHAT_GROUP_ID;
    // Two windows may both call a pane `pane-1`: the keys `1:pane-1` and `2:pane-1` keep them
    // apart. The main chat has one key whoever asks.
    const key = isMain ? MAIN_CHAT_GROUP_ID : `${sender.id}:${rendererGroupId}`;
    const entry = this.#entries.get(key) ?? this.#create(key, rendererGroupId, isMain ? undefined : sender);
    // The main chat starts without a host, so the first window that names it becomes one. Another
    // takes its place only when the user acts there or when the old host is destroyed.
    if (takesOver || !entry.host || entry.host.destroyed) entry.host = sender;
    this.refreshBinding(entry);
    return entry;
  }

  /** The session of the chat may be another one than before. */
  refreshBinding({ loop, host }: ChatGroupEntry): void {
    this.#context.updateApprovalSurface?.({ kind: 'attach', sessionId: loop.getSessionId(), surface: host ?? null });
  }

  /** The pane of the window is gone. The main chat stays. */
  async release(rendererGroupId: unknown, { id }: WindowContents): Promise<void> {
    // The window id in front keeps the main chat out of reach, since its entry lies under the bare
    // id. An unknown name finds nothing and is ignored.
    const key = `${id}:${String(rendererGroupId)}`;
    const entry = this.#entries.get(key);
    if (!entry) return;
    // Goes first: `isAttached` asks this map, so the goal can start no more turns, and a second
    // release, say from the window closing as well, ends at the check above.
    this.#entries.delete(key);
    // Comes before the abort, so that the frames of the ending turn no longer go to the pane and
    // the idle chat does not wake its goal.
    entry.unsubscribeStream();
    entry.giveBackWaiting?.();
    entry.surfaceRuntime.activity.abortActiveTurn(new Error('chat group released'));
    await this.#context.releaseChatGroupLoop?.(key);
  }

  /** The chat that holds a session, as a window that asks may call it. */
  holderIn(sessionId: string, { id }: WindowContents): string | undefined {
    // The answer is undefined both when no chat holds the session and when a pane of another
    // window does. The main chat is named to any window.
    const entry = [...this.#entries.values()].find(({ loop }) => loop.getSessionId() === sessionId);
    return !entry?.owner || entry.owner.id === id ? entry?.rendererGroupId : undefined;
  }

  /**
   * An arrow property, so it can be handed on as a plain function. The list is a snapshot; chats
   * opened later are not in it.
   */
  readonly open = (): OpenConversation[] =>
    [...this.#entries.values()].map((entry) => ({
      loop: entry.loop,
      host: entry.host,
      abandonSession: () => abandonSession(entry),
    }));

  /**
   * Subscribes before it returns, so the caller gets an entry that already passes frames on. The
   * host of a pane is its owner from the start, that of the main chat is left to
   * `resolveChatGroup`.
   */
  #create(key: string, rendererGroupId: string, owner: WindowContents | undefined) {
    const context = this.#context;
    const { loop, deps, surfaceRuntime, commandPort } = owner ? this.#paneChat(key) : this.#mainChat();
    const { activity, timeline } = surfaceRuntime;
    const releases: (() => void)[] = [];
    // Reads the session when a sink is built, not when the chat is: after a change of session, new
    // sinks carry the new id.
    const buildGroupSink: ChatGroupEntry['buildGroupSink'] = (streamId, sendRequestId) =>
      createTimelineTurnSink(timeline, {
        conversationId: loop.getSessionId(),
        ...(streamId !== undefined && { turnId: streamTurnId(streamId) }),
        ...(sendRequestId !== undefined && { sendRequestId }),
      });
    const entry = {
      key,
      rendererGroupId,
      owner,
      loop,
      deps,
      surfaceRuntime,
      commandPort,
      buildGroupSink,
      turns: new StreamTurnHelpers({ deps, activity, buildGroupSink }),
      runningTurn: new RunningTurnRecorder(),
      host: owner,
      giveBackWaiting: undefined,
      // Works on the list, which still grows after this object is made, and empties it, so that a
      // second call releases nothing twice.
      unsubscribeStream: () => releases.splice(0).forEach((release) => release()),
    };
    releases.push(
      activity.bindSessionTransitionGuard(
        () => loop.isSessionTransitioning(),
        (listener) => loop.onSessionTransitionSettled(listener),
      ),
      loop.onSessionTransitionSettled(() => this.refreshBinding(entry)),
      subscribeTimelineFrames(timeline).subscribe((channel, payload) => {
        if ('type' in payload) entry.runningTurn.note(payload);
        // The page gets the name it uses itself, `pane-1`, and not the key `2:pane-1`.
        const frame = { ...payload, chatGroupId: rendererGroupId };
        // For the main chat the windows are asked for at each frame, so one opened later gets the
        // frames from then on.
        const windows = owner ? [{ contents: owner }] : context.getAppWindows();
        emit(windows, channel as typeof CHANNELS.chat.stream, frame as PayloadOf<typeof CHANNELS.chat.stream>);
      }),
    );
    if (owner) this.#releaseWith(owner, rendererGroupId, releases);
    // Must come before `#followGoal`, whose reviver counts as attached only while this map holds
    // the entry.
    this.#entries.set(key, entry);
    this.#followGoal(entry, releases);
    return entry;
  }

  /** The main chat has its tracker, its timeline and its port in common with the surfaces outside the windows. */
  #mainChat() {
    // Where the context brings no runtime or port, the chat gets its own. The entry is kept, so
    // that happens once.
    const { conversationLoop: loop, conversationSurfaceRuntime, conversationCommandPort } = this.#context;
    const surfaceRuntime = conversationSurfaceRuntime ?? createConversationSurfaceRuntime();
    const commandPort = conversationCommandPort ?? createConversationCommandPort(this.#context, surfaceRuntime);
    return { loop, deps: this.#context, surfaceRuntime, commandPort };
  }

  /**
   * Asks for both functions before it takes a loop, so that no pane is opened whose loop could not
   * be given back.
   */
  #paneChat(key: string) {
    const { resolveChatGroupLoop, releaseChatGroupLoop } = this.#context;
    if (!resolveChatGroupLoop || !releaseChatGroupLoop) throw new CodedError('chat-groups-unavailable');
    const loop = resolveChatGroupLoop(key);
    // The loop replaces that of the main chat in the copy; otherwise whatever reads
    // `conversationLoop` from the deps would work on the wrong conversation.
    const deps = { ...this.#context, conversationLoop: loop, chatGroupId: key };
    const surfaceRuntime = createConversationSurfaceRuntime();
    return { loop, deps, surfaceRuntime, commandPort: createConversationCommandPort(deps, surfaceRuntime) };
  }

  /** A window that closes or crashes says nothing of its panes, and there is room for only a few. */
  #releaseWith(owner: WindowContents, rendererGroupId: string, releases: (() => void)[]): void {
    // The `on` comes from the app window with the same id. If there is none, nothing is watched,
    // and the pane stays until it is released by request.
    const contents = appWindowOf(this.#context, owner)?.contents;
    const stopWatching = contents?.on('destroyed', () => {
      // Nobody awaits an event listener, so a failure is logged here instead of becoming an
      // unhandled rejection.
      this.release(rendererGroupId, owner).catch((error: unknown) =>
        log.warn({ err: error }, 'the chat of a closed window was not released'),
      );
    });
    if (stopWatching) releases.push(stopWatching);
  }

  /**
   * Lets the goal of a session start turns in this chat. The reviver gets functions rather than
   * values, because session, activity and owner can change between two of its looks. Without a
   * goal store nothing is set up.
   */
  #followGoal(entry: ChatGroupEntry, releases: (() => void)[]): void {
    const { sessionGoalStore: goals } = this.#context;
    if (!goals) return;
    const { loop, surfaceRuntime, buildGroupSink, turns, owner, key } = entry;
    const { activity, timeline } = surfaceRuntime;
    const reviver = createSessionGoalReviver({
      goals,
      currentSessionId: () => loop.getSessionId(),
      // Compares the entry and not just the key: a pane that was closed and opened again has the
      // same key but a new entry, and the old reviver must stay quiet.
      isAttached: () => this.#entries.get(key) === entry && !owner?.destroyed,
      isBusy: () => activity.isBusy(),
      hasActiveTurn: () => loop.hasActiveTurn(),
      // Goal turns are tracked by the same activity that `stopWork` and `release` abort, so they
      // end with the rest.
      tryTakeTurn: (run) => activity.tryTrackTurn(run),
      // Takes a new stream id for each run, so its sink gets a turn id of its own. The origin
      // marks the input as not typed by the user.
      runTurn: (input, displayText, abortSignal) =>
        runStreamedTurn(loop, input, turns.deferred(buildGroupSink(activity.allocateStreamId())), {
          abortSignal,
          inputOrigin: 'agent-message',
          displayText,
          hostSubmitted: true,
        }),
    });
    releases.push(
      timeline.subscribe(({ event }) => reviver.noteEvent(event)).unsubscribe,
      activity.onIdle(() => reviver.reviveIfDue()),
      goals.onChange((sessionId) => {
        // The change is noted first, so that the look that follows already counts it.
        reviver.noteGoalChange(sessionId);
        reviver.reviveIfDue();
      }),
    );
  }
}

/** Stops a turn or a change of history with what was to follow it, and waits until it has saved what it saves. */
export async function stopWork(entry: ChatGroupEntry, reason: Error): Promise<void> {
  const { loop, surfaceRuntime } = entry;
  const { activity } = surfaceRuntime;
  // The waiting message goes back before the abort: the end of the turn is just what it waits for.
  entry.giveBackWaiting?.();
  activity.abortActiveTurn(reason);
  loop.abortCurrentTurn(reason);
  // A turn that rejects because of the abort does not make this throw, and where nothing runs the
  // wait is over at once.
  await Promise.allSettled([activity.activeTurn(), activity.activeMutation()]);
}

/**
 * Leaves the chat open with an empty conversation in the same project. Work has to stop first,
 * because a change of session is refused while the chat is busy.
 */
async function abandonSession(entry: ChatGroupEntry): Promise<void> {
  const { loop, turns } = entry;
  await stopWork(entry, new Error('the conversation was deleted'));
  const change = turns.trackSessionMutation(async () => {
    await loop.newConversation('main', {
      ...loop.getSessionProjectContext(),
      isDefault: loop.getSessionProjectIsDefault(),
    });
  });
  // No promise means that the change was not accepted; the old session is then still loaded, and
  // the caller must hear of it.
  if (!change) throw new CodedError('streaming-active');
  await change;
}
