/*
 * Keeps an entry for each registered child and ends child and process group on request or at
 * shutdown. Exit events, kills and a poll of the group all lead to the same check, which drops an
 * entry once nothing of it lives. On POSIX a group is also announced to the reaper for as long as
 * its entry lasts, while on Windows a kill is a pending promise that callers share. A drain or a
 * sweep seals the registry: admission then throws, and a live child that is registered late is
 * killed. The functions exported at the end all work on one shared registry.
 */
import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { CodedError } from '../../shared/coded-error.ts';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import { createLogger } from '../logging/logger.ts';
import {
  isLive,
  killChildTree,
  killTreeOnWindows,
  systemKillTools,
  type KillTools,
  type ManagedChild,
} from './kill-tree.ts';
import { ProcessGroupReaper } from './process-group-reaper.ts';
import { isProcessGroupAlive, leadsProcessGroup } from './process-groups.ts';

// Every child process that must not outlive the host. An entry ends when the child and the group it leads are gone:
// a shell that exits may leave a server behind, and that is still ours to end.
const log = createLogger('managed-child');

/**
 * Limits the polling that follows the kills. Pending Windows kills are awaited before it starts
 * and are bounded by the taskkill watchdog instead.
 */
const DRAIN_DEADLINE_MS = 1000;
const DRAIN_POLL_MS = 10;

export interface ManagedChildOptions {
  // An area and a role, as in "tool:bash". It is all that the log says about the child.
  readonly label?: string;
  /**
   * Without a processGroupId this claims the child's own pid as the group, which holds only for a
   * child that was spawned detached.
   */
  readonly killProcessGroup?: boolean;
  /**
   * Ignored unless it equals the child's pid.
   */
  readonly processGroupId?: number;
}

interface Entry {
  readonly child: ManagedChild;
  readonly label: string;
  readonly killProcessGroup: boolean;
  /**
   * Set only on POSIX, and only if the child led this group when it was registered. Group kills
   * and liveness checks rely on that, because the id is used as a negative pid.
   */
  readonly processGroupId: number | undefined;
  readonly dispose: () => void;
  /**
   * The timer that polls a group which is still alive, at most one for an entry.
   */
  retention: NodeJS.Timeout | undefined;
}

export interface DrainResult {
  /**
   * Includes entries whose target was already gone when the signal was sent. An entry can count
   * here and as unresolved, if it was signalled but did not end in time.
   */
  readonly killedCount: number;
  readonly unresolvedCount: number;
}

export interface ManagedChildrenNeeds {
  readonly tools?: KillTools;
  readonly reaper?: Pick<ProcessGroupReaper, 'retain' | 'release' | 'shutdown'>;
}

const errorCode = (error: unknown): string | undefined => (error as NodeJS.ErrnoException | undefined)?.code;

export class ManagedChildren {
  readonly #tools: KillTools;
  readonly #reaper: Pick<ProcessGroupReaper, 'retain' | 'release' | 'shutdown'>;
  readonly #entries = new Set<Entry>();
  /**
   * Filled only on Windows. While a child is in it, its exit event leaves the entry alone and the
   * end of the kill drops it.
   */
  readonly #pendingKills = new Map<ManagedChild, Promise<void>>();
  /**
   * Set by a drain or a sweep and not reset.
   */
  #sealed = false;

  constructor({ tools = systemKillTools, reaper = new ProcessGroupReaper() }: ManagedChildrenNeeds = {}) {
    this.#tools = tools;
    this.#reaper = reaper;
  }

