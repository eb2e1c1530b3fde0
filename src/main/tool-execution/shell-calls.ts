import { resolve } from 'node:path';
import { t } from '../../i18n/runtime.ts';
import type { ApprovalDecision, PermissionDecision, ShellPlanEvidence } from '../permissions/contracts.ts';
import type { ShellToolInput } from '../sandbox/shell-tool-input.ts';
import type { ShellPathViolation } from '../shell-analysis/contracts.ts';
import type { ToolInput, ToolRecord } from './contracts.ts';
import { commandTextsOf } from './decision/effective-category.ts';
import { InputValidationError } from './input-check.ts';
import type {
  CommandObjection,
  PreparedShellCall,
  SandboxCapabilityRecord,
  ShellCallRequest,
  ShellCalls,
} from './ports.ts';
import { type CheckCommandPaths, shellPathViolation } from './decision/shell-path-policy.ts';

// A command is judged with the way in which it will run: the plan says whether a sandbox confines it, the route where it
// goes, the permit that it is the very command that was allowed. What those are made of belongs to sandbox and shell.

export interface ShellPlan extends ShellPlanEvidence {
  readonly capability: SandboxCapabilityRecord & { readonly reason?: string };
}

export interface ShellRoute {
  readonly plan: { readonly decision: 'selected' | 'blocked' | 'analysis-required' | 'approval-required' };
  readonly audit: unknown;
}

interface Verdict {
  readonly decision: 'allow' | 'warn' | 'deny';
  readonly reason?: string;
  readonly patternId?: string;
  readonly operand?: string;
}

export interface ShellMachinery {
  parseInput(input: ToolInput): ShellToolInput | undefined;
  planFor(executionRequest: ShellPlan['executionRequest']): ShellPlan;
  planCacheKey(plan: ShellPlan): string;
  shownPlan(plan: ShellPlan): unknown;
  buildRoute(request: {
    legacyPlan: ShellPlan;
    toolName: string;
    command: string;
    cwd: string;
    timeoutSeconds: number;
    background: boolean;
    unresolvedRequirementKind?: string;
  }): ShellRoute;
  issueGrant(route: ShellRoute, call: { toolUseId: string; toolName: string }): unknown;
  correlationOf?(grant: unknown): unknown;
  bind(call: {
    rawInput: ToolInput;
    plan: ShellPlan;
    toolName: string;
    toolUseId: string;
    executionCwd: string;
    extraAllowedDirectories: readonly string[];
  }): unknown;
  issuePermit(permit: {
    binding: unknown;
    plan: ShellPlan;
    approvalDecision?: ApprovalDecision;
    decision: PermissionDecision;
  }): unknown;
  checkPaths: CheckCommandPaths;
  /** Why the paths of a command can't all be told from its words. */
  unresolvedKind(command: string, cwd: string): string | undefined;
  /** The last look at a command: patterns that are never run. */
  validate(toolName: string, input: ToolInput, cwd: string): Verdict;
  placeInput?: ShellCalls['placeInput'];
  /** The folder of a command that the sandbox itself stopped, if the result shows that it did. */
  blockedFolder?(metadata: Record<string, unknown> | undefined, command: string): string | undefined;
}

const SHELL_TOOLS = new Set(['bash', 'powershell']);

export function createShellCalls(machinery: ShellMachinery): ShellCalls {
  return {
    isShellTool: ({ name, source }: ToolRecord) => source === 'builtin' && SHELL_TOOLS.has(name),
    placeInput: (input, place) => machinery.placeInput?.(input, place) ?? input,
    prepare: async (request) => prepare(request, machinery),
  };
}

function prepare(request: ShellCallRequest, machinery: ShellMachinery): PreparedShellCall {
  const { tool, toolUseId, input, cwd, allowedDirectories } = request;
  const parsed = machinery.parseInput(input);
  if (!parsed) throw new InputValidationError(t('be_executor.shellInput'));
  const { command, timeoutSeconds, runInBackground: background, executionMode } = parsed;
  const plan = machinery.planFor(executionMode === 'host' ? 'host' : 'default');
  const commandFolder = parsed.cwd === undefined ? cwd : resolve(cwd, parsed.cwd);
  const unresolvedRequirementKind = machinery.unresolvedKind(command, commandFolder);
  const route = machinery.buildRoute({
    legacyPlan: plan,
    toolName: tool.name,
    command,
    cwd: commandFolder,
    timeoutSeconds,
    background,
    ...(unresolvedRequirementKind !== undefined && { unresolvedRequirementKind }),
  });
  const binding = machinery.bind({
    rawInput: input,
    plan,
    toolName: tool.name,
    toolUseId,
    executionCwd: cwd,
    extraAllowedDirectories: allowedDirectories,
  });
  const objection = objectionTo(request, machinery, plan, route);
  return {
    ...(objection && { objection }),
    plan,
    capability: plan.capability,
    shownPlan: machinery.shownPlan(plan),
    shownRoute: route.audit,
    cacheKey: machinery.planCacheKey(plan),
    permitBinding: binding,
    requiresExplicitApproval: plan.requiresExplicitUserApproval,
    issuePermit: (approvalDecision, decision) =>
      machinery.issuePermit({ binding, plan, decision, ...(approvalDecision && { approvalDecision }) }),
    issueRouteGrant: () =>
      route.plan.decision === 'selected' ? machinery.issueGrant(route, { toolUseId, toolName: tool.name }) : undefined,
    correlationOf: (grant) => machinery.correlationOf?.(grant),
    blockedFolder: (metadata) => (plan.mode === 'asrt' ? machinery.blockedFolder?.(metadata, command) : undefined),
  };
}

/** What no answer of the user can change is told to the model before anybody is asked. */
function objectionTo(
  { tool, input, cwd, allowedDirectories }: ShellCallRequest,
  machinery: ShellMachinery,
  plan: ShellPlan,
  route: ShellRoute,
): CommandObjection | undefined {
  if (route.plan.decision === 'blocked') {
    const reason = plan.capability.reason ?? t('be_executor.shellUnavailable');
    return { code: 'shell-blocked', reason, isPermanent: true };
  }
  const verdict = machinery.validate(tool.name, input, cwd);
  if (verdict.decision === 'deny') {
    const { patternId = 'shell-pattern', reason = patternId, operand } = verdict;
    return {
      code: patternId,
      reason,
      ...(operand !== undefined && { operand }),
      isPermanent: true,
      alternative: 'restructure-command',
    };
  }
  const violation = shellPathViolation(input, commandTextsOf(input), { cwd, allowedDirectories }, machinery.checkPaths);
  if (violation) return pathObjection(violation);
  if (route.plan.decision !== 'analysis-required') return undefined;
  return {
    code: 'analysis-required',
    reason: t('be_executor.shellUnproven'),
    isPermanent: true,
    alternative: 'restructure-command',
  };
}

function pathObjection({ kind, reason, path, candidate }: ShellPathViolation): CommandObjection {
  const operand = candidate ?? path;
  const named = { code: kind, reason, ...(operand !== undefined && { operand }) };
  switch (kind) {
    case 'sensitive-path':
      return { ...named, isPermanent: true, alternative: 'path-never-readable' };
    case 'sandbox-boundary':
      return { ...named, isPermanent: false, ...(path === '/' && { filesystemRootReference: true }) };
    case 'dynamic-path':
    case 'invalid-path':
    case 'analysis-limit':
      return { ...named, isPermanent: true, alternative: 'restructure-command' };
  }
}
