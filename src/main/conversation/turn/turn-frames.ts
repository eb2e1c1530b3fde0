/*
 * Turns the events of a turn into the payloads sent to a window, and forwards those of a timeline
 * to its listeners. An event is first split by kind: a model fallback goes to its own channel, and
 * the rest pass through frameOf, which flattens nested details or returns undefined for what stays
 * internal. The stream id is added afterwards, in one place. The timeline subscription reuses the
 * same projection and fans its result out through one emitter, attached by the first listener and
 * detached by the last.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { ChatFallbackNotice, ChatStreamFrame } from '../../../shared/chat-stream-frame.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { Emitter } from '../../../shared/event.ts';
import type { TurnEvent } from '../../../shared/turn-event.ts';
import type { ConversationTimeline } from '../events/conversation-timeline.ts';
import { streamIdOfTurnId } from '../events/turn-sink.ts';

// A turn's events as its own window receives them: flat records on two channels of the chat.
export interface FrameOptions {
  streamChannel?: string;
  fallbackChannel?: string;
  streamId?: number;
  sessionId?: string;
  /**
   * Takes precedence over the request id that a user message carries itself.
   */
  sendRequestId?: string;
}

export interface ProjectedFrame {
  channel: string;
  payload: ChatStreamFrame | ChatFallbackNotice;
}

/**
 * Returns undefined for an event that has no frame, so callers must check before sending.
 */
export function projectTurnEventFrame(event: TurnEvent, options: FrameOptions = {}): ProjectedFrame | undefined {
  const { streamChannel = CHANNELS.chat.stream, fallbackChannel = CHANNELS.chat.fallback, streamId } = options;
  if (event.kind === 'model.fallback') {
    // This payload has no type, and definedFields leaves out the stream id when none was given.
    return { channel: fallbackChannel, payload: definedFields({ streamId, from: event.from, to: event.to }) };
  }
  const frame = frameOf(event, options);
  if (!frame) return undefined;
  // A redaction is told before its turn has a stream.
  const payload = frame.type === 'redact_notice' ? frame : definedFields({ streamId, ...frame });
  return { channel: streamChannel, payload };
}

