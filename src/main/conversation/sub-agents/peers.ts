/*
 * Answers who may exchange messages within one conversation, by combining the children running in
 * memory with the sessions on disk. Belonging together means having the same origin session; a
 * live turn counts for more than the stored task state. The three lookups only read, so they may
 * be called in any order.
 */
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { childTitle } from './clean-text.ts';
import type { SubAgentPeerResolution, SubAgentSender } from './message-ports.ts';
import { TRACKED_RUNS } from './run-table.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { isTerminalTaskState } from './task-states.ts';

// Who is who among the children of one conversation, for those that carry messages between them.

export function isSubAgentOriginActive(state: SubAgentState, originSessionId: string): boolean {
  if (originSessionId === '') return false;
  const { activeChildren, trackedRuns, sessions } = state;
  const isOurs = (child: { originSessionId?: string }) => child.originSessionId === originSessionId;
  // Memory is asked first, and stored sessions are read only if no live or tracked child settles
  // the matter. A stored child without a task state counts as unfinished. The listing is bounded,
  // so no more than that many sessions are considered.
  return (
    [...activeChildren.values()].some(isOurs) ||
    trackedRuns.ofOrigin(originSessionId).some(({ taskState }) => !isTerminalTaskState(taskState)) ||
    sessions.store
      .listSessions({ kind: 'subagent', originSessionId, limit: TRACKED_RUNS })
      .some(({ id }) => !isTerminalTaskState(sessions.load(id)?.subAgentTaskState))
  );
}

export function resolveSubAgentSender(
  { activeChildren, sessions }: SubAgentState,
  childSessionId: string,
): SubAgentSender | undefined {
  const child = activeChildren.get(childSessionId);
  // The disk is read only for a child in the middle of a turn; an idle child cannot be a sender.
  const stored = child?.loop.hasActiveTurn() ? sessions.load(childSessionId) : undefined;
  // Memory and disk must name the same parent, otherwise the sender is treated as unknown.
  if (!child || !stored || stored.originSessionId !== child.originSessionId) return undefined;
  return {
    childSessionId,
    originSessionId: child.originSessionId,
    title: childTitle(stored.subAgentTitle),
    background: child.background,
    taskState: 'TASK_STATE_WORKING',
  };
}

export function resolveSubAgentPeer(
  { activeChildren, sessions }: SubAgentState,
  senderId: string,
  recipientId: string,
): SubAgentPeerResolution {
  // Both ids are checked before either is used to load a session, and the sender's fault is
  // reported before the recipient's.
  if (!isSafeSessionId(senderId)) return { ok: false, reason: 'unknown-sender' };
  if (!isSafeSessionId(recipientId)) return { ok: false, reason: 'unknown-recipient' };
  const sender = sessions.load(senderId);
  const recipient = sessions.load(recipientId);
  if (!sender) return { ok: false, reason: 'unknown-sender' };
  if (!recipient) return { ok: false, reason: 'unknown-recipient' };
  // A child stored without a state has been accepted but has not reported yet, hence submitted.
  const { originSessionId, subAgentTaskState = 'TASK_STATE_SUBMITTED' } = recipient;
  if (sender.originSessionId !== originSessionId) return { ok: false, reason: 'cross-origin' };
  const active = activeChildren.get(recipientId);
  // A running turn overrides the stored state, which may lag behind. The loop is handed out only
  // in this case, so a caller that finds one can reach the recipient directly.
  const isWorking = active?.originSessionId === originSessionId && active.loop.hasActiveTurn();
  return {
    ok: true,
    originSessionId,
    sender: { childSessionId: senderId, title: childTitle(sender.subAgentTitle) },
    recipient: {
      childSessionId: recipientId,
      title: childTitle(recipient.subAgentTitle),
      ...(isWorking ? { taskState: 'TASK_STATE_WORKING', activeLoop: active.loop } : { taskState: subAgentTaskState }),
    },
  };
}
