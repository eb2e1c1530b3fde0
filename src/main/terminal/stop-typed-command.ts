import { setTimeout as delay } from 'node:timers/promises';
import { createLogger } from '../logging/logger.ts';
import { isStartingProgram } from './host-shell-reading.ts';
import type { TerminalRecord } from './terminal-record.ts';

const STOP_WAIT_MS = 5000;
const LOOK_MS = 50;
const CTRL_C = '\x03';

const log = createLogger('terminal');

/** Stops what an agent typed, and nothing else that may run there by then. */
export function stopTypedCommand(record: TerminalRecord): void {
  const { blocks, control, leaseTurn: turn } = record;
  const blockId = control?.typedBlock();
  if (!control?.revoke('stop') || blockId === undefined) return;
  if (blocks.openBlockId() === blockId) return void interruptCommand(record, blockId);
  if (blocks.get(blockId) || !turn?.isCurrent()) return;

  // Enter was pressed, but the shell has not begun yet: the command is stopped as soon as it does.
  const [inputs, prompts] = [blocks.userInputGeneration(), blocks.promptEndCount()];
  const releases: (() => void)[] = [];
  const end = () => {
    for (const release of releases.splice(0)) release();
  };
  const timer = setTimeout(end, STOP_WAIT_MS).unref();
  releases.push(
    () => clearTimeout(timer),
    control.onChange(end),
    turn.onEnd(end),
    blocks.subscribe(() => {
      const hasMoved = blocks.userInputGeneration() !== inputs || blocks.promptEndCount() !== prompts;
      if (record.exited || record.closing || hasMoved) return end();
      if (!blocks.get(blockId)) return;
      end();
      void interruptCommand(record, blockId);
    }),
  );
}

/**
 * Presses Ctrl+C for a command. A shell reports it before it starts its program, and what comes in between is lost: the
 * program gets one of its own then, and only then, since a second one can cut short an orderly end.
 */
export async function interruptCommand(record: TerminalRecord, blockId: number): Promise<void> {
  const { blocks, parts } = record;
  const inputs = blocks.userInputGeneration();
  const isOurs = () =>
    blocks.openBlockId() === blockId && blocks.userInputGeneration() === inputs && !record.exited && !record.closing;
  const isStarting = () => isStartingProgram(parts.pty.pid).catch(() => false);

  const deadline = Date.now() + STOP_WAIT_MS;
  let wasStarting = await isStarting();
  if (isOurs()) record.write(CTRL_C);
  while (wasStarting && isOurs()) {
    if (Date.now() > deadline) {
      log.warn(record.ref, 'terminal: the command goes on after Ctrl+C; the user has the terminal');
      return;
    }
    await delay(LOOK_MS);
    wasStarting = await isStarting();
    if (!wasStarting && isOurs()) record.write(CTRL_C);
  }
}
