/*
 * Keeps child processes that outlive the call that started them, and hands out their output piece
 * by piece. The manager holds one entry per process and checks the conversation on each lookup;
 * the entry buffers what the pipes or an outside reader append and follows the process to its end.
 * Reading consumes the unread text, while snapshots show a separate preview and consume nothing.
 * New text and the end of the process fire `changed`, which wakes those who wait. A finished entry
 * stays until it has been read and its conversation registers another command, or until the
 * conversation ends.
 */
import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { StringDecoder } from 'node:string_decoder';
import type { ShellTask } from '../../contract/types/chat.ts';
import { Emitter } from '../../shared/event.ts';
import { registerManagedChild, stopManagedChild } from '../managed-children/managed-children.ts';
import type { CommandObservation } from './observation.ts';
import { cutText, MAX_OUTPUT_CHARS } from './output-text.ts';

// Commands that go on after the call that started them: servers, watchers, long builds. They belong to a conversation and
// end with it.

export interface ShellStatusRecord {
  readonly shellId: string;
  readonly command: string;
  /**
   * `failed` stands for an error event of the child, not for a bad exit code: a command that ends
   * with code 3 is `exited`.
   */
  readonly status: 'running' | 'exited' | 'killed' | 'failed';
  /**
   * null while the command runs, and also after it was ended by a signal.
   */
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  /** What has not been read before. */
  readonly output: string;
  /** Something before it was dropped. */
  readonly truncated: boolean;
}

export interface ShellRegistration {
  /**
   * The owner. Under another session the shell id finds nothing.
   */
  readonly sessionId: string;
  readonly command: string;
  /**
   * Its stdout and stderr must be pipes unless `captureOutput` is false.
   */
  readonly child: ChildProcess;
  readonly startedAt: string;
  readonly killProcessGroup?: boolean;
  /** Somebody else reads the pipes and appends what they give. */
  readonly captureOutput?: boolean;
  /**
   * What the command printed before it was registered. It counts as unread.
   */
  readonly initialOutput?: string;
  readonly initialOutputTruncated?: boolean;
  readonly observation?: CommandObservation | undefined;
  /** What is to be said when it has ended. */
  readonly aftermath?: Promise<string | undefined>;
}

const LABEL = 'tool:bash:background';
const PREVIEW_CHARS = 4_000;

export const newShellId = (): string => `shell-${randomUUID().slice(0, 8)}`;

/** The end of a text: what a command said last tells most. */
export const outputPreview = (text: string): string => text.slice(-PREVIEW_CHARS).replace(/^[\uDC00-\uDFFF]/, '');

/**
 * Holds two buffers over the same output: the unread text, which `read` empties, and the short
 * preview, which survives reading.
 */
class BackgroundShell {
  readonly shellId = newShellId();
  readonly facts: ShellRegistration;
  readonly changed = new Emitter<void>();
  status: ShellStatusRecord['status'] = 'running';
  exitCode: number | null = null;
  signal: NodeJS.Signals | null = null;
  /** What was not read yet, so that a server can print for days and its errors are still seen. */
  #unread: string;
  #isCut: boolean;
  #hasBeenRead = false;
  #preview: string;
  #termination: Promise<void> | undefined;

