/*
 * Reduces a turn event to the few fields that remote surfaces may see, or to undefined when they
 * see nothing of it. Each result is built anew from named fields, so a field added to a turn event
 * stays out until it is copied here.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { displaySafeLabel } from '../../../shared/display-safe-text.ts';
import type { TimelineEvent, TurnEvent, TurnEventOf } from '../../../shared/turn-event.ts';
import { toSafeTurnFailureSummary } from './turn-failure.ts';

const MAX_TOOL_NAME_CHARS = 128;

/** The little of a turn that remote surfaces see; nothing of an event's owner detail gets in. */
export function projectTimelineEvent(event: TurnEvent): TimelineEvent | undefined {
  switch (event.kind) {
    case 'turn.started':
    case 'compaction.started':
    case 'compaction.completed':
    case 'turn.completed':
      return { kind: event.kind };
    case 'assistant.text.delta':
      return { kind: event.kind, text: event.text };
    case 'tool.started':
      return { kind: 'tool.state', state: 'running' };
    case 'tool.completed':
      // Cancelled wins over failed: a cancelled tool that also reports an error shows as
      // cancelled.
      return { kind: 'tool.state', state: event.cancelled ? 'cancelled' : event.isError ? 'failed' : 'completed' };
    case 'permission.reviewed':
      return event.review.status === 'needs_approval' ? waitingForApproval(event) : undefined;
    case 'turn.error':
      return definedFields({ kind: 'turn.failed', failure: toSafeTurnFailureSummary(event.failure) });
    // New kinds of event stay hidden until they get a case above.
    default:
      return undefined;
  }
}

function waitingForApproval({ review }: TurnEventOf<'permission.reviewed'>): TimelineEvent {
  const { toolName } = review.tool;
  // A name that the label function would alter is dropped whole, not shown changed; the wait for
  // approval is still reported.
  const isSafe = toolName !== '' && displaySafeLabel(toolName, MAX_TOOL_NAME_CHARS) === toolName;
  return definedFields({ kind: 'approval.waiting-local', tool: isSafe ? toolName : undefined });
}
