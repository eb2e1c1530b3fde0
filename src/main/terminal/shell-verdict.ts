import { errorMessageOf } from '../../shared/error-message.ts';

/** Whether an agent's command may be typed into a shell, judged by the system and not by what the shell says. */
export type ShellVerdict =
  | { readonly ok: true; readonly cwd: string }
  | {
      readonly ok: false;
      readonly reason: 'cwd-unverified' | 'shell-busy' | 'foreground-not-shell' | 'cwd-mismatch';
      readonly message: string;
    };

export interface VerifyOptions {
  /** Nobody else may have the terminal open either. */
  readonly exclusive?: boolean;
}

export const refuseShell = (reason: Exclude<ShellVerdict, { ok: true }>['reason'], message: string): ShellVerdict => ({
  ok: false,
  reason,
  message,
});

export const unreadable = (error: unknown) => ({
  ok: false as const,
  reason: `the terminal's process could not be read (${errorMessageOf(error).split('\n', 1)[0]})`,
});