  // Asked right before a spawn, so that a shutdown meets no child that starts under its hands.
  admit(label: string): void {
    if (this.#sealed) throw new CodedError('host-shutting-down', `${label} was not started: the host is shutting down`);
  }

  spawn(command: string, args: readonly string[], options: SpawnOptions, managed: ManagedChildOptions): ChildProcess {
    this.admit(managed.label ?? 'child-process');
    const child = spawn(command, args, options);
    this.register(child, managed);
    return child;
  }

  register(child: ManagedChild, options: ManagedChildOptions = {}): () => void {
    // A child that cannot report its exit gets no entry, since nothing would tell when to drop it.
    if (!reportsItsEnd(child)) return () => {};
    const killProcessGroup = options.killProcessGroup === true;
    // For pid 500 with killProcessGroup alone the claim is 500 and can stand. With processGroupId
    // 400 the claim is 400, differs from the pid and is dropped below.
    const claimed = options.processGroupId ?? (killProcessGroup ? child.pid : undefined);
    // Any other group may be the host's own.
    const leads = this.#tools.platform !== 'win32' && claimed !== undefined && claimed === child.pid;
    // A child that was not spawned detached stays in the group of its parent, so a matching pid
    // does not prove that it leads one.
    const processGroupId = leads && leadsProcessGroup(claimed) ? claimed : undefined;
    // Held apart so that dispose releases exactly what was retained: a group whose child has no
    // spawnfile is killed and polled here, but not announced to the reaper.
    const reaped = processGroupId !== undefined && child.spawnfile ? processGroupId : undefined;

    const onEnd = () => {
      if (!this.#pendingKills.has(child)) this.#settle(entry);
    };
    const onError = () => {
      // Without a pid the child never started and no exit need follow. With one, the error may be
      // a failed kill or message, which does not mean that the child has ended.
      if (!child.pid) entry.dispose();
    };
    const entry: Entry = {
      child,
      label: options.label ?? 'child-process',
      killProcessGroup,
      processGroupId,
      retention: undefined,
      dispose: () => {
        clearInterval(entry.retention);
        child.off('exit', onEnd).off('close', onEnd).off('error', onError);
        // delete answers true only the first time. The reaper counts holders, so a second release
        // could take the group from another entry.
        if (this.#entries.delete(entry) && reaped !== undefined) this.#reaper.release(reaped);
      },
    };
    // Comes before the entry and the listeners exist: if the reaper refuses, this throws and
    // leaves nothing behind to undo.
    if (reaped !== undefined) this.#retain(entry, reaped);
    this.#entries.add(entry);
    child.once('exit', onEnd).once('close', onEnd).once('error', onError);
    // A child that has already exited may send no further event, so its entry is settled here at
    // once.
    if (this.#sealed && isLive(child)) this.#refuse(entry);
    else if (!isLive(child)) this.#settle(entry);
    return entry.dispose;
  }

  // Kills one child, registered or not, and what it left behind. Answers the pending kill where that takes time.
  forceKill(child: ManagedChild, reason: string): Promise<void> | undefined {
    const entry = [...this.#entries].find((one) => one.child === child);
    // A dead child is not enough to stop here: a shell that exited with 0 may have left a live
    // group, and then the kill goes on.
    if (!this.#pendingKills.has(child) && !isLive(child) && !(entry && ownsLiveGroup(entry))) {
      entry?.dispose();
      return undefined;
    }
    const failed = (error: unknown) => {
      // ESRCH says that the target is already gone, which is what was asked for.
      if (errorCode(error) === 'ESRCH') entry?.dispose();
      else {
        log.warn(
          {
            pid: child.pid,
            label: entry?.label ?? 'untracked-child-process',
            reason,
            code: errorCode(error),
            err: error,
          },
          'managed-child: force kill failed',
        );
      }
    };
    try {
      const pending = this.#kill(child, entry);
      // On POSIX the signal is sent but the exit is not yet seen. This starts the watch on a live
      // group; without one, a live child keeps its entry until its exit event.
      if (!pending && entry) this.#settle(entry);
      // Failures are logged and swallowed, so the promise that the caller gets does not reject.
      return pending?.catch(failed);
    } catch (error) {
      failed(error);
      return undefined;
    }
  }

  // Like forceKill, but settles only when the child and its group are gone, or cannot be killed.
  async stop(child: ManagedChild, reason: string): Promise<void> {
    const entry = [...this.#entries].find((one) => one.child === child);
    await this.forceKill(child, reason);
    const started = performance.now();
    while (isLive(child) || (entry && ownsLiveGroup(entry))) {
      // Gives up with the entry still in place, so that a later drain or sweep meets it again.
      if (performance.now() - started > TOOL_TIMEOUT_POLICY.processTreeKillMs) return;
      await delay(DRAIN_POLL_MS);
    }
    entry?.dispose();
  }

  // The sweep of a shutdown that failed or ran out of time: it kills without waiting for anything,
  // and refuses what a step that still hangs might start.
  forceKillAll(reason: string): number {
    this.#sealed = true;
    const windows = this.#tools.platform === 'win32';
    // One deadline for the whole sweep. If the first taskkill uses up all of it, the next child
    // finds a budget of 0.
    const deadline = performance.now() + TOOL_TIMEOUT_POLICY.windowsEmergencyProcessSweepMs;
    let killed = 0;
    let direct = 0;
    for (const entry of [...this.#entries]) {
      const { child, label, killProcessGroup, processGroupId } = entry;
      if (!isLive(child) && !ownsLiveGroup(entry)) {
        entry.dispose();
        continue;
      }
      const facts = { pid: child.pid, label, killProcessGroup, reason };
      try {
        const budgetMs = Math.max(0, Math.floor(deadline - performance.now()));
        // spawnSync takes a timeout of 0 as no limit, so it must not be passed on. The child is
        // then killed without its descendants.
        if (windows && budgetMs === 0) {
          child.kill('SIGKILL');
          direct += 1;
        } else {
          // An entry can hold a group without killProcessGroup. Once the child is dead, the group
          // id is the only way left to what it started.
          killChildTree(child, killProcessGroup || !isLive(child), processGroupId, budgetMs, this.#tools);
        }
        killed += 1;
        log.warn(facts, 'shutdown: force killed managed child process');
      } catch (error) {
        if (errorCode(error) === 'ESRCH') killed += 1;
        else if (errorCode(error) === 'EPERM') {
          log.error(facts, 'shutdown: managed child process force kill blocked by EPERM');
        } else log.warn({ ...facts, err: error }, 'shutdown: managed child process force kill failed');
      }
      // Nobody waits for the exit here, so an entry without a live group goes even if its child
      // still looks live. A live group keeps its entry, and its place with the reaper if it has
      // one.
      this.#settle(entry, true);
    }
    if (direct > 0) {
      log.warn({ reason, directChildCount: direct }, 'shutdown: managed child tree-kill budget exhausted');
    }
    return killed;
  }

  // Refuses new children for good, kills the registered ones and waits until they are gone.
  async drain(reason: string, deadlineMs: number = DRAIN_DEADLINE_MS): Promise<DrainResult> {
    this.#sealed = true;
    // Children registered from here on are not counted: register sees the seal and kills them
    // itself.
    const entries = [...this.#entries];
    const pending: Promise<void>[] = [];
    let killedCount = 0;
    for (const entry of entries) {
      const { child, label, killProcessGroup } = entry;
      // A dead child whose kill is still pending is kept, so that the drain waits for that kill
      // below.
      if (!isLive(child) && !this.#pendingKills.has(child) && !ownsLiveGroup(entry)) {
        entry.dispose();
        continue;
      }
      const facts = { pid: child.pid, label, killProcessGroup, reason };
      const countKill = () => {
        killedCount += 1;
        log.warn(facts, 'shutdown: force killed managed child process before drain');
      };
      const failed = (error: unknown) => {
        if (errorCode(error) === 'ESRCH') {
          killedCount += 1;
          entry.dispose();
        } else if (errorCode(error) === 'EPERM') {
          log.error(facts, 'shutdown: managed child process drain kill blocked by EPERM');
        } else log.warn({ ...facts, err: error }, 'shutdown: managed child process drain kill failed');
      };
      try {
        const kill = this.#kill(child, entry);
        // Both outcomes are handled, so one failed kill does not make Promise.all reject before
        // the others have ended.
        if (kill) pending.push(kill.then(countKill, failed));
        else countKill();
      } catch (error) {
        failed(error);
      }
    }
    await Promise.all(pending);

    const started = performance.now();
    // Entries that an exit event has dropped meanwhile disappear from this by themselves.
    const remaining = () => entries.filter((entry) => this.#entries.has(entry));
    for (;;) {
      for (const entry of remaining()) if (!isLive(entry.child) && !ownsLiveGroup(entry)) entry.dispose();
      // Tested after the pass above, so even a deadline of 0 drops what is already gone before the
      // rest is counted as unresolved.
      if (remaining().length === 0 || performance.now() - started >= deadlineMs) break;
      await delay(DRAIN_POLL_MS);
    }
    const left = remaining().map(({ child, label }) => ({ pid: child.pid, label }));
    if (left.length > 0) {
      log.warn({ timeoutMs: deadlineMs, reason, remaining: left }, 'shutdown: managed child drain deadline expired');
    }
    return { killedCount, unresolvedCount: left.length };
  }

  // The reaper kills what is still registered: the last word of a host that ends.
  releaseReaper(): void {
    this.#reaper.shutdown();
  }

  // One pending kill per child, shared by whoever asks.
  #kill(child: ManagedChild, entry: Entry | undefined): Promise<void> | undefined {
    const running = this.#pendingKills.get(child);
    if (running) return running;
    if (this.#tools.platform !== 'win32' || !child.pid) {
      // Without an entry nobody has checked that the child leads a group, so it is killed through
      // its descendants.
      const wholeGroup = entry !== undefined && (entry.killProcessGroup || !isLive(child));
      killChildTree(child, wholeGroup, entry?.processGroupId, undefined, this.#tools);
      return undefined;
    }
    const pending = killTreeOnWindows(child, child.pid, this.#tools).finally(() => {
      this.#pendingKills.delete(child);
      if (entry && !isLive(child)) entry.dispose(); // its exit was not acted on while the kill was pending
    });
    // finally runs in a later turn, even for a kill that ends at once, so this set comes before
    // the delete.
    this.#pendingKills.set(child, pending);
    return pending;
  }

  // Ends the entry unless something of it still lives; a group is then watched for as long as it takes.
  #settle(entry: Entry, evenIfLive = false): void {
    if (!this.#entries.has(entry)) return;
    if (!ownsLiveGroup(entry)) {
      // A child without a pid never ran, so it has no exit to wait for.
      if (evenIfLive || !isLive(entry.child) || !entry.child.pid) entry.dispose();
      return;
    }
    // exit and close both lead here. A second timer would overwrite the first, which could then
    // not be cleared.
    if (entry.retention) return;
    const started = performance.now();
    let warned = false;
    entry.retention = setInterval(() => {
      if (!ownsLiveGroup(entry)) {
        // If the exit has not been handled yet, the entry waits for that event or for the next
        // tick.
        if (!isLive(entry.child)) entry.dispose();
        return;
      }
      const elapsedMs = Math.round(performance.now() - started);
      if (warned || elapsedMs < TOOL_TIMEOUT_POLICY.processGroupRetentionWarningMs) return;
      warned = true;
      log.warn(
        { label: entry.label, processGroupId: entry.processGroupId, elapsedMs },
        'managed-child: process group remains live; retaining ownership',
      );
    }, TOOL_TIMEOUT_POLICY.processGroupPollMs);
    // The poll alone must not keep the host running.
    entry.retention.unref();
  }

  #retain(entry: Entry, groupId: number): void {
    try {
      this.#reaper.retain(groupId);
    } catch (error) {
      const { child, killProcessGroup, label } = entry;
      try {
        // The caller of register gets an exception and no disposer, so the child is killed here
        // rather than left running unregistered.
        killChildTree(child, killProcessGroup, groupId, undefined, this.#tools);
      } catch (failure) {
        log.warn(
          { pid: child.pid, label, err: failure },
          'managed-child: failed to kill a child whose process group the reaper refused',
        );
      }
      throw error;
    }
  }

  #refuse(entry: Entry): void {
    const { child, label, killProcessGroup, processGroupId } = entry;
    if (this.#tools.platform === 'win32') {
      // The kill is not awaited, so register returns at once; forceKill logs a failure itself.
      void this.forceKill(child, 'registered after admission seal');
      return;
    }
    const facts = { pid: child.pid, label };
    try {
      // The listeners are attached by now, so the exit that follows still ends the entry.
      killChildTree(child, killProcessGroup, processGroupId, undefined, this.#tools);
      log.warn(facts, 'shutdown: force killed child registered after admission seal');
    } catch (error) {
      log.warn({ ...facts, err: error }, 'shutdown: failed to kill child registered after admission seal');
    }
  }
}

const ownsLiveGroup = ({ processGroupId }: Entry): boolean =>
  processGroupId !== undefined && isProcessGroupAlive(processGroupId);

const reportsItsEnd = (child: ManagedChild): child is ChildProcess => typeof child.once === 'function';

/**
 * Starts no shell by itself: the reaper spawns one when the first group is retained.
 */
const children = new ManagedChildren();

/**
 * bind is needed here and below: the methods reach private fields through this, and calling them
 * detached would throw.
 */
export const registerManagedChild = children.register.bind(children);
export const spawnManagedChild = children.spawn.bind(children);
export const admitManagedChildSpawn = children.admit.bind(children);
export const forceKillChild = children.forceKill.bind(children);
export const stopManagedChild = children.stop.bind(children);
export const forceKillManagedChildren = children.forceKillAll.bind(children);
export const drainManagedChildren = children.drain.bind(children);
export const releaseProcessGroupReaper = children.releaseReaper.bind(children);
