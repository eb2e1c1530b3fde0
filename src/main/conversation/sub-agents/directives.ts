/*
 * Delivers text from a parent or from the user to a child, and answers with where it went or why
 * it was refused. Both senders have their text cleaned, fenced and limited by the same function,
 * and queue it in the loop of a running child. A parent's message is also stored in a mailbox
 * before it is queued, so it can outlast the turn, while a host directive exists only in the
 * queue. Every outcome, including later ones reported by the loop, is audited under one message
 * id.
 */
import { parseWorkBoardOriginSessionId } from '../../../shared/session-ids.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { GuidanceDisposition, GuidanceOptions } from '../contracts.ts';
import { fenced } from '../prompt/fence.ts';
import { cleanText } from './clean-text.ts';
import type { ActiveChild } from './contracts.ts';
import type { DirectiveAnswer, ParentDirectiveMailboxPort } from './message-ports.ts';
import { newMessageId } from './parent-messages.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { isTerminalTaskState } from './task-states.ts';

// What a running child is told by those who started it. It hears it between two rounds; a child that waits hears it when
// it goes on.

const RECEIVED_CHARS = 4_000;
/**
 * Applies to the text with its fence, whereas RECEIVED_CHARS applies to the raw value.
 */
const FRAMED_CHARS = 8_000;

const FROM_PARENT = {
  tag: 'parent-directive',
  lines: ['The conversation that started you sends this. Where it differs from your task, follow it.'],
};
const FROM_HOST = {
  tag: 'host-directive',
  lines: ['The user sends this while you work. Where it differs from your task, follow it.'],
};

type Framed = { ok: true; text: string } | { ok: false; reason: string };

/**
 * Length is tested before cleaning, so 4,001 characters are refused even if cleaning would have
 * shortened them, and 4,000 go on. Text that is empty once cleaned is refused as well.
 */
function frame(value: unknown, fence: typeof FROM_PARENT): Framed {
  if (typeof value !== 'string' || value.length > RECEIVED_CHARS) return { ok: false, reason: 'message-too-long' };
  const cleaned = cleanText(value);
  if (cleaned === '') return { ok: false, reason: 'invalid-message' };
  const text = fenced(fence, cleaned);
  return text.length > FRAMED_CHARS ? { ok: false, reason: 'message-too-long' } : { ok: true, text };
}

/**
 * Being in the table is not enough: the child must belong to this origin and have a turn under
 * way. Otherwise the caller treats it as not running.
 */
const runningChildOf = ({ activeChildren }: SubAgentState, originSessionId: string, childSessionId: string) => {
  const child = activeChildren.get(childSessionId);
  return child?.originSessionId === originSessionId && child.loop.hasActiveTurn() ? child : undefined;
};

export async function deliverParentMessageToChild(
  state: SubAgentState,
  originSessionId: string,
  childSessionId: string,
  value: unknown,
): Promise<DirectiveAnswer> {
  const messageId = newMessageId();
  const note = noteOutcomes(state, originSessionId, childSessionId, messageId);
  const refuse = (reason: string): DirectiveAnswer => {
    note(`dropped:${reason}`);
    return { ok: false, reason };
  };
  // Who may write to whom is settled first, so an unrelated sender learns nothing about the text
  // limits or the mailbox.
  const unknown = whyUnreachable(state, originSessionId, childSessionId);
  if (unknown) return refuse(unknown);
  const framed = frame(value, FROM_PARENT);
  if (!framed.ok) return refuse(framed.reason);
  const mailbox = state.deps.parentDirectiveMailbox;
  if (!mailbox) return refuse('mailbox-unavailable');
  // A child that is not running is still accepted if it can be resumed; whyNotWaiting decides that
  // before anything is stored.
  const child = runningChildOf(state, originSessionId, childSessionId);
  const unready = child ? undefined : whyNotWaiting(state, originSessionId, childSessionId);
  if (unready) return refuse(unready);

  const { text } = framed;
  // Stored before it is queued: if the turn ends before the loop takes the text, the entry is
  // still there. A rejected append becomes an ordinary refusal.
  const stored = await mailbox
    .append({ originSessionId, childSessionId, text })
    .catch(() => ({ ok: false as const, reason: 'storage-failed' }));
  if (!stored.ok) return refuse(stored.reason);
  const answer = (disposition: 'queued' | 'mailbox', outcome: string = disposition): DirectiveAnswer => {
    note(outcome);
    return { ok: true, disposition, childSessionId, messageId };
  };
  if (!child) return answer('mailbox');

  const acknowledge = () => isRemoved(mailbox, childSessionId, stored.entry.id);
  // Once the text is injected its entry is removed, so that it does not stay in the mailbox as
  // undelivered. When the loop drops it, the entry is left in place, which is why that outcome is
  // noted as deferred and not as dropped.
  const disposition = child.loop.queueGuidanceWithDisposition(text, {
    onInjected: () => void acknowledge().then((isGone) => note(isGone ? 'injected' : 'ack-failed')),
    onDropped: (reason) => note(`deferred:${reason}`),
  });
  if (disposition === 'queued') return answer('queued');
  // The child may have come to a question between the two looks at it.
  if (disposition !== 'queue-full' && state.sessions.isResumable(childSessionId)) {
    return answer('mailbox', `mailbox:${disposition}`);
  }
  // A refused message must not reach the child later, so its entry is taken out before the refusal
  // is returned. If that fails, the sender gets storage-failed in place of the queue's own reason.
  if (!(await acknowledge())) return refuse('storage-failed');
  return refuse(disposition === 'queue-full' ? 'pending-cap' : 'recipient-unavailable');
}

