/*
 * Turns conversation events into numbered entries for remote surfaces, and keeps a bounded replay
 * and a running state for each tracked conversation. An event passes through projectTimelineEvent,
 * takes the next cursor, updates the state, joins the replay and then goes to the readers of its
 * conversation. A reader names the last cursor it holds and gets what came after it, or learns
 * that it must take a snapshot instead. Nothing is recorded until start, or the first subscribe,
 * attaches to the source timeline.
 */
import { isNonNegativeSafeInteger, requirePositiveInteger } from '../../../shared/safe-integer.ts';
import { lastChars } from '../../../shared/text-window.ts';
import type { TimelineEvent } from '../../../shared/turn-event.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ConversationTimeline, TimelineEnvelope } from './conversation-timeline.ts';
import { frozenCopy } from './frozen-copy.ts';
import { projectTimelineEvent } from './timeline-event.ts';

// What remote surfaces follow of a conversation: a short replay of its events, and how it stands now.
const VERSION = 1;

export interface SharedTimelineEntry {
  readonly version: typeof VERSION;
  readonly conversationId: string;
  readonly cursor: number;
  readonly emittedAt: number;
  readonly event: TimelineEvent;
}

export interface SharedTimelineReplay {
  conversationId: string;
  afterCursor: number | null;
  oldestRetainedCursor: number | null;
  latestCursor: number;
  /**
   * True when the entries after afterCursor cannot be given without a gap; events is then empty
   * and the reader has to start over from a snapshot.
   */
  snapshotRequired: boolean;
  events: SharedTimelineEntry[];
}

export interface SharedTimelineSnapshot {
  version: typeof VERSION;
  conversationId: string;
  cursor: number;
  /**
   * Null until a projected event has been recorded for the conversation.
   */
  updatedAt: number | null;
  busy: boolean;
  awaitingLocalApproval: boolean;
  assistantText: string;
}

export interface SharedTimelineOptions {
  replayLimitPerConversation?: number;
  maxTrackedConversations?: number;
  maxAssistantTextChars?: number;
}

interface ConversationState {
  latestCursor: number;
  updatedAt: number | null;
  events: SharedTimelineEntry[];
  assistantText: string;
  awaitingLocalApproval: boolean;
}

type Listener = (entry: SharedTimelineEntry) => void;

const log = createLogger('shared-timeline');

export class SharedConversationTimeline {
  readonly #timeline: Pick<ConversationTimeline, 'subscribe'>;
  readonly #replayLimit: number;
  readonly #maxConversations: number;
  readonly #maxTextChars: number;
  readonly #conversations = new Map<string, ConversationState>(); // in order of last use
  readonly #readers = new Set<{ conversationId: string; listener: Listener }>();
  #stop: (() => void) | null = null;
  /** The highest cursor of a conversation that was let go: one that returns starts above all that readers may hold. */
  #forgottenCursor = 0;

  constructor(
    timeline: Pick<ConversationTimeline, 'subscribe'>,
    {
      replayLimitPerConversation = 512,
      maxTrackedConversations = 64,
      maxAssistantTextChars = 64 * 1024,
    }: SharedTimelineOptions = {},
  ) {
    // Each limit must be at least 1. With zero tracked conversations, #letGoOfOldest would drop
    // the very state that #project is filling.
    const required = (value: number, name: string) =>
      requirePositiveInteger(value, `${name} must be a positive safe integer.`);
    this.#timeline = timeline;
    this.#replayLimit = required(replayLimitPerConversation, 'replayLimitPerConversation');
    this.#maxConversations = required(maxTrackedConversations, 'maxTrackedConversations');
    this.#maxTextChars = required(maxAssistantTextChars, 'maxAssistantTextChars');
  }

  start(): void {
    // The ??= skips the right side while a subscription is held, so repeated calls never subscribe
    // twice and each event is numbered once.
    this.#stop ??= this.#timeline.subscribe((envelope) => this.#project(envelope)).unsubscribe;
  }

  stop(): void {
    this.#stop?.();
    this.#stop = null;
  }

  isStarted(): boolean {
    return this.#stop !== null;
  }

  read(conversationId: string, { afterCursor }: { afterCursor?: number } = {}): SharedTimelineReplay {
    requireConversationId(conversationId);
    if (afterCursor !== undefined && !isNonNegativeSafeInteger(afterCursor)) {
      throw new TypeError('afterCursor must be a non-negative safe integer.');
    }
    const state = this.#conversations.get(conversationId);
    // Reading counts as use, so a conversation that is still being read is let go later than an
    // idle one.
    if (state) this.#touch(conversationId, state);
    const { latestCursor, events } = state ?? { latestCursor: 0, events: [] };
    const oldestRetainedCursor = events[0]?.cursor ?? null;
    // A cursor from the future, or one with a gap behind it, cannot be continued. With entries 89
    // to 600 retained, afterCursor 88 is fine because 89 comes next, while 87 has lost entry 88
    // and 601 was never given out. For an untracked conversation latestCursor is 0, so 0 passes
    // and a higher cursor asks for a snapshot. Without afterCursor the whole retained replay is
    // returned, even if older entries are gone.
    const snapshotRequired =
      afterCursor !== undefined && (afterCursor > latestCursor || afterCursor < (oldestRetainedCursor ?? 0) - 1);
    return {
      conversationId,
      afterCursor: afterCursor ?? null,
      oldestRetainedCursor,
      latestCursor,
      snapshotRequired,
      events: snapshotRequired ? [] : events.filter((entry) => entry.cursor > (afterCursor ?? 0)),
    };
  }

