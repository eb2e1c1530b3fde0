import { type ChildProcess, spawn } from 'node:child_process';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { createLogger } from '../../logging/logger.ts';

// On Linux the sandbox reaches our proxy over bridges, processes that the runtime starts and ends itself. A host that is
// killed can't end them any more: a small shell does it, whose input ends with the host.

const log = createLogger('sandbox');

const GUARD = `
trap '' HUP INT TERM
while IFS= read -r id; do ids="$ids $id"; done
[ -z "$ids" ] || kill $ids
`;

/** From before the first bridge starts until the last has ended in order. */
export function guardBridges(): Disposable {
  const guard = spawn('/bin/sh', ['-c', GUARD, 'qor-bridge-guard'], {
    detached: true,
    cwd: '/',
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  const failed = (error: Error) => log.warn('the bridges of the sandbox are not guarded: %s', error.message);
  guard.on('error', failed);
  guard.stdin.on('error', failed);
  guard.unref();
  (guard.stdin as { unref?: () => void }).unref?.();

  const bridges: ChildProcess[] = [];
  const onProcess = (message: unknown) => {
    const { process: child } = message as { process: ChildProcess };
    child.once('spawn', () => {
      if (!child.spawnargs.some((argument) => argument.startsWith('UNIX-LISTEN:'))) return;
      guard.stdin.write(`${child.pid}\n`);
      bridges.push(child);
    });
  };
  subscribe('child_process', onProcess);
  return {
    [Symbol.dispose]() {
      unsubscribe('child_process', onProcess);
      for (const bridge of bridges) bridge.kill(); // a runtime that was stopped while it started forgets them
      guard.kill('SIGKILL'); // at the end of its input it would end whoever has the numbers of the bridges by now
    },
  };
}
