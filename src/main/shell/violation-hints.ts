import type { ToolExecutionResult } from '../tool-execution/contracts.ts';
import { isEmptyOutput } from './output-text.ts';

// A command that the sandbox stopped fails with words that send its reader looking for the wrong thing.

const GIT_HINT = '`.git` metadata is protected; rerun outside the sandbox after approval';
const HOST_HINT =
  'Use the existing shell request with executionMode: "host" and a justification; host approval is required.';

const GIT_PLACE = /\.git(?:[/\\\s:'"`]|$)/i;
const GIT_REFUSAL =
  /permission denied|operation not permitted|read.only file system|읽기 전용 파일 시스템|sandbox.*(?:deny|violation)|invalid gitfile format|not a directory/i;
const CLONE_FAILURE = /destination path .*already exists and is not an empty directory/i;
const READ_ONLY = /read-only file system|읽기 전용 파일 시스템|\bEROFS\b/i;

export interface SandboxTrouble {
  readonly output: string;
  /** The connections of this command that were refused, each with the reason. */
  readonly refusals: readonly string[];
}

export function annotateWithSandboxViolations({ output, refusals }: SandboxTrouble, command: string): string {
  const network = refusals.map((line) => `[sandbox: no connection to ${line}]`);
  const text = [output, ...network].join('\n');
  if (text.includes(GIT_HINT)) return text;
  const isGit = GIT_PLACE.test(output) && GIT_REFUSAL.test(output);
  const isClone = /\bgit\b.*\bclone\b/.test(command) && CLONE_FAILURE.test(output);
  // It says nothing when it cannot write.
  const isStash = /\bgit\b.*\bstash\b/.test(command) && isEmptyOutput(output.split('\n', 1)[0]!);
  return isGit || isClone || isStash ? `${text}\n${GIT_HINT}\n${HOST_HINT}` : text;
}

/** In the metadata of a result: what the sandbox kept the command from writing. */
const EVIDENCE = 'sandboxBlocked';

export const blockedEvidence = (output: string, command: string, cwd: string): Record<string, unknown> =>
  READ_ONLY.test(output) ? { [EVIDENCE]: { command, cwd } } : {};

/** The folder of a command that the sandbox stopped, if that is what happened. */
export function sandboxBlockedFolder(metadata: ToolExecutionResult['metadata'], command: string): string | undefined {
  const evidence = metadata?.[EVIDENCE] as { command: string; cwd: string } | undefined;
  return evidence?.command === command ? evidence.cwd : undefined;
}