/**
 * Returns undefined when the child may be addressed. Both ids are checked before any metadata is
 * loaded with them. An origin that is itself a stored child may not send, and a child that exists
 * under another origin gives cross-origin, while one that cannot be loaded gives
 * unknown-recipient.
 */
function whyUnreachable({ sessions }: SubAgentState, originSessionId: string, childSessionId: string) {
  if (!isSafeSessionId(originSessionId) || !isSafeSessionId(childSessionId)) return 'unknown-recipient';
  if (originSessionId === childSessionId) return 'self-send';
  if (sessions.load(originSessionId)) return 'nested-parent';
  if (sessions.isPersistedSpawnOfOrigin(originSessionId, childSessionId)) return undefined;
  return sessions.load(childSessionId) ? 'cross-origin' : 'unknown-recipient';
}

/**
 * Asked only when no turn of the child is running. The order picks the reason: a finished child is
 * terminal-recipient, even if it is still in the active table, and one that is active between
 * turns is recipient-unavailable. Only then does it matter whether it can be resumed.
 */
function whyNotWaiting({ sessions, activeChildren }: SubAgentState, originSessionId: string, childSessionId: string) {
  if (isTerminalTaskState(sessions.load(childSessionId)?.subAgentTaskState)) return 'terminal-recipient';
  if (activeChildren.get(childSessionId)?.originSessionId === originSessionId) return 'recipient-unavailable';
  return sessions.isResumable(childSessionId) ? undefined : 'child-not-resumable';
}

async function isRemoved(
  mailbox: ParentDirectiveMailboxPort,
  childSessionId: string,
  entryId: string,
): Promise<boolean> {
  try {
    // One id is passed, so a count of 1 means that the entry is gone. A count of 0 and a thrown
    // error both give false, so callers need no catch.
    return (await mailbox.acknowledge(childSessionId, [entryId])) === 1;
  } catch {
    return false;
  }
}

/** Steers a child that works on an item of the work board. It is not kept: the board shows whether it arrived. */
export function queueHostDirectiveToWorkBoardChild(
  state: SubAgentState,
  originSessionId: string,
  childSessionId: string,
  value: unknown,
  callbacks: Pick<GuidanceOptions, 'onInjected' | 'onDropped'> = {},
): DirectiveAnswer {
  const messageId = newMessageId();
  const note = noteOutcomes(state, originSessionId, childSessionId, messageId);
  const refuse = (reason: string): DirectiveAnswer => {
    note(`dropped:${reason}`);
    return { ok: false, reason };
  };
  // The origin here has to parse as a work board's, which ordinary conversations do not pass.
  if (parseWorkBoardOriginSessionId(originSessionId) === null || !isSafeSessionId(childSessionId)) {
    return refuse('unknown-recipient');
  }
  const framed = frame(value, FROM_HOST);
  if (!framed.ok) return refuse(framed.reason);
  const child: ActiveChild | undefined = runningChildOf(state, originSessionId, childSessionId);
  // With no running child the disposition is undefined, and the refusal below reads
  // recipient-unavailable.
  const disposition: GuidanceDisposition | undefined = child?.loop.queueGuidanceWithDisposition(framed.text, {
    onInjected() {
      note('injected');
      callbacks.onInjected?.();
    },
    onDropped(reason) {
      note(`deferred:${reason}`);
      callbacks.onDropped?.(reason);
    },
  });
  if (disposition !== 'queued') return refuse(disposition === 'queue-full' ? 'pending-cap' : 'recipient-unavailable');
  note('queued');
  return { ok: true, disposition: 'queued', childSessionId, messageId };
}

/**
 * Matches by prefix, so an outcome such as mailbox: followed by a detail is logged as info too.
 * Those starting with dropped or deferred, and ack-failed, are warnings.
 */
const INFORMATION = /^(?:queued|mailbox|injected)/;

/**
 * Takes ids that may not have been checked yet, since refusals for bad ids are audited as well. An
 * unsafe child id is written as the word invalid.
 */
function noteOutcomes(state: SubAgentState, originSessionId: unknown, childSessionId: unknown, messageId: string) {
  const named = (id: unknown) => (isSafeSessionId(id) ? id : 'invalid');
  const session = typeof originSessionId === 'string' && originSessionId !== '' ? originSessionId : 'unknown';
  return (outcome: string) =>
    state.audit(
      session,
      INFORMATION.test(outcome) ? 'info' : 'warn',
      `a2a:parent-directive:${outcome}:child=${named(childSessionId)}:message=${messageId}`,
    );
}
