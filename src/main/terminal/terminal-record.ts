// One shell that runs in a lane of a tab, from its start until its end has been dealt with.
import type { TerminalExitEvent, TerminalSessionInfo } from '../../shared/terminal-session.ts';
import { createLogger } from '../logging/logger.ts';
import { foregroundGroupOf, killGroup } from './foreground-group.ts';
import type { AgentObservation } from './agent-observation.ts';
import type { TerminalBlockTracker } from './block-tracker.ts';
import type { HostTerminalControl } from './host-control.ts';
import { OutputPacer } from './output-pacer.ts';

const REPLAY_RING_BYTES = 1024 * 1024;
const FORCE_KILL_MS = 3000;

const log = createLogger('terminal');

interface Disposable {
  dispose(): void;
}

/** What the platform gives us of a pseudo-terminal. */
export interface Pty {
  readonly pid: number;
  readonly onData: (listener: (chunk: string) => void) => Disposable;
  readonly onExit: (listener: (exit: { exitCode: number; signal?: number }) => void) => Disposable;
  write(data: string): void;
  resize(cols: number, rows: number): void;
  kill(signal?: string): void;
  pause(): void;
  resume(): void;
}

export interface TerminalRecordParts {
  readonly info: TerminalSessionInfo;
  readonly pty: Pty;
  readonly ownerWindowId: number | null;
  readonly blocks: TerminalBlockTracker;
  readonly shellName: string;
  /** Removes the files that were written for the shell. */
  readonly cleanupIntegration: () => unknown;
  readonly cols: number;
  /** For the user's own terminals. */
  readonly control?: HostTerminalControl;
  /** Of an agent's terminal: what the sandbox has to say of it. */
  readonly hostNotices?: readonly string[];
  /** Ends the terminal's ways into the network. */
  readonly egressAbort?: AbortController;
  readonly egressToken?: string;
  /** Whether what protects the repositories of the terminal is no longer what it was at its start. */
  readonly gitPolicyChanged?: () => boolean;
  /** Moves away what its commands made and the user's git would obey, and tells of it. */
  readonly checkRepositories?: () => Promise<string | undefined>;
}

/** The turn of the conversation that an agent's command was approved in. */
export interface LeaseTurn {
  isCurrent(): boolean;
  onEnd(listener: () => void): () => void;
}

export interface RecordListener {
  output(record: TerminalRecord, chunk: string): void;
  exit(record: TerminalRecord, event: TerminalExitEvent): void;
}

export class TerminalRecord {
  readonly parts: TerminalRecordParts;
  readonly gone: Promise<void>;
  observation: AgentObservation | undefined;
  leaseTurn: LeaseTurn | undefined;
  cols: number;
  closing = false;
  exited = false;
  readonly #markGone: () => void;
  readonly #listener: RecordListener;
  readonly #pacer: OutputPacer;
  readonly #disposeData: Disposable;
  readonly #disposeExit: Disposable;
  #ring: string[] = [];
  #ringBytes = 0;
  #forceKillTimer: NodeJS.Timeout | undefined;
  #foregroundGroup: number | undefined;

