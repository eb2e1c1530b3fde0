/*
 * Moves a conversation loop from one session to another: to a fresh one, a stored one or one for a
 * routine. Each of these switches runs under a transition lease, taken by withLease or handed in
 * by a caller that already holds one. The order matters: the outgoing history goes to the store
 * first, then leaveSession winds the session down, and only then do the loop's id, state, project
 * and tracer change. Loading does all that can refuse before it leaves the current session, so a
 * refused load keeps the conversation where it was.
 */
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { createSessionId, isSafeSessionId } from '../../sessions/session-folders.ts';
import { latestCompactNum } from '../../sessions/snapshots.ts';
import { prependSummaryPreamble } from '../compaction/summary-preamble.ts';
import type { ProjectOptions, SessionResumeResult, SessionTransitionLease } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { projectRequestInputTokens } from '../history/request-estimate.ts';
import { repairToolHistory } from '../history/tool-history-repair.ts';
import type { SessionKind } from '../loop-state.ts';
import { leaveTurnJournal } from '../turn/turn-journal.ts';
import { contextTokensOf } from './context-tokens.ts';
import { bindProject } from './project-binding.ts';

const log = createLogger('conversation');

// A conversation holds one session at a time. What it leaves is saved from a copy, so that nothing that the next session
// does to the history can reach it.

/** For a conversation that has just been built: there is no session to leave, so no lease is asked for. */
export function initializeConversation(loop: ConversationLoop, kind: SessionKind, project: ProjectOptions = {}): void {
  // The order here is the same as in turnTo: identity, state, project, tracer.
  loop.replaceSessionIdentity(createSessionId());
  loop.sessionKind = kind;
  loop.resetSessionState();
  // Not awaited, because this function is synchronous; turnTo does wait for the same reset.
  void loop.resetSessionModelOverride();
  bindProject(loop, project);
  loop.rebindTracer();
}

export async function newConversation(
  loop: ConversationLoop,
  kind: SessionKind = 'main',
  project: ProjectOptions = {},
  lease?: SessionTransitionLease,
): Promise<void> {
  await withLease(loop, 'new-conversation', lease, async (own) => {
    // Must come first: the save reads the loop's id and history at the moment of the call, and
    // initializeConversation replaces that id.
    saveInBackground(loop, 'newConversation saveSession failed: %s');
    await leaveSession(loop, own, 'new-conversation');
    loop.deps.skillOverlay?.clear(own.sessionId);
    initializeConversation(loop, kind, project);
  });
}

export async function loadSession(
  loop: ConversationLoop,
  sessionId: string,
  lease?: SessionTransitionLease,
): Promise<boolean> {
  return withLease(loop, 'load-session', lease, async (own) => {
    // Checked before the id reaches the store or the loop, so a bad one changes nothing.
    if (!isSafeSessionId(sessionId)) {
      log.warn({ sessionId }, 'loadSession rejected unsafe sessionId');
      return false;
    }
    if (loop.deps.sessionHeldElsewhere?.(sessionId)) {
      log.warn('loadSession refused: session open in another conversation loop');
      return false;
    }
    // Set only while the load is under way; the finally clears it on success, refusal and error
    // alike.
    loop.sessionLoadTarget = sessionId;
    try {
      return await turnTo(loop, sessionId, own);
    } finally {
      loop.sessionLoadTarget = null;
    }
  });
}

async function turnTo(loop: ConversationLoop, sessionId: string, lease: SessionTransitionLease): Promise<boolean> {
  const store = loop.deps.memoryManager?.sessions;
  if (!store) return false;
  // Starts before the wait below, while the loop still carries the id of the session being left.
  saveInBackground(loop, 'loadSession saveSession failed: %s');
  await store.whenSaved(sessionId); // it may have been left a moment ago
  const stored = store.loadSession(sessionId);
  // Nothing has been left yet, so an unknown session costs the user nothing but a false.
  if (!stored) return false;
  const { messages, removedMessages, removedToolCalls } = repairToolHistory(stored);
  if (removedMessages + removedToolCalls > 0) {
    const counts = `removedMessages=${removedMessages}, removedToolCalls=${removedToolCalls}`;
    log.info(`loadSession: repaired invalid tool history for ${sessionId} (${counts})`);
    // Saved under the requested id, not the loop's, which still names the old session. The rows go
    // out before the summary preamble is added.
    save(loop, sessionId, messages, 'loadSession repair saveSession failed: %s');
  }
  // From here on there is no way back to the old session; every return of false lies above.
  await leaveSession(loop, lease, 'load-session');

  // Without metadata the session counts as a main one with no routine and compact number 0.
  const metadata = store.loadSessionMetadata(sessionId) ?? {};
  loop.replaceSessionIdentity(sessionId);
  loop.resetSessionState();
  // These fields are filled after the reset, which would otherwise be free to wipe them.
  loop.sessionSource = 'resume';
  loop.sessionKind = metadata.sessionKind ?? 'main';
  loop.sessionRoutineId = metadata.routineId ?? null;
  loop.sessionRoutineTitle = metadata.routineTitle ?? null;
  loop.compactNum = latestCompactNum(metadata.checkpoints) ?? 0;
  // Counted on the repaired messages, without the preamble that the next call may put in front.
  loop.lastContextInputTokens = contextTokensOf(messages);
  loop.history.restore(
    prependSummaryPreamble(messages, {
      summary: metadata.summaryPreamble,
      compactNum: metadata.branchedFromCompactNum ?? 0,
      createdAt: metadata.branchedAt,
    }),
  );
  // A stored project counts only if it has a root; otherwise the default project is bound, or an
  // empty one if there is none.
  bindProject(loop, metadata.projectRoot ? metadata : (loop.deps.getDefaultProject?.() ?? {}));
  loop.rebindTracer();
  await loop.resetSessionModelOverride();
  return true;
}

