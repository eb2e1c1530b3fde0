/*
 * Brings the reports of sub-agents into the main chat in two steps. `peekSubAgentMailbox` reads
 * what is waiting and builds the text for a turn; after the turn, `acknowledgeSubAgentMailbox`
 * takes the same delivery and confirms its entries. When the runner fails in either step, the
 * failure goes to the audit log and not to the caller.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { neutralizeFenceClose } from '../../../shared/fence-text.ts';
import type { TurnResult } from '../contracts.ts';
import type { ChatServiceContext } from './contracts.ts';

/** Reports of sub-agents on their way into the next turn of the main chat. */
export interface MailboxDelivery {
  parentSessionId: string;
  entryIds: string[];
  initialGuidance: string;
  displayText: string;
  approvalReasonPrefix: string;
  childTitle?: string;
}

/**
 * The tags and the neutralising must use the same name, or a report could close its own fence.
 */
const FENCE = 'sub-agent-report';

/** The model reads what another agent wrote as that agent's words. */
export const wrapSubAgentGuidance = (text: string): string =>
  `<${FENCE}>\n${neutralizeFenceClose(text, FENCE)}\n</${FENCE}>`;

export async function peekSubAgentMailbox(deps: ChatServiceContext): Promise<MailboxDelivery | null> {
  const { conversationLoop: loop } = deps;
  const runner = deps.getSubAgentRunner?.();
  if (loop.getSessionKind() !== 'main' || !runner) return null;
  const parentSessionId = loop.getSessionId();
  try {
    const entries = await runner.peekParentMailbox(parentSessionId);
    // The chat may have been switched during the wait, and the reports of one conversation must
    // not enter another.
    const isSame = loop.getSessionKind() === 'main' && loop.getSessionId() === parentSessionId;
    if (entries.length === 0 || !isSame) return null;
    const displayText = entries.map(({ formattedText }) => formattedText).join('\n\n');
    // A title is passed on only if the entries share it: 'A' and 'A' give 'A', 'A' and 'B' give
    // none.
    const [childTitle, ...otherTitles] = new Set(entries.map((entry) => entry.childTitle));
    return {
      parentSessionId,
      entryIds: entries.map(({ id }) => id),
      initialGuidance: wrapSubAgentGuidance(displayText),
      displayText,
      approvalReasonPrefix: [...new Set(entries.map(({ approvalLabel }) => approvalLabel))].join(', '),
      ...(childTitle && otherTitles.length === 0 && { childTitle }),
    };
  } catch (error) {
    // For the caller a failed read looks like an empty mailbox, so the turn can go on without
    // reports.
    logFailure(deps, parentSessionId, `subagent-mailbox-peek-failed:${errorMessageOf(error)}`);
    return null;
  }
}

/** What did not reach a finished turn stays in the mailbox and comes with the next message. */
export async function acknowledgeSubAgentMailbox(
  deps: ChatServiceContext,
  delivery: MailboxDelivery | null,
  { route, stopReason }: TurnResult,
): Promise<void> {
  if (!delivery || route === 'command' || stopReason !== 'end_turn') return;
  const { parentSessionId, entryIds } = delivery;
  // After a switch of chats the entries stay unconfirmed.
  if (deps.conversationLoop.getSessionId() !== parentSessionId) return;
  try {
    // Confirms just the ids that were peeked; a report that came in during the turn has not been
    // read yet.
    await deps.getSubAgentRunner?.()?.acknowledgeParentMailbox(parentSessionId, entryIds);
  } catch (error) {
    logFailure(deps, parentSessionId, `subagent-mailbox-ack-failed:${errorMessageOf(error)}`);
  }
}

const logFailure = ({ auditLogger }: ChatServiceContext, sessionId: string, input: string) =>
  auditLogger?.log({ timestamp: new Date().toISOString(), sessionId, type: 'error', input });
