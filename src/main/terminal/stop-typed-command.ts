import type { TerminalRecord } from './terminal-record.ts';

const STOP_WAIT_MS = 5000;
const CTRL_C = '\x03';

/** Stops what an agent typed, and nothing else that may run there by then. */
export function stopTypedCommand(record: TerminalRecord): void {
  const { blocks, control, leaseTurn: turn } = record;
  const blockId = control?.typedBlock();
  if (!control?.revoke('stop') || blockId === undefined) return;
  const isRunning = () => blocks.promptState() === 'command-running' && blocks.openBlockId() === blockId;
  if (isRunning()) return record.write(CTRL_C);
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
      if (isRunning()) record.write(CTRL_C);
    }),
  );
}
