/*
 * Types one approved command line into a terminal that belongs to the user, under a lease which
 * the terminal's control grants. Terminal, binding and turn are checked first; then admission
 * yields the lease, and its signal, joined with the caller's, can stop the typing. The same
 * liveness check guards each text write, the step before Enter and the Ctrl-C after an abort. Once
 * typing has been tried, the lease is abandoned whether that succeeded, was refused or threw.
 */
import type { HostTerminalTurnView } from '../conversation/turn/host-terminal-turn.ts';
import { createLogger } from '../logging/logger.ts';
import { bindHostDisclosure } from './host-disclosure.ts';
import { hostShellVerdict, readHostShellForeground } from './host-shell-reading.ts';
import type { ShellVerdict, VerifyOptions } from './shell-verdict.ts';
import type { TerminalRecord } from './terminal-record.ts';
import { typeAgentTerminalCommand, type TypingResult } from './type-command.ts';

const log = createLogger('terminal');

export async function verifyHostTerminalShell(
  { parts }: TerminalRecord,
  cwd: string,
  options?: VerifyOptions,
): Promise<ShellVerdict> {
  const reading = await readHostShellForeground(parts.pty.pid, options);
  return hostShellVerdict(reading, parts.pty.pid, parts.shellName, cwd);
}

export interface HostCommand {
  readonly tabId: string;
  readonly requestingSessionId: string;
  readonly turn: HostTerminalTurnView;
  readonly line: string;
  readonly expectedCwd: string;
  /** The terminal while it is open in the workspace. */
  readonly record: () => TerminalRecord | undefined;
  /** The conversation is still that of this terminal. */
  readonly bound: () => boolean;
  /**
   * Runs only after the shell verdict was ok, and again at each verification; its message becomes
   * that of the refusal.
   */
  readonly effectCheck: () => Promise<{ ok: true } | { ok: false; message: string }>;
  readonly signal?: AbortSignal;
}

/** Types into a terminal of the user, who can take it back at any moment with a key. */
export async function typeApprovedHostCommand(host: HostCommand): Promise<TypingResult> {
  const { tabId, requestingSessionId, turn, line, expectedCwd, signal } = host;
  const missing = `no running host terminal with tabId ${JSON.stringify(tabId)} in this window`;
  const record = host.record();
  const control = record?.control;
  if (!record || !control || !host.bound()) return { ok: false, reason: 'no-terminal', message: missing };
  if (!turn.isCurrent()) {
    return { ok: false, reason: 'aborted', message: 'the user turn that approved this command has ended' };
  }
  const admission = control.admit(requestingSessionId, turn.turnId, line, expectedCwd);
  if (!admission.ok) return { ok: false, reason: 'pending-input', message: admission.message };
  const { lease } = admission;
  record.leaseTurn = turn;
  const forgetTurn = turn.onEnd(() => control.endTurn(lease));
  lease.signal.addEventListener('abort', forgetTurn, { once: true });
  // Either signal stops the typing. They stay apart as well, because the last message depends on
  // which one fired.
  const effective = signal ? AbortSignal.any([signal, lease.signal]) : lease.signal;
  // Not a pure test: when the lease is still held but the binding or the turn is gone, it revokes
  // the lease itself. With another record or a lost lease there is nothing left to revoke.
  const isLive = (): boolean => {
    if (host.record() !== record || !control.holds(lease)) return false;
    if (host.bound() && turn.isCurrent()) return true;
    // A turn that is still current means that the binding was what failed; if both are gone, the
    // ended turn is given as the reason.
    control.revoke(turn.isCurrent() ? 'binding' : 'turn-ended');
    return false;
  };
  const write = (text: string) => {
    if (!effective.aborted && isLive()) record.write(text);
  };
  try {
    const result = await typeAgentTerminalCommand(
      {
        ...{ signal: effective, blocks: record.blocks, cols: record.cols, isLive, write, missing },
        verify: async (options) => {
          const verdict = await verifyHostTerminalShell(record, expectedCwd, options);
          if (!verdict.ok) return verdict;
          const effect = await host.effectCheck();
          return effect.ok ? verdict : { ok: false, reason: 'effect-refused', message: effect.message };
        },
        // Throwing here keeps Enter from being sent on a dead lease. The disclosure begins before
        // Enter, so it is already bound to the block when output starts.
        onBeforeEnter: (blockId) => {
          if (!isLive()) throw new Error('Host terminal agent lease ended before Enter.');
          control.beginDisclosure(lease, blockId, (sink) => bindHostDisclosure(record, control, lease, blockId, sink));
        },
        // Goes round write, which drops everything once the joined signal is aborted, and would
        // drop this Ctrl-C too.
        clearAfterAbort: () => {
          if (isLive()) record.write('\x03');
        },
      },
      line,
      () => log.info({ ...record.ref, chars: line.length }, 'terminal: typed an approved host command'),
    );
    // When the caller's signal is aborted as well, the result keeps its own message.
    const wasTakenBack = lease.signal.aborted && !signal?.aborted;
    if (result.ok || result.reason !== 'aborted' || !wasTakenBack) return result;
    return { ...result, message: 'the user took control of the terminal; nothing further was typed' };
  } finally {
    control.abandon(lease); // it is held on only while an entered command runs
  }
}