export async function resumeSession(
  loop: ConversationLoop,
  sessionId: string,
  lease?: SessionTransitionLease,
): Promise<SessionResumeResult> {
  const ok = await loadSession(loop, sessionId, lease);
  if (ok) {
    // The prompt and tool schemas are left empty so that the estimate covers the messages alone.
    // It becomes the starting input usage of the resumed session, with output at 0.
    const history = { systemPrompt: '', messages: loop.history.getMessages(), toolSchemas: [] };
    const { messageTokens } = projectRequestInputTokens(history, { vendor: loop.getVendor() });
    loop.cumulativeUsage = { inputTokens: messageTokens, outputTokens: 0 };
  }
  return { ok, compacted: false, compactedAt: null, removedMessageCount: 0 };
}

export async function startRoutineConversation(
  loop: ConversationLoop,
  routineId: string,
  routineTitle: string,
  routineFiredAt?: string,
  lease?: SessionTransitionLease,
): Promise<string> {
  return withLease(loop, 'routine-conversation', lease, async (own) => {
    // Read before the switch, so that the routine runs in the project the conversation was in.
    const project = loop.getSessionProjectContext();
    // Passing the lease on makes the inner withLease run directly instead of asking for a second
    // transition.
    await newConversation(loop, 'routine', project, own);
    // Kept in a local, so both writes and the returned id name this run even if the loop's id
    // changes during an await.
    const { sessionId } = loop;
    loop.sessionRoutineId = routineId;
    loop.sessionRoutineTitle = routineTitle;
    // The run is listed from its start, whatever becomes of its first turn.
    const store = loop.deps.memoryManager?.sessions;
    // Unlike save, these writes are awaited and their failure reaches the caller.
    await store?.saveSession(sessionId, []);
    await store?.saveSessionMetadata(sessionId, {
      sessionKind: 'routine',
      routineId,
      routineTitle,
      ...(routineFiredAt && { routineFiredAt }),
      ...loop.getSessionProjectContext(),
    });
    return sessionId;
  });
}

export const listSessions = ({ deps }: ConversationLoop, limit?: number) =>
  deps.memoryManager?.sessions.listSessions({ limit }) ?? [];

async function withLease<T>(
  loop: ConversationLoop,
  reason: string,
  lease: SessionTransitionLease | undefined,
  work: (lease: SessionTransitionLease) => Promise<T>,
): Promise<T> {
  if (!lease) return loop.runSessionTransition(reason, work);
  // A lease that is handed in is checked before any work is done under it.
  loop.assertSessionTransitionLease(lease);
  return work(lease);
}

/** Nothing of the old session runs on, and its hooks hear that it has ended. */
async function leaveSession(
  loop: ConversationLoop,
  lease: SessionTransitionLease,
  reason: 'new-conversation' | 'load-session',
): Promise<void> {
  // Both values are taken before the cleanup, so that the event at the end describes the session
  // as it was.
  const { sessionStartFiredFor: startedSession } = loop;
  const sessionMeta = loop.sessionMetaForLifecycle();
  await loop.cleanupSession(lease);
  leaveTurnJournal(loop.history);
  // A session whose start was never announced gets no end event. The event is not awaited, so
  // hooks do not hold up the switch.
  if (startedSession !== null) void loop.fireLifecycleEvent('SessionEnd', { reason, sessionMeta }, startedSession);
}

function saveInBackground(loop: ConversationLoop, failure: string): void {
  // An empty history is not written, so a conversation nobody used leaves no rows behind.
  if (loop.history.length > 0) save(loop, loop.sessionId, loop.history.getMessages(), failure);
}

function save({ deps }: ConversationLoop, sessionId: string, rows: ChatMessage[], failure: string): void {
  // A failed save is logged and never stops a switch. Without a memory manager the whole chain is
  // skipped, the catch included.
  deps.memoryManager?.sessions.saveSession(sessionId, rows).catch((error: unknown) => log.warn(failure, error));
}
