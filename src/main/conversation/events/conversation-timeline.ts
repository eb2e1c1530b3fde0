/*
 * Puts a conversation-shaped face on the general event bus: sessions become conversations,
 * payloads become turn events, and everything travels on one channel. The bus does the counting,
 * keeping and delivering; this layer translates requests on the way in and events and replays on
 * the way out, and holds no other state.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import type { TurnEvent } from '../../../shared/turn-event.ts';
import {
  type ConversationEvent,
  ConversationEventBus,
  type ConversationEventBusOptions,
  type EventReplay,
} from './event-bus.ts';

// What happens in the turns of conversations, for every window and remote surface that follows them.
export interface TimelineEnvelope {
  readonly conversationId: string;
  readonly cursor: number;
  readonly turnId?: string;
  readonly emittedAt: number;
  readonly event: TurnEvent;
}

export interface TimelineReplay extends Omit<EventReplay<TurnEvent>, 'sessionId' | 'events'> {
  conversationId: string;
  events: TimelineEnvelope[];
}

export interface TimelinePublishRequest {
  conversationId: string;
  event: TurnEvent;
  turnId?: string;
  /** Pieces of text would push everything else out of the replay, so nothing is kept unless asked for. */
  replay?: boolean;
}

/**
 * Without a conversationId the listener hears all conversations, but then the bus refuses an
 * afterCursor or a replay of 'available', since cursors count per conversation.
 */
export interface TimelineSubscribeOptions {
  conversationId?: string;
  afterCursor?: number;
  replay?: 'none' | 'available';
}

const CHANNEL = 'timeline';

export class ConversationTimeline {
  readonly #bus: ConversationEventBus<TurnEvent>;

  constructor(options: ConversationEventBusOptions = {}) {
    this.#bus = new ConversationEventBus(options);
  }

  /**
   * The bus keeps events by default and this method does not. An event that is not kept still
   * takes a cursor, so a reader that returns from before it is told to take a snapshot.
   */
  publish({ conversationId, event, turnId, replay = false }: TimelinePublishRequest): TimelineEnvelope {
    return toEnvelope(
      this.#bus.publish({ sessionId: conversationId, channel: CHANNEL, turnId, payload: event, replay }),
    );
  }

  subscribe(
    listener: (envelope: TimelineEnvelope) => void,
    { conversationId, ...options }: TimelineSubscribeOptions = {},
  ): { replay?: TimelineReplay; unsubscribe: () => void } {
    // Checked here because the bus is handed the wrapping arrow function and would accept it
    // whatever `listener` is.
    if (typeof listener !== 'function') throw new TypeError('Conversation event listener must be a function.');
    const { replay, unsubscribe } = this.#bus.subscribe((event) => listener(toEnvelope(event)), {
      ...options,
      sessionId: conversationId,
    });
    return definedFields({ replay: replay && toTimelineReplay(replay), unsubscribe });
  }

  read(conversationId: string, options?: { afterCursor?: number }): TimelineReplay {
    return toTimelineReplay(this.#bus.read(conversationId, options));
  }

  subscriberCount(): number {
    return this.#bus.subscriberCount();
  }
}

const toEnvelope = (event: ConversationEvent<TurnEvent>): TimelineEnvelope => {
  const { sessionId: conversationId, cursor, turnId, emittedAt, payload } = event;
  // The freeze is shallow, which is enough because the bus has already frozen its copy of the
  // payload.
  return Object.freeze(definedFields({ conversationId, cursor, turnId, emittedAt, event: payload }));
};

const toTimelineReplay = ({ sessionId, events, ...replay }: EventReplay<TurnEvent>): TimelineReplay => ({
  ...replay,
  conversationId: sessionId,
  events: events.map(toEnvelope),
});
