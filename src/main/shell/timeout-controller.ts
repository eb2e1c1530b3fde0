/*
 * Stops a managed child process when its deadline passes or its signal is aborted, and words what
 * the reader is told about it. The constructor arms both triggers, and both lead to one stop
 * method that records the first cause and ignores later ones. The owner must dispose of the
 * controller, which ends the deadline and removes the listener.
 */
import type { ChildProcess } from 'node:child_process';
import { resolveShellTimeoutMs } from '../../shared/tool-timeout-policy.ts';
import { stopManagedChild } from '../managed-children/managed-children.ts';
import { isEmptyOutput } from './output-text.ts';
import type { PausableDeadline } from './pausable-deadline.ts';

/** Ends a command at its deadline, or when its turn is stopped. The first of the two counts. */
export class ShellTimeoutController {
  timedOut = false;
  aborted = false;
  termination: Promise<void> | undefined;
  /**
   * Stays pending when the command ends by itself, so waiting for it alone could last forever;
   * race it against the normal end.
   */
  readonly #stopped = Promise.withResolvers<void>();
  readonly #child: ChildProcess;
  readonly #signal: AbortSignal | undefined;
  readonly #deadline: PausableDeadline;

  constructor(child: ChildProcess, deadline: PausableDeadline, signal: AbortSignal | undefined) {
    this.#child = child;
    this.#signal = signal;
    this.#deadline = deadline;
    deadline.start(() => this.#stop('timedOut'));
    signal?.addEventListener('abort', this.#onAbort);
    // A signal that was aborted earlier sends no further event, so this case has to be checked by
    // hand.
    if (signal?.aborted) this.#onAbort();
  }

  /** When the command was stopped and is gone. */
  get stopped(): Promise<void> {
    return this.#stopped.promise;
  }

  /** The command goes on without the call that started it. Its deadline stays. */
  releaseSignal(): void {
    this.#signal?.removeEventListener('abort', this.#onAbort);
  }

  dispose(): void {
    this.#deadline.dispose();
    this.releaseSignal();
  }

  output(text: string): string {
    return this.aborted ? `Shell command cancelled.\n${text}` : text;
  }

  get metadata(): { aborted?: true } {
    return this.aborted ? { aborted: true } : {};
  }

  /**
   * An arrow function in a field is one and the same value each time, which `removeEventListener`
   * needs in order to find it.
   */
  readonly #onAbort = () => this.#stop('aborted');

  #stop(why: 'timedOut' | 'aborted'): void {
    if (this.timedOut || this.aborted) return;
    this[why] = true;
    const reason = why === 'aborted' ? 'shell-cancelled' : 'shell-timeout';
    // `finally` runs even if stopping fails: the pipes are closed and `stopped` resolves, while
    // `termination` still rejects with the error.
    this.termination = stopManagedChild(this.#child, reason).finally(() => {
      this.#child.stdout?.destroy();
      this.#child.stderr?.destroy();
      this.#stopped.resolve();
    });
  }
}

/** Programs that wait for a person, who isn't there. */
const HINTS: readonly (readonly [RegExp, string])[] = [
  [
    /\b(?:npm (?:start|run (?:dev|serve|start|watch))|vite|next dev|nodemon|http\.server|--watch)\b/,
    'Start servers and watchers with run_in_background: true.',
  ],
  [/\b(?:vim?|nano|less|more|top|htop)\b/, 'Programs that wait for keys cannot be used here.'],
];

/**
 * If 5,000 seconds were asked for and the policy allowed 3,000, the text names 3,000 and doesn't
 * advise a larger value, which would change nothing.
 */
export function shellTimeoutMessage(output: string, command: string, timeoutSeconds: number): string {
  const seconds = resolveShellTimeoutMs(timeoutSeconds) / 1000;
  const advice =
    seconds < timeoutSeconds
      ? 'The native timer limit was reached; split the work into smaller steps.'
      : 'Retry with a larger `timeoutSeconds` if the command legitimately needs longer.';
  // The first match wins: `vite | less` gets the advice about servers, not the one about keys.
  const hint = HINTS.find(([pattern]) => pattern.test(command))?.[1];
  return [
    `Command timed out after ${seconds} seconds. ${advice}`,
    ...(isEmptyOutput(output) ? [] : ['', 'Partial output:', output]),
    ...(hint === undefined ? [] : ['', hint]),
  ].join('\n');
}