  constructor(parts: TerminalRecordParts, listener: RecordListener) {
    this.parts = parts;
    this.#listener = listener;
    this.#pacer = new OutputPacer({
      send: (text) => listener.output(this, text),
      pause: () => parts.pty.pause(),
      resume: () => parts.pty.resume(),
    });
    this.cols = parts.cols;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.gone = promise;
    this.#markGone = resolve;
    this.#disposeData = parts.pty.onData((chunk) => this.#take(chunk));
    this.#disposeExit = parts.pty.onExit((exit) => this.#end(exit));
  }

  get blocks(): TerminalBlockTracker {
    return this.parts.blocks;
  }

  get control(): HostTerminalControl | undefined {
    return this.parts.control;
  }

  get ref() {
    const { tabId, lane, terminalSessionId } = this.parts.info;
    return { tabId, lane, terminalSessionId };
  }

  /** As it was at the start, with what the shell has told since. */
  get info(): TerminalSessionInfo {
    const { info, blocks } = this.parts;
    const currentCwd = blocks.currentCwd();
    const cwdSource = currentCwd === null ? 'unavailable' : 'shell';
    return { ...info, currentCwd, cwdSource, shellIntegration: blocks.isIntegrated() };
  }

  /** What a window is shown that comes to a terminal which runs already. It has all of the output then. */
  takeReplay(): string {
    this.#pacer.forget();
    const notices = (this.parts.hostNotices ?? []).map((notice) => `\r\n${notice}\r\n`);
    return [...notices, ...this.#ring].join('');
  }

  write(data: string): void {
    this.parts.pty.write(data);
  }

  /** What the user typed. An agent's command is no longer alone then. */
  writeInput(data: string): void {
    const { blocks, control, pty } = this.parts;
    const before = blocks.userInputGeneration();
    blocks.recordInput(data);
    if (blocks.userInputGeneration() !== before) {
      this.observation?.revoke();
      control?.revoke('user-input');
    }
    pty.write(data);
  }

  resize(cols: number, rows: number): void {
    this.cols = cols;
    this.parts.pty.resize(cols, rows);
  }

  /** Tells the shell to end, and ends it when it does not. */
  close(): void {
    if (this.closing) return;
    this.#letGo('terminal tab closed');
    if (this.exited) return;
    this.#foregroundGroup = foregroundGroupOf(this.parts.pty.pid);
    this.#kill('terminal: kill failed');
    if (process.platform === 'win32') return;
    this.#forceKillTimer = setTimeout(() => {
      killGroup(this.#foregroundGroup);
      if (!this.exited) this.#kill('terminal: force kill failed', 'SIGKILL');
    }, FORCE_KILL_MS);
  }

  closeAtOnce(): void {
    this.#letGo('the application ends');
    clearTimeout(this.#forceKillTimer);
    killGroup(foregroundGroupOf(this.parts.pty.pid) ?? this.#foregroundGroup);
    this.#kill('terminal: shutdown SIGKILL failed', 'SIGKILL');
  }

  #letGo(reason: string): void {
    this.control?.revoke('closed');
    this.closing = true;
    this.observation?.stop();
    this.parts.egressAbort?.abort(new Error(reason));
    this.#disposeData.dispose();
    this.#pacer.forget();
  }

  #kill(failure: string, signal?: string): void {
    try {
      // Windows knows no signals, and its pseudo-terminals refuse them.
      this.parts.pty.kill(process.platform === 'win32' ? undefined : signal);
    } catch (error) {
      log.warn({ tabId: this.parts.info.tabId, err: error }, failure);
    }
  }

  #take(chunk: string): void {
    const display = this.blocks.recordOutput(chunk);
    if (display === '') return;
    this.#ring.push(display);
    this.#ringBytes += Buffer.byteLength(display);
    while (this.#ringBytes > REPLAY_RING_BYTES && this.#ring.length > 1) {
      this.#ringBytes -= Buffer.byteLength(this.#ring.shift()!);
    }
    this.#pacer.push(display);
  }

  #end({ exitCode, signal }: { exitCode: number; signal?: number }): void {
    this.#pacer.end();
    this.exited = true;
    // What ran in the foreground got the same signal as its shell, and has as long to end.
    if (!this.closing || this.#foregroundGroup === undefined) clearTimeout(this.#forceKillTimer);
    this.control?.revoke('closed');
    this.blocks.recordExit();
    this.observation?.stop();
    this.parts.egressAbort?.abort(new Error('the terminal has ended'));
    void this.parts.cleanupIntegration();
    this.#disposeData.dispose();
    this.#disposeExit.dispose();
    this.#listener.exit(this, { ...this.ref, exitCode, ...(signal && { signal }) });
    this.#markGone();
  }
}
