/*
 * Follows a started foreground command until there is one result for the waiting call. A
 * ForegroundRun feeds the child's pipes to a collector, leaves deadline and abort signal to a
 * controller, and settles on the first of three events: the pipes close, the child reports an
 * error, or the controller stops it. A run with a session is listed in foregroundTasks meanwhile,
 * and background() can hand its child to backgroundShellManager. The call is then answered while
 * the command runs on, and this object keeps passing on output until the end.
 */
import type { ChildProcess } from 'node:child_process';
import type { ShellTask } from '../../contract/types/chat.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import {
  admitManagedChildSpawn,
  registerManagedChild,
  stopManagedChild,
} from '../managed-children/managed-children.ts';
import type { OutputCaptureFactory, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { backgroundShellManager, newShellId, outputPreview } from './background-shells.ts';
import { attachHostExecutionGate, GATE_REFUSAL, type HostExecutionGate } from './host-gate.ts';
import type { LaunchedShell } from './launch-shell.ts';
import type { ObservedOutcome } from './observation.ts';
import { ShellOutputCollector } from './output-collector.ts';
import type { ShellExit } from './output-text.ts';
import type { PausableDeadline } from './pausable-deadline.ts';
import type { ConsumedShellPermit } from './permit.ts';
import type { ProgressSink } from './progress-writer.ts';
import type { ShellPreparation } from './shell-preparation.ts';
import { shellTimeoutMessage, ShellTimeoutController } from './timeout-controller.ts';

const log = createLogger('shell');

/** How long a finished shell's pipes may stay open, held by something that it left behind. */
const LEFTOVER_MS = 1_000;

export interface RunOptions {
  /**
   * Used here for the wording of the timeout message; what ends the command is `deadline`.
   */
  readonly timeoutSeconds: number;
  readonly deadline: PausableDeadline;
  readonly signal?: AbortSignal;
  readonly captureFactory?: OutputCaptureFactory;
  readonly progress?: ProgressSink;
  readonly permit?: ConsumedShellPermit;
  /** Without a conversation nobody could move the command to the background. */
  readonly sessionId?: string;
}

export interface BashRunResult extends ToolExecutionResult {
  /** Where the shell was at its end. */
  readonly reportedCwd?: string;
}

export interface ForegroundTask {
  readonly sessionId: string;
  snapshot(): ShellTask;
  background(): { ok: true; shellId: string } | { ok: false; error: string };
}

/** The commands that a call is waiting for, the newest last. */
export const foregroundTasks = new Map<string, ForegroundTask>();

const spawnFailure = (reason: string): BashRunResult => ({
  output: `spawn failed: ${reason}`,
  isError: true,
  metadata: {},
});

/** Waits for a started command, to its end or until it is moved to the background. */
export function runBashCommand(
  preparation: ShellPreparation,
  launched: LaunchedShell,
  options: RunOptions,
): Promise<BashRunResult> {
  return new ForegroundRun(preparation, launched, options).result;
}

/**
 * Both flags go from false to true once and do not go back: #isSettling lets a single ending
 * through, #isHandedOver tells #finish that the manager has taken over the command.
 */
class ForegroundRun implements ForegroundTask {
  readonly sessionId: string;
  readonly #preparation: ShellPreparation;
  readonly #options: RunOptions;
  readonly #child: ChildProcess;
  readonly #aftermath: LaunchedShell['aftermath'];
  readonly #gate: HostExecutionGate | undefined;
  readonly #collector: ShellOutputCollector;
  readonly #controller: ShellTimeoutController;
  readonly #unregister: () => void;
  /**
   * The key in foregroundTasks. After a move the command goes by the id that the manager's
   * register returns.
   */
  readonly #shellId = newShellId();
  readonly #startedAt = new Date().toISOString();
  readonly #settled = Promise.withResolvers<BashRunResult>();
  #isSettling = false;
  #isHandedOver = false;

  constructor(preparation: ShellPreparation, launched: LaunchedShell, options: RunOptions) {
    const { child, observation, isGated } = launched;
    const { deadline, signal, captureFactory, progress, permit, sessionId } = options;
    this.#preparation = preparation;
    this.#options = options;
    this.#child = child;
    this.#aftermath = launched.aftermath;
    this.sessionId = sessionId ?? '';
    // Without a gate the optional calls further down do nothing, and the run counts as not
    // rejected.
    this.#gate = isGated && permit ? attachHostExecutionGate(child, permit) : undefined;
    this.#unregister = registerManagedChild(child, {
      label: 'tool:bash',
      killProcessGroup: process.platform !== 'win32',
    });
    // The pipes must exist, so the child has to be spawned with piped stdout and stderr. Output is
    // retained for a handoff under the same condition that puts the run into foregroundTasks,
    // since background() takes its text from there.
    this.#collector = new ShellOutputCollector([child.stdout!, child.stderr!], {
      cwdProbe: preparation.cwdProbe,
      retainForHandoff: sessionId !== undefined,
      ...(captureFactory && { captureFactory }),
      ...(progress && { progress }),
      ...(observation && { observation }),
    });
    child.stdout!.on('data', (bytes: Buffer) => this.#collector.collect(bytes));
    child.stderr!.on('data', (bytes: Buffer) => this.#collector.collectStderr(bytes));
    this.#controller = new ShellTimeoutController(child, deadline, signal);
    if (sessionId !== undefined) foregroundTasks.set(this.#shellId, this);
    this.#follow();
  }

  get result(): Promise<BashRunResult> {
    return this.#settled.promise;
  }

  #follow(): void {
    const child = this.#child;
    // 'exit' comes when the shell itself ends, 'close' once its pipes are closed as well. After
    // `sleep 600 & echo $!` the sleep still holds stdout, so without this timer the answer would
    // take ten minutes. A close within 1000 ms clears the timer, and nothing is stopped.
    child.once('exit', () => {
      const timer = setTimeout(() => void stopManagedChild(child, 'shell-leftovers'), LEFTOVER_MS);
      child.once('close', () => clearTimeout(timer));
    });
    child.once('close', (code, signal) => this.#settle({ code, signal }));
    child.once('error', (error) => this.#fail(error));
    // The exit fields may still be null at this moment, so #finish looks at timedOut and aborted
    // as well as at the exit.
    void this.#controller.stopped.then(() => this.#settle({ code: child.exitCode, signal: child.signalCode }));
  }

  /**
   * Close and stop can both arrive for the same run; the second one returns at once. An error
   * inside #finish becomes an error result, because a rejected promise would reach the caller as
   * an exception.
   */
  #settle(exit: ShellExit): void {
    if (this.#isSettling) return;
    this.#isSettling = true;
    this.#finish(exit).then(this.#settled.resolve, (error: unknown) => {
      log.warn('tool:bash: a command could not be settled: %s', errorMessageOf(error));
      this.#settled.resolve({ output: errorMessageOf(error), isError: true });
    });
  }

  async #finish(exit: ShellExit): Promise<BashRunResult> {
    const { timedOut, aborted, termination } = this.#controller;
    // The data listeners stay attached during this wait, so what the command prints while it is
    // being stopped can still be collected.
    await termination;
    this.#end();
    // An abort wins over the signal that it may have caused. A plain `exit 3` leaves the outcome
    // undefined, and the code itself is passed to the observation.
    const outcome: ObservedOutcome | undefined = aborted ? 'cancelled' : timedOut || exit.signal ? 'failed' : undefined;
    // #answerMoved takes care of the capture and the answer in this case, so what remains is to
    // end the forwarding and the observation.
    if (this.#isHandedOver) {
      this.#collector.finishBackground();
      this.#collector.finishObservation(exit.code, outcome);
      return { output: '', isError: false }; // the call was answered when the command was moved
    }
    const isRejected = this.#gate?.rejected === true;
    this.#gate?.dispose();
    const captured = await this.#collector.finish(timedOut || aborted || exit.signal !== null);
    this.#collector.finishObservation(exit.code, outcome);
    // A timeout or an abort passes no exit, since those answers have their own wording. A plain
    // ending does: `echo a; exit 3` gives "a" and then "[exit code 3]".
    const text = this.#collector.format(timedOut || aborted ? undefined : exit);
    const metadata = { ...captured, returncode: exit.code };
    if (timedOut) {
      const output = shellTimeoutMessage(text, this.#preparation.command, this.#options.timeoutSeconds);
      return { output, isError: true, metadata: { ...metadata, timedOut } };
    }
    const { reportedCwd } = this.#collector;
    // A shell ended by a signal has the code null, which differs from 0 and so counts as an error
    // too. The reported folder is left out after an abort, as it is in the timeout answer above.
    return {
      output: isRejected && !aborted ? `spawn failed: ${GATE_REFUSAL}` : this.#controller.output(text),
      isError: isRejected || aborted || exit.code !== 0,
      metadata: { ...metadata, ...this.#controller.metadata },
      ...(!aborted && reportedCwd !== undefined && { reportedCwd }),
    };
  }

  /** The program could not be started at all. */
  #fail(error: Error): void {
    if (this.#isSettling) return;
    // Shares the flag with #settle, so a 'close' that follows the error changes nothing.
    this.#isSettling = true;
    this.#end();
    this.#gate?.dispose();
    this.#collector.finishObservation(null, 'failed');
    void this.#collector.finish(true).then(() => this.#settled.resolve(spawnFailure(error.message)));
  }

  #end(): void {
    this.#controller.dispose();
    // Does no harm after a move, when background() has already removed the entry.
    foregroundTasks.delete(this.#shellId);
  }

  /**
   * The status is a constant because the entry leaves foregroundTasks when the run ends or is
   * moved. Whether a move is still possible is decided in background().
   */
  snapshot(): ShellTask {
    const { output, truncated } = this.#collector.handoffSnapshot();
    return {
      shellId: this.#shellId,
      command: this.#preparation.command,
      startedAt: this.#startedAt,
      status: 'running',
      backgrounded: false,
      canBackground: true,
      canStop: false,
      output: outputPreview(output),
      outputTruncated: truncated,
    };
  }

  /** The call is answered now, and the command goes on under its old deadline. */
  background(): { ok: true; shellId: string } | { ok: false; error: string } {
    const { aborted, timedOut } = this.#controller;
    const child = this.#child;
    // These fields are set at 'exit', before 'close' starts the settling. A shell that has ended
    // while its pipes are still open would otherwise pass as running.
    const hasEnded = child.exitCode !== null || child.signalCode !== null;
    const isUnavailable = this.#isSettling || this.#isHandedOver || aborted || timedOut || hasEnded;
    if (isUnavailable || this.#gate?.rejected) return { ok: false, error: 'background-unavailable' };
    // From this snapshot to handOffOutput everything is synchronous, so no data event can come in
    // between. An await here could lose output or deliver it twice.
    const { output, truncated } = this.#collector.handoffSnapshot();
    let shellId: string;
    // If either call throws, no field of this run has changed yet, and the command simply stays in
    // the foreground.
    try {
      admitManagedChildSpawn('tool:bash:background');
      shellId = backgroundShellManager.register({
        sessionId: this.sessionId,
        command: this.#preparation.command,
        child,
        startedAt: this.#startedAt,
        killProcessGroup: process.platform !== 'win32',
        captureOutput: false,
        initialOutput: output,
        initialOutputTruncated: truncated,
        aftermath: this.#aftermath,
      });
    } catch (error) {
      log.warn('shell handoff refused by lifecycle admission: %s', errorMessageOf(error));
      return { ok: false, error: 'background-unavailable' };
    }
    this.#isHandedOver = true;
    foregroundTasks.delete(this.#shellId);
    // The end of the turn must no longer stop the command. The controller itself is kept until
    // #end, so the deadline still holds.
    this.#controller.releaseSignal();
    this.#unregister();
    // The collector goes on reading the pipes and passes later text to the manager, which is why
    // register was told captureOutput: false.
    this.#collector.handOffOutput((text) => backgroundShellManager.appendOutput(this.sessionId, shellId, text));
    void this.#answerMoved(shellId);
    return { ok: true, shellId };
  }

  /**
   * The move has already happened, so a failed capture is noted in the metadata and the caller
   * still gets the shell id that it needs.
   */
  async #answerMoved(shellId: string): Promise<void> {
    let captured: object;
    try {
      captured = await this.#collector.finish(true);
    } catch {
      this.#collector.abandonCapture();
      captured = { outputCaptureFailed: true };
    }
    const hint =
      'Read with bash_output; stop with bash_kill. The original deadline still applies and session end stops this command.';
    this.#settled.resolve({
      output: JSON.stringify({ backgrounded: true, shellId, status: 'running', hint }),
      isError: false,
      metadata: { ...captured, backgrounded: true, shellId },
    });
  }
}
