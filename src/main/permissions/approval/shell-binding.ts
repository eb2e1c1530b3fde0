import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { parseShellToolInput } from '../../sandbox/shell-tool-input.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';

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

const approved = new WeakMap<ApprovalDecision, ShellBinding>();

/** An allowing answer vouches for the command of its request, if that is the one that is bound. */
export function noteApprovedShellBinding(request: ApprovalRequest, decision: ApprovalDecision): void {
  const { hostShellExecutionPermitBinding: binding } = request;
  if (decision.choice.startsWith('allow') && matchesShellBinding(request, binding)) approved.set(decision, binding);
}

/** The command that is about to run is the one that the card showed. */
export function approvalMatchesShellBinding(decision: ApprovalDecision, binding: ShellBinding): boolean {
  const bound = approved.get(decision);
  return bound !== undefined && sameShellBinding(bound, binding);
}

function matchesShellBinding(request: ApprovalRequest, binding: unknown): binding is ShellBinding {
  if (!isRecord(binding) || !isRecord(binding['plan'])) return false;
  const bound = binding as unknown as ShellBinding;
  const isShellCall =
    request.category === 'tool' &&
    (request.kind ?? 'tool') === 'tool' &&
    (request.source ?? 'builtin') === 'builtin' &&
    request.toolCategory === 'shell' &&
    request.toolName === bound.toolName;
  if (!isShellCall || typeof bound.resolvedCwd !== 'string' || bound.resolvedCwd.trim() === '') return false;
  const input = parseShellToolInput(request.args);
  if (!input || input.executionMode !== bound.plan.executionRequest) return false;
  return canonicalJsonEqual(shownCall({ ...input, requestedCwd: input.cwd }), shownCall(bound));
}

type ShownCall = Pick<
  ShellBinding,
  'command' | 'requestedCwd' | 'timeoutSeconds' | 'executionMode' | 'justification' | 'runInBackground'
>;

const shownCall = (call: ShownCall) => ({
  command: call.command,
  cwd: call.requestedCwd ?? null,
  timeoutSeconds: call.timeoutSeconds,
  executionMode: call.executionMode,
  justification: call.justification ?? null,
  runInBackground: call.runInBackground,
});

/** Of one plan: the same call, down to its last option. */
export const isSameShellCall = (
  a: Omit<ShellBinding, 'plan' | 'planIdentity'>,
  b: Omit<ShellBinding, 'plan' | 'planIdentity'>,
): boolean =>
  CALL_MEMBERS.every((name) => a[name] === b[name]) &&
  a.allowedDirectories.length === b.allowedDirectories.length &&
  a.allowedDirectories.every((folder, index) => folder === b.allowedDirectories[index]);

const CALL_MEMBERS = [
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

const sameShellBinding = (a: ShellBinding, b: ShellBinding): boolean =>
  a.planIdentity === b.planIdentity && a.plan === b.plan && isSameShellCall(a, b);
