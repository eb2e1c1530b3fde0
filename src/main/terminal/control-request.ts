/*
 * Applies a user's choice to the control of a terminal and answers with the state that results.
 * The state is read after the action, so the answer already reflects it.
 */
import type { TerminalControlAction, TerminalControlState } from '../../shared/terminal-session.ts';
import { stopTypedCommand } from './stop-typed-command.ts';
import type { TerminalRecord } from './terminal-record.ts';

type ControlAnswer = { ok: true; control: TerminalControlState } | { ok: false; error: string; message?: string };

/** What the user does about an agent in a terminal of theirs. */
export function terminalControlRequest(
  record: TerminalRecord | undefined,
  action: TerminalControlAction,
): ControlAnswer {
  const control = record?.control;
  // Covers both a missing record and a record without control.
  if (!control) return { ok: false, error: 'stale-terminal-session' };
  switch (action) {
    case 'get':
      break;
    case 'take-over':
      control.revoke('take-over');
      break;
    case 'stop':
      stopTypedCommand(record);
      break;
    case 'hand-back': {
      // The prompt's state decides whether control can go back, and also names the error if it
      // can't.
      const prompt = record.blocks.idlePromptState();
      const result = control.handBack(prompt === 'idle');
      if (result.ok) break;
      const { reason, message } = result;
      return { ok: false, error: reason === 'not-taken-over' ? reason : `hand-back-${prompt}`, message };
    }
  }
  return { ok: true, control: control.state() };
}
