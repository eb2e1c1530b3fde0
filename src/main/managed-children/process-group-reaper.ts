/*
 * Counts the holders of each process group and mirrors the list to a shell, one line of text for
 * each change. The first holder of a group adds it and the last release removes it; the shell
 * starts with the first group. If the shell ends while groups are held, it is replaced and told
 * the whole list, but a second end within the interval waits for the next newly registered group.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { createLogger } from '../logging/logger.ts';

// A small shell outside the host's own group that knows which process groups belong to the host. When the host is
// gone, however it died, the shell's input ends and it kills what is still on its list.
const log = createLogger('process-group-reaper');

/**
 * The list is text with a space on both sides of each id, so that removing 2 cannot hit 20. After
 * +20 and +30 it is " 20 30 ", and -20 joins what stands before and after " 20 " to " 30 ".
 */
const REAPER_SCRIPT = `
trap '' HUP INT TERM
groups=' '
while IFS= read -r line; do
  id=\${line#?}
  case $line in
    +*) groups="$groups$id " ;;
    -*) case $groups in *" $id "*) groups="\${groups%%" $id "*} \${groups#*" $id "}" ;; esac ;;
  esac
done
for id in $groups; do kill -9 "-$id" 2>/dev/null; done
`;

const RESPAWN_INTERVAL_MS = 5000;

const spawnReaper = (): ChildProcess =>
  spawn('/bin/sh', ['-c', REAPER_SCRIPT, 'qor-reaper'], {
    detached: true,
    cwd: '/',
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  });

export interface ReaperOptions {
  readonly spawn?: () => ChildProcess;
  readonly respawnIntervalMs?: number;
}

export class ProcessGroupReaper {
  readonly #spawn: () => ChildProcess;
  readonly #respawnIntervalMs: number;
  /**
   * Group id to the number of its holders; a group without holders has no key.
   */
  readonly #groups = new Map<number, number>();
  #reaper: ChildProcess | undefined;
  /**
   * Lets the first respawn pass the interval check at any time.
   */
  #lastRespawn = -Infinity;

  constructor({ spawn: start = spawnReaper, respawnIntervalMs = RESPAWN_INTERVAL_MS }: ReaperOptions = {}) {
    this.#spawn = start;
    this.#respawnIntervalMs = respawnIntervalMs;
  }

  retain(groupId: number): void {
    if (!Number.isSafeInteger(groupId) || groupId <= 1) {
      throw new Error(`[process-group-reaper] invalid process group id ${groupId}`);
    }
    const holders = this.#groups.get(groupId) ?? 0;
    // Stored before the shell is looked at: a new shell is told every key of the map, this one
    // included, and then no line of its own is sent.
    this.#groups.set(groupId, holders + 1);
    if (holders > 0) return;
    try {
      if (!this.#ensureRunning()) this.#send(`+${groupId}`);
    } catch (error) {
      // Otherwise the next retain would find a holder and return without telling any shell.
      this.#groups.delete(groupId);
      throw error;
    }
  }

  release(groupId: number): void {
    const holders = this.#groups.get(groupId) ?? 0;
    if (holders > 1) {
      this.#groups.set(groupId, holders - 1);
      return;
    }
    // With no shell to write to, dropping the key is enough, as the next shell is told only what
    // the map holds. An unknown id sends nothing.
    if (this.#groups.delete(groupId) && this.#reaper?.stdin?.writable) this.#send(`-${groupId}`);
  }

  // The groups that are still registered are killed: nobody else is left to do it.
  shutdown(): void {
    // Cleared first, so that the exit which follows the end of the input finds no groups and
    // starts no new shell.
    this.#groups.clear();
    this.#reaper?.stdin?.end();
  }

  #send(line: string): void {
    const input = this.#reaper?.stdin;
    if (!input?.writable) throw new Error('[process-group-reaper] reaper stdin is not writable');
    input.write(`${line}\n`);
  }

  // Answers whether a new reaper was started, which then knows every group already.
  #ensureRunning(): boolean {
    const current = this.#reaper;
    if (current && current.exitCode === null && current.signalCode === null && current.stdin?.writable) return false;
    const reaper = this.#spawn();
    if (!reaper.stdin) throw new Error('[process-group-reaper] reaper was spawned without a stdin pipe');
    // Set before the groups are sent, because #send writes to this field.
    this.#reaper = reaper;
    reaper.once('error', (error) => this.#forget(reaper, error.message));
    reaper.once('exit', (code, signal) => this.#forget(reaper, `exit code=${code} signal=${signal}`));
    // Without a listener, a write to a shell that has died would raise an uncaught error in the
    // host.
    reaper.stdin.on('error', (error) => this.#forget(reaper, error.message));
    // The process and its pipe would each keep the host's event loop alive.
    reaper.unref();
    (reaper.stdin as { unref?: () => void }).unref?.();
    for (const groupId of this.#groups.keys()) this.#send(`+${groupId}`);
    return true;
  }

  #forget(reaper: ChildProcess, reason: string): void {
    // One end can be reported by exit, by error and by the pipe, and late events may come from a
    // shell already replaced. Only the first report about the current one counts.
    if (this.#reaper !== reaper) return;
    this.#reaper = undefined;
    if (this.#groups.size === 0) return;
    const now = performance.now();
    const facts = { reason, groups: this.#groups.size };
    // With 5000 ms, a respawn at 1000 rules out another at 4000 but not at 7000.
    if (now - this.#lastRespawn < this.#respawnIntervalMs) {
      log.warn(
        facts,
        'process-group-reaper: reaper ended again within the respawn interval; next registration retries',
      );
      return;
    }
    this.#lastRespawn = now;
    log.warn(facts, 'process-group-reaper: reaper ended while groups were registered; respawning');
    try {
      this.#ensureRunning();
    } catch (error) {
      // This runs inside an event handler, where a thrown error would reach no caller.
      log.error({ err: error }, 'process-group-reaper: respawn failed; next registration retries');
    }
  }
}
