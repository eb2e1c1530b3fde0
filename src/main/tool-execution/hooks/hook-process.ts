/*
 * Launches one hook command and wraps the child in a handle. The handle carries the pipes and a
 * promise that settles at the first exit or spawn error. `release` then ends what is left of the
 * child's process group and throws if the group outlives that.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { t } from '../../../i18n/runtime.ts';
import { spawnManagedChild, stopManagedChild } from '../../managed-children/managed-children.ts';
import { isProcessGroupAlive } from '../../managed-children/process-groups.ts';
import type { HeldHook, HookEnd } from './run-hook.ts';

export interface HookLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env: NodeJS.ProcessEnv;
}

/** Each script leads a process group of its own, by which everything that it leaves behind can be found and ended. */
export function startHookProcess({ command, args, cwd, env }: HookLaunch): HeldHook {
  if (process.platform === 'win32') {
    throw new CodedError('hook-confinement-unavailable', t('be_scriptHookRunner.confinementUnavailable'));
  }
  const managed = { label: 'tool:hook', killProcessGroup: true };
  // On POSIX `detached` makes the child the leader of a new group, so the group's id equals
  // `child.pid`, which `release` tests.
  const child = spawnManagedChild(command, args, { cwd, env, detached: true, stdio: 'pipe' }, managed);
  const completion = new Promise<HookEnd>((resolve, reject) => {
    // `exit` can come while descendants still hold the pipes open, so output may remain unread
    // when `completion` resolves.
    child.once('error', reject).once('exit', (exitCode, signal) => resolve({ exitCode, signal }));
  });
  completion.catch(() => undefined); // it may fail before anybody waits for it
  return {
    stdin: child.stdin!,
    stdout: child.stdout!,
    stderr: child.stderr!,
    completion,
    async release() {
      // A failed spawn leaves no pid, hence nothing to stop.
      if (child.pid === undefined) return;
      await stopManagedChild(child, 'the hook is over');
      if (isProcessGroupAlive(child.pid)) throw new Error(`process group ${child.pid} is still alive`);
    },
  };
}
