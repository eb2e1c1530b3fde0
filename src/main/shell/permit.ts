import { resolve } from 'node:path';
import {
  approvalMatchesShellBinding,
  isSameShellCall,
  type ShellBinding,
} from '../permissions/approval/shell-binding.ts';
import type { ApprovalDecision, PermissionDecision } from '../permissions/contracts.ts';
import { type FolderIdentity, folderIdentityOf, isSameFolder } from '../permissions/folder-identity.ts';
import type { ShellAuthorization, ShellAuthorizations } from '../permissions/shell-authorizations.ts';
import type { HostShellExecutionPlan } from '../sandbox/contracts.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import { parseShellToolInput } from '../sandbox/shell-tool-input.ts';

// A command that leaves the sandbox runs exactly as it was judged, once, and in the folder that had its name then.

export interface ShellExecutionBinding extends ShellBinding {
  readonly plan: HostShellExecutionPlan;
}

/** Opens nothing by what it holds: only the object itself counts. */
export type IssuedShellPermit = Readonly<Record<never, never>>;
export interface ConsumedShellPermit {
  readonly cwdIdentity: FolderIdentity;
}

interface PermitRecord {
  readonly binding: ShellExecutionBinding;
  readonly cwdIdentity: FolderIdentity;
  readonly authorization?: ShellAuthorization;
  readonly authorizations: ShellAuthorizations;
  readonly consentRevision: number;
}

const issued = new WeakMap<object, PermitRecord>();
const consumed = new WeakMap<object, PermitRecord>();

export function createShellExecutionBinding(call: {
  readonly rawInput: unknown;
  readonly plan: HostShellExecutionPlan;
  readonly toolName: string;
  readonly toolUseId: string;
  readonly executionCwd: string;
  readonly extraAllowedDirectories: readonly string[];
}): ShellExecutionBinding | undefined {
  const { plan, toolName, toolUseId, executionCwd } = call;
  const input = parseShellToolInput(call.rawInput);
  if (!input || input.executionMode !== plan.executionRequest) return undefined;
  const { cwd: requestedCwd, ...asked } = input;
  return Object.freeze({
    planIdentity: plan.identity,
    plan,
    toolName,
    toolUseId,
    ...asked,
    requestedCwd,
    executionCwd,
    resolvedCwd: resolve(executionCwd, requestedCwd ?? '.'),
    allowedDirectories: Object.freeze(call.extraAllowedDirectories.map((folder) => resolve(folder))),
  });
}

export interface PermitRequest {
  readonly binding: unknown;
  readonly plan: HostShellExecutionPlan;
  readonly approvalDecision?: ApprovalDecision;
  readonly decision: PermissionDecision;
  readonly authorizations: ShellAuthorizations;
}

export function issueShellExecutionPermit(request: PermitRequest): IssuedShellPermit | undefined {
  const { plan, authorizations } = request;
  const binding = request.binding as ShellExecutionBinding | undefined;
  if (!binding || binding.plan !== plan || binding.planIdentity !== plan.identity) return undefined;
  if (!sandboxState.isIssuedHostShellExecutionPlan(plan)) return undefined;
  const basis = basisOf(binding, request);
  if (!basis) return undefined;
  const cwdIdentity = basis.authorization?.cwdIdentity ?? folderIdentityOf(binding.resolvedCwd);
  if (!cwdIdentity) return undefined;
  const permit = Object.freeze({});
  const consentRevision = sandboxState.getWindowsShellConsentRevision();
  issued.set(permit, { binding, cwdIdentity, authorizations, consentRevision, ...basis });
  return permit;
}

/** A person's answer, or what stands in for it: a rule for leaving the sandbox, a conversation without a sandbox. */
function basisOf(
  binding: ShellExecutionBinding,
  { plan, approvalDecision, decision, authorizations }: PermitRequest,
): { authorization?: ShellAuthorization } | undefined {
  if (approvalDecision) return approvalMatchesShellBinding(approvalDecision, binding) ? {} : undefined;
  const { toolName, command, resolvedCwd: cwd, planIdentity } = binding;
  const isFallback = plan.fallbackReason === 'requested-sandbox-unavailable';
  const basis = decision.reasonCode === 'floor-session-allow' ? 'floor-session-allow' : 'rule-allow';
  if (basis === 'floor-session-allow' ? !isFallback : plan.executionRequest !== 'host') return undefined;
  const dialect = toolName === 'powershell' ? 'powershell' : 'bash';
  const invocation = { toolName, dialect, command, cwd, planIdentity };
  const authorization = authorizations.confirm(decision, basis, invocation);
  return authorization && { authorization };
}

/** Nothing for a call that is not the one that was allowed. The permit is spent in any case. */
export function consumeShellExecutionPermit(
  permit: unknown,
  call: ShellExecutionBinding | undefined,
): ConsumedShellPermit | undefined {
  const record = issued.get(permit as object);
  issued.delete(permit as object);
  if (!record || !call) return undefined;
  const { binding } = record;
  if (binding.plan !== call.plan || !isSameShellCall(binding, call) || !isCurrent(record)) return undefined;
  const token = Object.freeze({ cwdIdentity: record.cwdIdentity });
  consumed.set(token, record);
  return token;
}

function isCurrent({ binding, cwdIdentity, authorization, authorizations, consentRevision }: PermitRecord): boolean {
  return (
    isSameFolder(folderIdentityOf(binding.resolvedCwd), cwdIdentity) &&
    (!authorization || authorizations.isCurrent(authorization)) &&
    (binding.plan.platform !== 'win32' || sandboxState.isWindowsShellConsentCurrent(consentRevision))
  );
}

/** The last look and the effect are one step: nothing can change between them. */
export async function runUnderShellPermit<T>(
  permit: ConsumedShellPermit,
  effect: () => T,
  preflight: () => Promise<void>,
): Promise<T | undefined> {
  await preflight();
  const record = consumed.get(permit);
  return record && isCurrent(record) ? effect() : undefined;
}
