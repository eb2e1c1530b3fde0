import { isRecord } from '../../shared/is-record.ts';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';

export interface ShellToolInput {
  readonly command: string;
  readonly cwd?: string;
  readonly timeoutSeconds: number;
  readonly executionMode: 'default' | 'host';
  readonly justification?: string;
  readonly runInBackground: boolean;
}

export const DEFAULT_TIMEOUT_SECONDS = TOOL_TIMEOUT_POLICY.shellDefaultMs / 1000;

/** The input of a shell tool with its defaults; nothing when it is none. Everybody who judges a command reads it so. */
export function parseShellToolInput(input: unknown): ShellToolInput | undefined {
  if (!isRecord(input)) return undefined;
  const {
    command,
    cwd,
    justification,
    executionMode = 'default',
    run_in_background: runInBackground = false,
    timeoutSeconds = DEFAULT_TIMEOUT_SECONDS,
  } = input;
  if (typeof command !== 'string' || command === '') return undefined;
  if (executionMode !== 'default' && executionMode !== 'host') return undefined;
  if (justification !== undefined && typeof justification !== 'string') return undefined;
  if (typeof runInBackground !== 'boolean') return undefined;
  // Whoever leaves the sandbox says why, and the user watches it to its end.
  if (executionMode === 'host' && (!justification?.trim() || runInBackground)) return undefined;
  if (cwd !== undefined && typeof cwd !== 'string') return undefined;
  if (typeof timeoutSeconds !== 'number' || !Number.isInteger(timeoutSeconds) || timeoutSeconds < 1) return undefined;
  return Object.freeze({
    command,
    timeoutSeconds,
    executionMode,
    runInBackground,
    ...(cwd !== undefined && { cwd }),
    ...(justification !== undefined && { justification }),
  });
}
