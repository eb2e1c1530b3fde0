/*
 * Kills a process together with what it started, in a blocking form and in an awaited form for
 * Windows. The blocking form signals a whole process group if it is given one, runs taskkill on
 * Windows, and otherwise signals the descendants one by one and the child last. The awaited form
 * runs taskkill at most twice and looks between the runs whether the child has ended. If taskkill
 * does not do the work, both fall back to killing the child alone.
 */
import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { win32 } from 'node:path';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import { createLogger } from '../logging/logger.ts';
import { listDescendants } from './process-groups.ts';

// Killing a child with all that it started. POSIX kills at once; Windows needs taskkill, which can take seconds.
const log = createLogger('managed-child');

export type ManagedChild = Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode' | 'kill'> &
  Partial<Pick<ChildProcess, 'once' | 'off' | 'spawnfile'>>;

/**
 * Node fills one of the two fields when it handles the exit, so a process that has just died can
 * still count as live for a moment.
 */
export const isLive = (child: ManagedChild): boolean => child.exitCode === null && child.signalCode === null;

// taskkill's answer for a process that does not exist.
const NO_SUCH_PROCESS = 128;

/**
 * process.kill is not among these, so the POSIX branches signal real processes whatever is passed
 * here.
 */
export interface KillTools {
  readonly platform: NodeJS.Platform;
  readonly spawn: typeof spawn;
  readonly spawnSync: typeof spawnSync;
}

export const systemKillTools: KillTools = { platform: process.platform, spawn, spawnSync };

// By its full path: the search path may hold something else of that name.
const taskkill = (): string => win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');
const taskkillArguments = (pid: number): string[] => ['/PID', String(pid), '/T', '/F'];

export function killChildTree(
  child: ManagedChild,
  killProcessGroup: boolean,
  processGroupId: number | undefined,
  budgetMs: number = TOOL_TIMEOUT_POLICY.windowsProcessTreeKillMs,
  tools: KillTools = systemKillTools,
): void {
  const windows = tools.platform === 'win32';
  if (!windows && killProcessGroup && processGroupId !== undefined) {
    // A negative pid addresses the group. This throws when the group is gone (ESRCH) or may not be
    // signalled (EPERM), and the caller has to tell these apart by the code.
    process.kill(-processGroupId, 'SIGKILL');
    return;
  }
  const { pid } = child;
  // A child that failed to start has no pid, so there is no tree to look for.
  if (!pid || pid <= 0) {
    child.kill('SIGKILL');
    return;
  }
  if (windows) {
    const started = performance.now();
    const run = tools.spawnSync(taskkill(), taskkillArguments(pid), {
      stdio: 'ignore',
      windowsHide: true,
      timeout: budgetMs,
    });
    if (run.status === 0) return;
    log.warn(
      {
        pid,
        exitCode: run.status,
        signal: run.signal,
        elapsedMs: Math.round(performance.now() - started),
        budgetExceeded: (run.error as NodeJS.ErrnoException | undefined)?.code === 'ETIMEDOUT',
      },
      'managed-child: synchronous taskkill /T /F failed',
    );
    // The blocking call let no exit event in, so this still sees the state from before taskkill
    // ran.
    if (isLive(child)) child.kill('SIGKILL');
    return;
  }
  // Listed before the child is killed: the children of a dead process get another parent and could
  // no longer be found from this pid.
  for (const descendant of listDescendants(pid, TOOL_TIMEOUT_POLICY.processTreeKillMs).reverse()) {
    try {
      process.kill(descendant, 'SIGKILL');
    } catch {
      // It ended by itself.
    }
  }
  child.kill('SIGKILL');
}

interface TaskkillRun {
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly elapsedMs: number;
  readonly budgetExceeded: boolean;
  readonly targetGone: boolean;
}

function taskkillTree(child: ManagedChild, pid: number, tools: KillTools): Promise<TaskkillRun> {
  const started = performance.now();
  return new Promise((resolve) => {
    const end = (exitCode: number | null, signal: NodeJS.Signals | null, budgetExceeded = false) => {
      clearTimeout(watchdog);
      resolve({
        exitCode,
        signal,
        elapsedMs: Math.round(performance.now() - started),
        budgetExceeded,
        targetGone: budgetExceeded && !isLive(child),
      });
    };
    const run = tools.spawn(taskkill(), taskkillArguments(pid), { stdio: 'ignore', windowsHide: true });
    const watchdog = setTimeout(() => {
      // Answered before taskkill is killed: the exit event that follows calls end again, but a
      // promise settles once, so budgetExceeded stays true.
      end(null, 'SIGKILL', true);
      run.kill('SIGKILL');
    }, TOOL_TIMEOUT_POLICY.windowsProcessTreeKillMs);
    // A taskkill that could not be started gives a null exit code, which the caller counts as a
    // failed attempt.
    run.once('error', () => end(null, null));
    run.once('exit', (code, signal) => end(code, signal));
  });
}

// One retry, because taskkill fails when the tree changes under it.
export async function killTreeOnWindows(child: ManagedChild, pid: number, tools: KillTools): Promise<void> {
  for (let attempt = 1; attempt <= 2 && isLive(child); attempt += 1) {
    const run = await taskkillTree(child, pid, tools);
    if (run.targetGone) {
      log.info({ pid }, 'managed-child: taskkill watchdog expired after the target exited');
      break;
    }
    if (run.exitCode === 0 || run.exitCode === NO_SUCH_PROCESS) break;
    log.warn({ pid, attempt, ...run }, 'managed-child: taskkill /T /F failed');
  }
  // Also reached after exit code 0, if the child's own exit event has not arrived yet.
  if (isLive(child)) child.kill('SIGKILL');
}
