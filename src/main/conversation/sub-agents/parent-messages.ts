/*
 * Carries a child's messages to its parent's mailbox and keeps track of what the parent has
 * already read. A delivery passes through the message bus, while the child's tracked run remembers
 * the id of its final report and, if needed, a temporary address. That address exists because a
 * child whose first metadata could not be stored is otherwise unknown: it is lent before delivery,
 * resolved by message id, and released once the message is gone. Looking into the mailbox later
 * drops reports that the run marks as read.
 */
import { randomUUID } from 'node:crypto';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { SubAgentRun } from './contracts.ts';
import type {
  AgentMessage,
  ParentDelivery,
  ParentDeliveryAnswer,
  ParentMailboxEntry,
  SubAgentAddress,
} from './message-ports.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { isTerminalTaskState } from './task-states.ts';

const log = createLogger('sub-agents');

const AGENT_ROLE = 'ROLE_AGENT';

/** Ids are searched for personal data like any other text, and a few of them look like a telephone number. */
export function newMessageId(): string {
  // Draws again until the masking leaves the id unchanged. An id altered on its way would no
  // longer match the one remembered in the run.
  for (;;) {
    const id = randomUUID();
    if (maskSensitiveData(id).masked === id) return id;
  }
}

/**
 * The context is the parent and the task is the child; the check for a last word below relies on
 * exactly this assignment and on the role.
 */
export const agentMessageOf = (
  parentSessionId: string,
  childSessionId: string,
  text: string,
  metadata: Record<string, unknown>,
): AgentMessage => ({
  messageId: newMessageId(),
  role: AGENT_ROLE,
  contextId: parentSessionId,
  taskId: childSessionId,
  parts: [{ text }],
  metadata,
});

export async function deliverToParent(
  state: SubAgentState,
  delivery: ParentDelivery,
  { terminalReport = false }: { terminalReport?: boolean } = {},
): Promise<ParentDeliveryAnswer> {
  const { messageBus } = state.deps;
  if (!messageBus) {
    log.warn('a2a message dropped: message bus unavailable');
    return { ok: false, disposition: 'dropped', reason: 'message-bus-unavailable' };
  }
  const run = runBetween(state, delivery);
  // Must happen before the bus is called, since the address may be resolved while the delivery is
  // still under way.
  const isPrepared = prepareEphemeralParentDelivery(state, delivery);
  const takeBack = () => {
    // Withdraws the address only if this call lent it, so a failed second message cannot remove
    // the address of an earlier one.
    if (isPrepared) delete run?.ephemeralParentDelivery;
  };
  try {
    const answer = await messageBus.deliverToParent(delivery);
    // A refused delivery returns the address, leaving the single use for another attempt. For an
    // accepted final report the id is kept, so that it can be recognised in the mailbox once read.
    if (!answer.ok) takeBack();
    else if (terminalReport && run) run.terminalReport = { messageId: answer.messageId };
    return answer;
  } catch (error) {
    takeBack();
    throw error;
  }
}

/**
 * Finds the tracked run only if both child and parent agree with it, so nobody obtains a run by
 * knowing the child's id alone.
 */
function runBetween(
  { trackedRuns }: SubAgentState,
  { parentSessionId, childSessionId }: Pick<ParentDelivery, 'parentSessionId' | 'childSessionId'>,
): SubAgentRun | undefined {
  const run = trackedRuns.get(childSessionId);
  return run?.childSessionId === childSessionId && run.originSessionId === parentSessionId ? run : undefined;
}

