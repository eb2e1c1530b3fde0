/*
 * Declares the messages, answers and three ports through which agents reach each other: child to
 * parent, child to parent or sibling, and parent to child. An expected failure comes back as an
 * answer with ok false and a reason, so callers test ok before they read anything else. Kept
 * messages are read with a peek and removed by a separate acknowledge, which returns a count that
 * the caller can compare with what it asked for.
 */
import type { ConversationLoop } from '../conversation-loop.ts';

// What sub-agents ask of the services that carry and keep messages between agents. Each may be absent; whoever needs it
// is then told so.

export interface AgentMessagePart {
  text?: string;
  /**
   * Fields other than text are unknown and must be narrowed before use.
   */
  [field: string]: unknown;
}

export interface AgentMessage {
  messageId: string;
  role: string;
  contextId: string;
  taskId: string;
  parts: AgentMessagePart[];
  metadata?: Record<string, unknown>;
}

export interface ParentDelivery {
  parentSessionId: string;
  childSessionId: string;
  message: AgentMessage;
}

export interface Dropped {
  ok: false;
  disposition: 'dropped';
  reason: string;
}

export type ParentDeliveryAnswer =
  | { ok: true; disposition: 'queued' | 'wake-requested' | 'mailbox'; messageId: string }
  | Dropped;

/**
 * Holds the whole delivery next to its formatted text, so a reader needs no second lookup.
 */
export interface ParentMailboxEntry extends ParentDelivery {
  id: string;
  childTitle: string;
  createdAt: string;
  formattedText: string;
  approvalLabel: string;
}

export interface ParentMessageBusPort {
  deliverToParent(delivery: ParentDelivery): Promise<ParentDeliveryAnswer>;
  peekParentMailbox(parentSessionId: string): Promise<ParentMailboxEntry[]>;
  acknowledgeParentMailbox(parentSessionId: string, entryIds: readonly string[]): Promise<number>;
}

export interface AgentSend {
  senderChildSessionId: string;
  /** "parent", or the session of another child of the same parent. */
  recipient: string;
  messageId: string;
  parts: AgentMessagePart[];
  waitForReply?: boolean;
  causalContext?: unknown;
}

/**
 * The disposition is a plain string here, so the compiler cannot check a switch over it for
 * completeness, as it can for ParentDeliveryAnswer.
 */
export type AgentSendAnswer =
  | { ok: true; disposition: string; messageId: string; canonicalMessage: AgentMessage }
  | Dropped;

/** Opaque: only the bus that staged it can deliver it or take it back. */
export type StagedQuestion = object;

export interface AgentSendDrop {
  senderChildSessionId: string;
  recipient: string;
  messageId: string;
  reason: string;
}

export interface AgentMailboxEntry {
  id: string;
  formattedText: string;
  approvalLabel: string;
}

export interface AgentMessageBusPort {
  send(send: AgentSend): Promise<AgentSendAnswer>;
  /**
   * Only the ok branch carries a stage, which is then either committed or rolled back. The child's
   * own wait is stored between staging and commit, so that a parent is not asked by a child that
   * is not waiting. Both branches carry the answer for the sender.
   */
  stageQuestion(
    send: AgentSend,
  ): Promise<{ ok: true; stage: StagedQuestion; result: AgentSendAnswer } | { ok: false; result: AgentSendAnswer }>;
  commitStagedQuestion(stage: StagedQuestion): Promise<{ ok: true } | Dropped>;
  rollbackStagedQuestion(stage: StagedQuestion): Promise<boolean>;
  cleanupTerminalRecipientMailbox(childSessionId: string): Promise<{ ok: boolean }>;
  peekRecipientMailbox(childSessionId: string): Promise<AgentMailboxEntry[]>;
  /**
   * Takes the entries themselves, while the other two mailboxes are acknowledged by id.
   */
  acknowledgeRecipientMailbox(childSessionId: string, entries: readonly AgentMailboxEntry[]): Promise<number>;
  auditToolDrop(drop: AgentSendDrop): void;
}

export interface ParentDirective {
  id: string;
  originSessionId: string;
  childSessionId: string;
  text: string;
}

export interface ParentDirectiveMailboxPort {
  /**
   * The caller gives no id. The returned entry has one, and it is needed to acknowledge the
   * directive later.
   */
  append(
    directive: Pick<ParentDirective, 'originSessionId' | 'childSessionId' | 'text'>,
  ): Promise<{ ok: true; entry: ParentDirective } | { ok: false; reason: string }>;
  peek(childSessionId: string, originSessionId: string): Promise<ParentDirective[]>;
  acknowledge(childSessionId: string, entryIds: readonly string[]): Promise<number>;
  discardForChild(childSessionId: string): Promise<number>;
}

export interface SubAgentAddress {
  parentSessionId: string;
  childSessionId: string;
  childTitle: string;
  ephemeralMessageId?: string;
}

export interface SubAgentSender {
  childSessionId: string;
  originSessionId: string;
  title: string;
  background: boolean;
  taskState: 'TASK_STATE_WORKING';
}

/**
 * On success one origin covers both sides, since differing origins are the cross-origin failure.
 * The recipient's loop is optional, so a caller must handle a peer without one.
 */
export type SubAgentPeerResolution =
  | {
      ok: true;
      originSessionId: string;
      sender: { childSessionId: string; title: string };
      recipient: { childSessionId: string; title: string; taskState: string; activeLoop?: ConversationLoop };
    }
  | { ok: false; reason: 'unknown-sender' | 'unknown-recipient' | 'cross-origin' };

/**
 * In directives.ts queued means that a running loop took the text, and mailbox that it is kept for
 * later. The messageId is the one used in the audit, not the id of the mailbox entry.
 */
export type DirectiveAnswer =
  | { ok: true; disposition: 'queued' | 'mailbox'; childSessionId: string; messageId: string }
  | { ok: false; reason: string };