  constructor(facts: ShellRegistration) {
    this.facts = facts;
    const { child, initialOutput = '', captureOutput = true, killProcessGroup = false } = facts;
    this.#unread = cutText(initialOutput, MAX_OUTPUT_CHARS);
    this.#preview = outputPreview(initialOutput);
    this.#isCut = facts.initialOutputTruncated === true;
    registerManagedChild(child, { label: LABEL, killProcessGroup });
    // The decoders are kept because they may still hold the first bytes of an unfinished character
    // when the pipes close.
    const decoders = captureOutput ? [child.stdout!, child.stderr!].map((pipe) => this.#read(pipe)) : [];
    // `exit` comes when the process itself ends, `close` once its pipes are closed too. Leftover
    // members of the group can hold the pipes open, so they are stopped here and not in the later
    // handler.
    child.once('exit', () => {
      if (killProcessGroup) void this.terminate(); // what it left behind ends with it
    });
    // The order matters: rest of the output, then the aftermath, then the status. While the status
    // is `running`, a wait for completion goes on, so whoever it wakes finds the full text.
    child.once('close', async (code, signal) => {
      for (const decoder of decoders) this.append(decoder.end());
      const aftermath = await facts.aftermath;
      if (aftermath !== undefined) this.append(`\n${aftermath}\n`);
      this.exitCode = code;
      this.signal = signal;
      // A status of `failed` from the error handler is kept.
      if (this.status === 'running') this.status = signal ? 'killed' : 'exited';
      // Status and outcome differ: code 3 gives `exited` but the outcome `failed`, a signal gives
      // `killed` and `cancelled`, and code 0 gives `completed`.
      const outcome =
        this.status === 'killed' ? 'cancelled' : this.status === 'failed' || code !== 0 ? 'failed' : 'completed';
      facts.observation?.finish(code, outcome);
      this.changed.fire();
    });
    child.once('error', (error) => {
      if (this.status !== 'running') return;
      // Set before `append`, which fires `changed`, so that waiters already see the end.
      this.status = 'failed';
      this.append(`\n[spawn error] ${error.message}\n`);
      facts.observation?.finish(null, 'failed');
      this.changed.fire();
    });
  }

  get hasUnread(): boolean {
    return this.#unread !== '';
  }

  /** Over, and nothing is left to say about it. */
  get isDone(): boolean {
    return this.status !== 'running' && this.#hasBeenRead && !this.hasUnread;
  }

  append(text: string): void {
    if (text === '') return;
    const all = this.#unread + text;
    this.#isCut ||= all.length > MAX_OUTPUT_CHARS;
    // Keeps the newest characters. The cut may fall inside a surrogate pair, and the second half
    // left at the front is removed.
    this.#unread = all.slice(-MAX_OUTPUT_CHARS).replace(/^[\uDC00-\uDFFF]/, '');
    this.#preview = outputPreview(this.#preview + text);
    this.changed.fire();
  }

  /**
   * Hands over the unread text and empties the buffer, so a second call returns nothing until more
   * arrives. `truncated` likewise covers just the time since the last read.
   */
  read(): ShellStatusRecord {
    const { shellId, status, exitCode, signal } = this;
    const output = this.#unread;
    const truncated = this.#isCut;
    this.#unread = '';
    this.#isCut = false;
    // Without this flag a command that ended without output would count as done before anyone had
    // learned its exit code.
    this.#hasBeenRead = true;
    return { shellId, command: this.facts.command, status, exitCode, signal, output, truncated };
  }

  terminate(): Promise<void> {
    // The first call starts the stop, and later ones get the same promise, whether they come from
    // `kill`, `stop`, `endSessions` or the exit handler.
    return (this.#termination ??= stopManagedChild(this.facts.child, 'background-shell-ended'));
  }

  snapshot(): ShellTask {
    const { command, startedAt } = this.facts;
    return {
      shellId: this.shellId,
      command,
      startedAt,
      status: this.status,
      backgrounded: true,
      canBackground: false,
      canStop: this.status === 'running',
      output: this.#preview,
      outputTruncated: this.#isCut,
    };
  }

  #read(pipe: NodeJS.ReadableStream): StringDecoder {
    // One decoder per pipe: a character may be split over two chunks, and bytes of the other pipe
    // in between would garble it.
    const decoder = new StringDecoder('utf8');
    pipe.on('data', (bytes: Buffer) => {
      const text = decoder.write(bytes);
      this.facts.observation?.write(text);
      this.append(text);
    });
    return decoder;
  }
}

export type WaitFor = 'output' | 'completion';

export class BackgroundShellManager {
  readonly #shells = new Map<string, BackgroundShell>();

