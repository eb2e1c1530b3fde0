// A window can show what the agent's commands do while they do it. Who shows it installs itself here; without anybody the
// commands run unobserved.

export interface ObservedCommand {
  readonly kind: 'shell' | 'terminal';
  readonly command: string;
  readonly cwd: string;
  readonly sandbox: { readonly mode: 'isolated' | 'unconfined' | 'disposable'; readonly detail: string };
}

export type ObservedOutcome = 'completed' | 'failed' | 'cancelled' | 'interrupted';

export interface CommandObservation {
  write(text: string): void;
  /** Without an outcome the exit code tells it. */
  finish(exitCode: number | null, outcome?: ObservedOutcome): void;
  /** The connections of this invocation are the command's. */
  bindEgress(token: string): void;
}

export type BeginCommandObservation = (command: ObservedCommand) => CommandObservation | undefined;

let begin: BeginCommandObservation | undefined;

export function setCommandObserver(observer: BeginCommandObservation | undefined): void {
  begin = observer;
}

export const beginAgentTerminalObservation: BeginCommandObservation = (command) => begin?.(command);
