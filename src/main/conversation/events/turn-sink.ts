import type { TurnEvent, TurnEventSink } from '../../../shared/turn-event.ts';
import type { ConversationTimeline } from './conversation-timeline.ts';

// Windows count the streams of a conversation, the timeline names turns: each stream has one turn id and back.
const TURN_ID = /^stream-([1-9]\d*)$/;

export const streamTurnId = (streamId: number): string => `stream-${streamId}`;

export function streamIdOfTurnId(turnId: string | undefined): number | undefined {
  const streamId = Number(turnId && TURN_ID.exec(turnId)?.[1]);
  return Number.isSafeInteger(streamId) && streamId > 0 ? streamId : undefined;
}

export interface TimelineTurn {
  conversationId: string;
  turnId?: string;
  /** Travels with the user's message, by which the window that sent it knows that it was admitted. */
  sendRequestId?: string;
}

export function createTimelineTurnSink(
  timeline: Pick<ConversationTimeline, 'publish'>,
  { conversationId, turnId, sendRequestId }: TimelineTurn,
): TurnEventSink {
  const withRequest = (event: TurnEvent): TurnEvent =>
    event.kind === 'user.message' && sendRequestId !== undefined
      ? { ...event, ownerDetail: { ...event.ownerDetail, sendRequestId } }
      : event;
  return (event) => void timeline.publish({ conversationId, turnId, event: withRequest(event) });
}
