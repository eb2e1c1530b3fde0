import { CodedError } from '../../../shared/coded-error.ts';
import { createLogger } from '../../logging/logger.ts';

const log = createLogger('conversation');

// The turns of every conversation of this host, so that a shutdown can end them in order and wait for what they save.
interface RunningTurn {
  abort(reason: Error): void;
  settled: Promise<unknown>;
}

const running = new Set<RunningTurn>();

export function registerRunningTurn(turn: RunningTurn): void {
  running.add(turn);
  const remove = () => running.delete(turn);
  turn.settled.then(remove, remove);
}

export async function abortRunningTurns(timeoutMs: number): Promise<{ turns: number; settled: boolean }> {
  const turns = [...running];
  if (turns.length === 0) return { turns: 0, settled: true };
  for (const turn of turns) {
    try {
      turn.abort(new CodedError('host-shutdown', 'application shutdown'));
    } catch (error) {
      log.warn('running turn abort failed: %s', error);
    }
  }
  let timer: NodeJS.Timeout | undefined;
  // An ordinary timer: without it the process could end in the middle of the wait.
  const timeout = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, timeoutMs, false);
  });
  const all = Promise.allSettled(turns.map((turn) => turn.settled)).then(() => true as const);
  const settled = await Promise.race([all, timeout]);
  clearTimeout(timer);
  return { turns: turns.length, settled };
}
