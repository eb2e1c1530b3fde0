import { resolve } from 'node:path';
import type { ShellPathViolation } from '../../shell-analysis/contracts.ts';
import type { ToolInput } from '../contracts.ts';

/** Whether every path that a command reads or writes is open to it. */
export type CheckCommandPaths = (
  command: string,
  commandFolder: string,
  root: string,
  allowedDirectories: readonly string[],
) => ShellPathViolation | null;

export interface CommandPlace {
  readonly cwd: string;
  readonly allowedDirectories: readonly string[];
}

/** Answers the first thing that is wrong with the paths of a command, or nothing. */
export function shellPathViolation(
  input: ToolInput,
  commands: readonly string[],
  { cwd, allowedDirectories }: CommandPlace,
  check: CheckCommandPaths,
): ShellPathViolation | undefined {
  const invalid = (reason: string): ShellPathViolation => ({
    kind: 'invalid-path',
    reason: `Shell path policy: ${reason}`,
  });
  if (commands.length === 0) return invalid('missing command string');
  const own = input['cwd'];
  if (own !== undefined && typeof own !== 'string') return invalid('cwd must be a string when provided');
  const folder = own === undefined ? cwd : resolve(cwd, own);
  for (const command of commands) {
    const violation = check(command, folder, cwd, allowedDirectories);
    if (violation) return violation;
  }
  return undefined;
}