  /**
   * The caller supplies busy, since the projection does not track it. Unlike read, this does not
   * count as use and leaves the order of conversations alone.
   */
  snapshot(conversationId: string, { busy }: { busy: boolean }): SharedTimelineSnapshot {
    requireConversationId(conversationId);
    const state = this.#conversations.get(conversationId);
    return {
      version: VERSION,
      conversationId,
      cursor: state?.latestCursor ?? 0,
      updatedAt: state?.updatedAt ?? null,
      busy,
      awaitingLocalApproval: state?.awaitingLocalApproval ?? false,
      assistantText: state?.assistantText ?? '',
    };
  }

  subscribe(
    conversationId: string,
    listener: Listener,
    options?: { afterCursor?: number },
  ): { replay: SharedTimelineReplay; unsubscribe: () => void } {
    if (typeof listener !== 'function') throw new TypeError('Shared conversation listener must be a function.');
    // Reading first means that a bad id or cursor throws before anything is subscribed. There is
    // no await between taking the replay and adding the reader, so no other task can slip an event
    // in between.
    const replay = this.read(conversationId, options);
    this.start();
    // A fresh object for each call gives every subscription its own identity: one listener
    // subscribed twice is called twice, and each unsubscribe removes just its own reader.
    const reader = { conversationId, listener };
    this.#readers.add(reader);
    return { replay, unsubscribe: () => void this.#readers.delete(reader) };
  }

  subscriberCount(): number {
    return this.#readers.size;
  }

  #project({ conversationId, emittedAt, event: turnEvent }: TimelineEnvelope): void {
    const event = projectTimelineEvent(turnEvent);
    // An event that is not shown takes no cursor and creates no state, so readers see no
    // unexplained gaps in the numbers.
    if (!event) return;
    const state = this.#conversations.get(conversationId) ?? this.#newState();
    // Touching comes before letting go: it puts this conversation last, so the one removed is
    // another. At most one conversation is added here, so one removal keeps the limit.
    this.#touch(conversationId, state);
    this.#letGoOfOldest();

    state.latestCursor += 1;
    state.updatedAt = emittedAt;
    // State and replay are both updated before delivery, so a listener that calls snapshot or read
    // already finds this entry included.
    this.#apply(state, event);
    const entry = frozenCopy({
      version: VERSION,
      conversationId,
      cursor: state.latestCursor,
      emittedAt,
      event,
    } as const);
    state.events.push(entry);
    if (state.events.length > this.#replayLimit) state.events.shift();
    this.#deliver(entry);
  }

  #apply(state: ConversationState, event: TimelineEvent): void {
    switch (event.kind) {
      case 'assistant.text.delta':
        // Only the end of a long answer is kept, which bounds the memory held for each
        // conversation.
        state.assistantText = lastChars(state.assistantText + event.text, this.#maxTextChars);
        return;
      case 'approval.waiting-local':
        state.awaitingLocalApproval = true;
        return;
      case 'tool.state':
        if (event.state === 'running') state.awaitingLocalApproval = false;
        return;
      case 'turn.started':
        // The text is cleared when a turn starts, not when it ends, so a snapshot taken between
        // turns still carries the last answer.
        state.assistantText = '';
        state.awaitingLocalApproval = false;
        return;
      case 'turn.failed':
      case 'turn.completed':
        state.awaitingLocalApproval = false;
        return;
      // Compaction takes a cursor and renews updatedAt in #project, but changes neither the text
      // nor the approval flag.
      case 'compaction.started':
      case 'compaction.completed':
    }
  }

  #deliver(entry: SharedTimelineEntry): void {
    // Iterates over a copy because listeners may subscribe or unsubscribe meanwhile. A reader
    // added during delivery is not called for this entry, which its replay already covers; one
    // removed by an earlier listener is skipped by the has check.
    for (const reader of [...this.#readers]) {
      if (reader.conversationId !== entry.conversationId || !this.#readers.has(reader)) continue;
      try {
        reader.listener(entry);
      } catch (error) {
        log.error({ error }, 'A reader of the shared timeline failed'); // the others still hear it
      }
    }
  }

  #newState(): ConversationState {
    // If the highest forgotten cursor is 40, the first entry here gets 41. A reader that comes
    // back with cursor 12 is then below 40 and is sent to a snapshot instead of mixing old and new
    // numbers.
    const latestCursor = this.#forgottenCursor;
    return { latestCursor, updatedAt: null, events: [], assistantText: '', awaitingLocalApproval: false };
  }

  #touch(conversationId: string, state: ConversationState): void {
    // Setting an existing key would keep its place in the Map, so it is deleted first to move it
    // to the end.
    this.#conversations.delete(conversationId);
    this.#conversations.set(conversationId, state);
  }

  #letGoOfOldest(): void {
    if (this.#conversations.size <= this.#maxConversations) return;
    // The first key is the least recently used. It exists because the size is above a limit of at
    // least 1.
    const [conversationId, { latestCursor }] = this.#conversations.entries().next().value!;
    this.#conversations.delete(conversationId);
    this.#forgottenCursor = Math.max(this.#forgottenCursor, latestCursor);
  }
}

export const createSharedConversationTimeline = (
  timeline: Pick<ConversationTimeline, 'subscribe'>,
  options?: SharedTimelineOptions,
): SharedConversationTimeline => new SharedConversationTimeline(timeline, options);

/**
 * Guards read and snapshot directly, and subscribe by way of read.
 */
function requireConversationId(value: unknown): void {
  if (typeof value !== 'string' || value === '') throw new TypeError('conversationId must be a non-empty text.');
}
