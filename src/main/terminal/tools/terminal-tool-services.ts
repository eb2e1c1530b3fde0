import type { TerminalSessionRef } from '../../../shared/terminal-session.ts';
import type { ConversationTerminals } from '../conversation-terminals.ts';
import type { TerminalManager } from '../terminal-manager.ts';
import type { TerminalRecord } from '../terminal-record.ts';

export interface CommandMismatch extends TerminalSessionRef {
  readonly sessionId: string;
  readonly approvedSha256: string;
  readonly ranSha256: string;
}

export interface TerminalToolServices {
  readonly manager: TerminalManager;
  readonly conversations: ConversationTerminals;
  /** The window that shows the conversation; that of its parent for a sub-agent. */
  readonly windowOf: (sessionId: string) => number | undefined;
  /** The terminal that the conversation belongs to, when it is the chat of one. */
  readonly boundTerminal: (sessionId: string) => string | undefined;
  /** Another command ran than the approved one. */
  readonly auditMismatch: (mismatch: CommandMismatch) => void;
}

/** A terminal of the user in which an agent may be allowed to type: one that is open in the workspace. */
export function workspaceTerminal(
  { manager }: Pick<TerminalToolServices, 'manager'>,
  tabId: string,
  windowId: number,
): TerminalRecord | undefined {
  const record = manager.recordOfTab({ tabId, lane: 'manual' }, windowId);
  return record && manager.placement(windowId, tabId) === 'workspace'
    ? manager.liveRecord(record.ref, windowId)
    : undefined;
}