  register(facts: ShellRegistration): string {
    // Clears out entries of this conversation that are over and fully read. Deleting from a Map
    // while iterating over it is allowed.
    for (const [id, shell] of this.#shells) {
      if (shell.facts.sessionId === facts.sessionId && shell.isDone) this.#shells.delete(id);
    }
    const shell = new BackgroundShell(facts);
    this.#shells.set(shell.shellId, shell);
    return shell.shellId;
  }

  appendOutput(sessionId: string, shellId: string, text: string): void {
    this.#find(sessionId, shellId)?.append(text);
  }

  read(sessionId: string, shellId: string): ShellStatusRecord | undefined {
    return this.#find(sessionId, shellId)?.read();
  }

  /**
   * Returns nothing, even when the time runs out, so the caller must read the state afterwards. An
   * abort rejects with the reason of the signal.
   */
  async waitForOutput(
    sessionId: string,
    shellId: string,
    waitMs: number,
    signal: AbortSignal | undefined,
    waitFor: WaitFor,
  ): Promise<void> {
    signal?.throwIfAborted();
    const shell = this.#find(sessionId, shellId);
    // An unknown shell counts as settled, which also makes the later `shell!` sound. With
    // `completion`, new output does not end the wait.
    const isSettled = () => !shell || shell.status !== 'running' || (waitFor === 'output' && shell.hasUnread);
    if (isSettled() || waitMs === 0) return;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, waitMs);
    const stopListening = shell!.changed.event(() => isSettled() && resolve());
    const onAbort = () => reject(signal!.reason as Error);
    signal?.addEventListener('abort', onAbort);
    try {
      await promise;
    } finally {
      // Runs on each way out, so neither the timer nor a listener outlives the wait.
      clearTimeout(timer);
      stopListening();
      signal?.removeEventListener('abort', onAbort);
    }
  }

  /** Answers when the command and all that it started are gone. */
  async kill(sessionId: string, shellId: string): Promise<ShellStatusRecord | undefined> {
    const shell = this.#find(sessionId, shellId);
    if (!shell) return undefined;
    await shell.terminate();
    // All of its output is here once the pipes have closed and its folders were checked.
    await this.waitForOutput(sessionId, shellId, PIPES_MS, undefined, 'completion');
    return shell.read();
  }

  /**
   * Does not wait for the end. The answer says whether the shell is known, so it is true for one
   * that has already ended.
   */
  stop(sessionId: string, shellId: string): boolean {
    const shell = this.#find(sessionId, shellId);
    void shell?.terminate();
    return shell !== undefined;
  }

  list(sessionId: string): ShellTask[] {
    return this.#of(sessionId).map((shell) => shell.snapshot());
  }

  async endSessions(isEnded: (sessionId: string) => boolean): Promise<void> {
    const ended = [...this.#shells].filter(([, shell]) => isEnded(shell.facts.sessionId));
    // Entries are removed before the processes are gone, so they can no longer be listed or read
    // while they shut down.
    for (const [shellId] of ended) this.#shells.delete(shellId);
    await Promise.all(ended.map(([, shell]) => shell.terminate()));
  }

  #of(sessionId: string): BackgroundShell[] {
    return [...this.#shells.values()].filter(({ facts }) => facts.sessionId === sessionId);
  }

  #find(sessionId: string, shellId: string): BackgroundShell | undefined {
    const shell = this.#shells.get(shellId);
    return shell?.facts.sessionId === sessionId ? shell : undefined;
  }
}

/**
 * The longest wait for the end of the output after a kill; then `kill` returns what has arrived.
 * Declared below the class, which works because it is read when `kill` runs and not when the class
 * is defined.
 */
const PIPES_MS = 5_000;

/** Of this host. */
export const backgroundShellManager = new BackgroundShellManager();