function frameOf(
  event: Exclude<TurnEvent, { kind: 'model.fallback' }>,
  { sessionId, sendRequestId }: FrameOptions,
): ChatStreamFrame | undefined {
  switch (event.kind) {
    case 'turn.started':
    case 'loop.decision':
      return undefined;
    case 'user.message': {
      const { text, messageId, hostSubmitted, sendRequestId: own } = event.ownerDetail;
      // The id from the options wins, and the message's own id is used only when none was given.
      // With 'given' and 'own' the frame says 'given'.
      return definedFields({
        type: 'user_message',
        text,
        origin: event.origin,
        messageId,
        sessionId,
        sendRequestId: sendRequestId ?? own,
        hostSubmitted,
      });
    }
    case 'assistant.reasoning.delta':
      return { type: 'reasoning_delta', text: event.ownerDetail.text };
    case 'assistant.text.delta':
      return { type: 'text_delta', text: event.text };
    case 'assistant.round.completed': {
      // ownerDetail is taken out so that its fields lie flat in the frame. It is spread first, so
      // a round field of the same name wins.
      const { ownerDetail, ...round } = event.round;
      return { type: 'assistant_round', ...ownerDetail, ...round };
    }
    case 'tool.started':
      return { type: 'tool_start', ...event.tool, input: event.ownerDetail.input };
    case 'tool.output.delta':
      return { type: 'tool_output', ...event.tool, text: event.ownerDetail.text };
    case 'tool.completed': {
      const { tool, isError, cancelled, durationMs, ownerDetail } = event;
      // The outcome fields come last and override equal names in the tool or its details. A call
      // that was not cancelled has no cancelled key at all.
      return definedFields({ type: 'tool_end', ...tool, ...ownerDetail, isError, cancelled, durationMs });
    }
    case 'permission.reviewed': {
      // The status travels as reviewStatus. The owner's details are spread last here, so they win
      // over equal names before them.
      const { status: reviewStatus, tool, verdictLevel, ownerDetail } = event.review;
      return definedFields({ type: 'permission_review', reviewStatus, ...tool, verdictLevel, ...ownerDetail });
    }
    case 'permission.mode.changed':
      return { type: 'permission_mode_changed', mode: event.mode };
    case 'turn.error': {
      const { message: error, systemNotice } = event.ownerDetail;
      return definedFields({ type: 'error', error, systemNotice });
    }
    case 'compaction.started': {
      const { triggerSource, estimatedBefore, preflight } = event;
      return { type: 'compact_started', triggerSource, estimatedBefore, preflight };
    }
    case 'compaction.completed': {
      // The event's kind is dropped because the frame is told apart by type; the other fields pass
      // through unchanged.
      const { kind: _kind, ownerDetail, ...figures } = event;
      return definedFields({ type: 'compact_notice', ...figures, ...ownerDetail });
    }
    case 'compaction.failed':
      return { type: 'compact_failed' };
    case 'session.save.failed':
      return { type: 'save_failed' };
    case 'compaction.recovery.exhausted':
      return { type: 'recovery_exhausted' };
    case 'usage.reported':
      return { type: 'turn_summary', ...event.ownerDetail };
    case 'model.status':
      return { type: 'llm_status', ...event.ownerDetail.status };
    case 'guidance.applied': {
      const { text, subAgentReport, ownerDetail } = event;
      return definedFields({ type: 'guidance_injected', text, ...ownerDetail, subAgentReport });
    }
    case 'guidance.dropped':
      return { type: 'guidance_dropped', text: event.text };
    case 'suggestions.updated':
      return { type: 'suggested_replies', reply: event.reply };
    case 'privacy.redacted':
      return { type: 'redact_notice', count: event.count, byKind: event.byKind };
    case 'turn.completed':
      // Only the route 'command' is passed on. For 'general' the value becomes undefined and the
      // key disappears, leaving { type: 'done' } when no work was revoked.
      return definedFields({
        type: 'done',
        projectWorkRevoked: event.projectWorkRevoked,
        route: event.route === 'command' ? 'command' : undefined,
      });
  }
}

/** Follows the timeline only while somebody listens. */
export function subscribeTimelineFrames(timeline: Pick<ConversationTimeline, 'subscribe'>) {
  const frames = new Emitter<ProjectedFrame>();
  // Counts the live subscriptions. The timeline is attached exactly while this is above zero.
  let listeners = 0;
  let detach: (() => void) | undefined;
  return {
    subscribe(listener: (channel: string, payload: ProjectedFrame['payload']) => void): () => void {
      // The listener joins the emitter before the timeline is attached, so it is in place for the
      // first event that arrives.
      const remove = frames.event(({ channel, payload }) => listener(channel, payload));
      listeners += 1;
      // Only the first listener attaches. A second timeline subscription would fire every frame
      // twice for everybody.
      detach ??= timeline.subscribe(({ event, turnId, conversationId }) => {
        // No request id is given here, so a user message keeps its own. The conversation id
        // becomes the frame's session id.
        const place = { streamId: streamIdOfTurnId(turnId), sessionId: conversationId };
        const frame = projectTurnEventFrame(event, place);
        if (frame) frames.fire(frame);
      }).unsubscribe;
      // Belongs to this one subscription and makes its remover harmless when called again; a
      // second decrement would detach the timeline under other listeners.
      let isSubscribed = true;
      return () => {
        if (!isSubscribed) return;
        isSubscribed = false;
        remove();
        listeners -= 1;
        if (listeners > 0) return;
        detach?.();
        // Must be cleared, or the ??= above would see the old function and the next listener would
        // never be attached. With two listeners, the first removal leaves 1 and returns early; the
        // second reaches 0 and gets here.
        detach = undefined;
      };
    },
    subscriberCount: () => listeners,
  };
}
