/*
 * Moves messages waiting in a loop's guidance queue into its history as user rows, or discards
 * them with a reason. Both ways take the whole queue out in one step before any callback runs, so
 * an item meets one fate, and whatever a callback queues waits for a later call. A message with a
 * source, a principal or an approval prefix also marks the turn before it is appended.
 */
import { randomUUID } from 'node:crypto';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { TurnCallbacks } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { noteOtherPrincipalGuidance } from './host-terminal-turn.ts';
import type { Turn } from './turn-state.ts';

/** What may join a conversation between two rounds. */
const JOINED_CHARS = 32_000;

/** Puts what was said while the model worked in front of its next round. */
export function injectGuidance(turn: Turn): void {
  const { loop, callbacks } = turn;
  let room = JOINED_CHARS;
  for (const item of loop.guidanceQueue.splice(0)) {
    const { text, source, displayText, approvalReasonPrefix } = item;
    // Room is charged before the check and not given back: after 30,000 characters an item of
    // 3,000 leaves -1,000, and even a short one behind it is dropped.
    room -= text.length;
    if (room < 0) {
      callbacks.onGuidanceDropped?.(displayText ?? text);
      item.onDropped?.('joined-limit');
      continue;
    }
    const subAgentReport = source?.kind === 'sub-agent' ? { title: source.title } : undefined;
    if (approvalReasonPrefix !== undefined || source || item.principal !== undefined) {
      noteOtherPrincipal(turn, approvalReasonPrefix ?? source?.title);
    }
    appendGuidance(turn, text, { displayText, subAgentReport });
    item.onInjected?.();
  }
}

export function appendGuidance(
  { loop, callbacks }: Turn,
  text: string,
  { displayText, subAgentReport }: { displayText?: string; subAgentReport?: { title?: string } },
): void {
  const messageId = randomUUID();
  loop.history.append({
    role: 'user',
    content: text,
    meta: definedFields({ messageId, createdAt: Date.now(), displayText, subAgentReport }),
  });
  callbacks.onGuidanceApplied?.(definedFields({ text: displayText ?? text, messageId, subAgentReport }));
}

export function noteOtherPrincipal(turn: Turn, approvalReasonPrefix: string | undefined): void {
  turn.taint = 'other-principal';
  // The first prefix stays for the whole turn; undefined leaves the place open for a later one.
  turn.approvalReasonPrefix ??= approvalReasonPrefix;
  // Finds its turn through async storage, so it has an effect only inside the run of that turn.
  noteOtherPrincipalGuidance();
}

export function dropGuidance(loop: ConversationLoop, callbacks: TurnCallbacks, reason: string): void {
  for (const item of loop.guidanceQueue.splice(0)) {
    callbacks.onGuidanceDropped?.(item.displayText ?? item.text);
    item.onDropped?.(reason);
  }
}