/** Nothing on disk says whose child it was. Its last word may still go to the parent that is known from memory, once. */
export function prepareEphemeralParentDelivery(state: SubAgentState, delivery: ParentDelivery): boolean {
  const { parentSessionId, childSessionId, message } = delivery;
  const run = runBetween(state, delivery);
  const isLastWord =
    run?.initialMetadataFailed === true &&
    !run.ephemeralFallbackConsumed &&
    !run.ephemeralParentDelivery &&
    isTerminalTaskState(run.taskState) &&
    message.role === AGENT_ROLE &&
    message.contextId === parentSessionId &&
    message.taskId === childSessionId &&
    message.metadata?.['taskState'] === run.taskState;
  // Every condition has to hold: the first metadata failed, the address is neither lent nor used
  // up, the run is over, and the message carries the ids and final state of this very run.
  if (!isLastWord) return false;
  const { messageId } = message;
  run.ephemeralParentDelivery = { parentSessionId, childSessionId, childTitle: run.title, messageId };
  return true;
}

/** The message has left the parent's mailbox, and with it the last use of the address. */
export function releaseEphemeralChildAddress(
  state: SubAgentState,
  parentSessionId: string,
  childSessionId: string,
  messageId: string,
): void {
  const run = runBetween(state, { parentSessionId, childSessionId });
  // Releasing with another message's id does nothing, which also makes a second release harmless.
  if (run?.ephemeralParentDelivery?.messageId !== messageId) return;
  delete run.ephemeralParentDelivery;
  // Set for good, so no further address is lent to this run.
  run.ephemeralFallbackConsumed = true;
}

export function resolveSubAgentAddress(
  state: SubAgentState,
  parentSessionId: string,
  childSessionId: string,
  messageId: string,
): SubAgentAddress | undefined {
  if (!isSafeSessionId(childSessionId)) return undefined;
  const child = state.sessions.load(childSessionId);
  // A stored record takes precedence over memory, and the parent named in it is returned even when
  // the caller gave a different one.
  if (child) {
    const { originSessionId, subAgentTitle } = child;
    if (originSessionId !== parentSessionId) log.warn('a2a address resolution observed a cross-origin child');
    return { parentSessionId: originSessionId, childSessionId, childTitle: subAgentTitle };
  }
  // A metadata file that exists but could not be loaded gives no address. Memory may answer only
  // where there is no file at all.
  if (state.sessions.store.hasSessionMetadataFile(childSessionId)) return undefined;
  const run = runBetween(state, { parentSessionId, childSessionId });
  const lent = run?.initialMetadataFailed && !run.ephemeralFallbackConsumed ? run.ephemeralParentDelivery : undefined;
  if (!lent?.childTitle || lent.messageId !== messageId) return undefined;
  return { parentSessionId, childSessionId, childTitle: lent.childTitle, ephemeralMessageId: messageId };
}

/** What the parent has asked about itself since is not told again. */
export async function peekParentMailbox(state: SubAgentState, parentSessionId: string): Promise<ParentMailboxEntry[]> {
  const { messageBus } = state.deps;
  if (!messageBus) return [];
  const entries = await messageBus.peekParentMailbox(parentSessionId);
  // The report must have been read and the message must be that report; other messages of the same
  // child stay visible.
  const isRead = ({ childSessionId, message }: ParentMailboxEntry) => {
    const run = runBetween(state, { parentSessionId, childSessionId });
    return run?.terminalReportRead === true && run.terminalReport?.messageId === message.messageId;
  };
  const read = entries.filter(isRead).map(({ id }) => id);
  if (read.length === 0) return entries;
  // A failed acknowledgement is only logged. The read entries are left out of the result all the
  // same, and the next look tries to acknowledge them again.
  try {
    await messageBus.acknowledgeParentMailbox(parentSessionId, read);
  } catch (error) {
    const failure = 'sub-agent completion mailbox acknowledgement failed for an already-read report';
    log.warn(`${failure}: %s`, errorMessageOf(error));
  }
  return entries.filter((entry) => !isRead(entry));
}

/**
 * Without a bus nothing can be acknowledged, and the count is 0.
 */
export const acknowledgeParentMailbox = async (
  { deps }: SubAgentState,
  parentSessionId: string,
  entryIds: readonly string[],
): Promise<number> => (await deps.messageBus?.acknowledgeParentMailbox(parentSessionId, entryIds)) ?? 0;
