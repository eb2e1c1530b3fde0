import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { ApprovalRequest } from '../contracts.ts';

// A command outside the sandbox runs exactly as the card showed it. The binding names all that it consists of.

export interface ShellBinding {
  readonly planIdentity: string;
  readonly plan: { readonly executionRequest?: unknown };
  readonly toolName: string;
  readonly toolUseId: string;
  readonly command: string;
  readonly requestedCwd?: string | undefined;
  readonly executionCwd: string;
  readonly resolvedCwd: string;
  readonly timeoutSeconds: number;
  readonly executionMode: string;
  readonly justification?: string | undefined;
  readonly runInBackground: boolean;
  readonly allowedDirectories: readonly string[];
}

/** The input of a shell tool with its defaults filled in; nothing when it is none. */
export type ShellInputParser = (input: unknown) => ParsedShellInput | undefined;

export interface ParsedShellInput {
  readonly command: string;
  readonly cwd?: string | undefined;
  readonly timeoutSeconds: number;
  readonly executionMode: string;
  readonly justification?: string | undefined;
  readonly runInBackground: boolean;
}

export function matchesShellBinding(
  request: ApprovalRequest,
  binding: unknown,
  parse: ShellInputParser,
): binding is ShellBinding {
  if (!isRecord(binding) || !isRecord(binding['plan'])) return false;
  const bound = binding as unknown as ShellBinding;
  const isShellCall =
    request.category === 'tool' &&
    (request.kind ?? 'tool') === 'tool' &&
    (request.source ?? 'builtin') === 'builtin' &&
    request.toolCategory === 'shell' &&
    request.toolName === bound.toolName;
  if (!isShellCall || typeof bound.resolvedCwd !== 'string' || bound.resolvedCwd.trim() === '') return false;
  const input = parse(request.args);
  if (!input || input.executionMode !== bound.plan.executionRequest) return false;
  return canonicalJsonEqual(shownCall({ ...input, requestedCwd: input.cwd }), shownCall(bound));
}

const shownCall = (call: Omit<ParsedShellInput, 'cwd'> & { readonly requestedCwd?: string | undefined }) => ({
  command: call.command,
  cwd: call.requestedCwd ?? null,
  timeoutSeconds: call.timeoutSeconds,
  executionMode: call.executionMode,
  justification: call.justification ?? null,
  runInBackground: call.runInBackground,
});

const SAME = [
  'planIdentity',
  'plan',
  'toolName',
  'toolUseId',
  'command',
  'requestedCwd',
  'executionCwd',
  'resolvedCwd',
  'timeoutSeconds',
  'executionMode',
  'justification',
  'runInBackground',
] as const;

export const sameShellBinding = (a: ShellBinding, b: ShellBinding): boolean =>
  SAME.every((name) => a[name] === b[name]) &&
  a.allowedDirectories.length === b.allowedDirectories.length &&
  a.allowedDirectories.every((folder, index) => folder === b.allowedDirectories[index]);
