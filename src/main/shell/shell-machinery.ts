/*
 * Builds the set of functions with which tool execution parses, places, judges, plans and permits
 * shell commands. Most of them forward to one module each: plans come from the sandbox state,
 * routes and grants from the execution router, remembered folders from the session store. Plans
 * come back from the caller under a wider type and are cast here. The casts check nothing at run
 * time, so a caller must hand back the plan it was given.
 */
import type { PermissionManager } from '../permissions/permission-manager.ts';
import type { HostShellExecutionPlan } from '../sandbox/contracts.ts';
import { hostShellExecutionPlanCacheKey, hostShellExecutionPlanProjection } from '../sandbox/host-shell-plan.ts';
import type { ExecutionPlan } from '../sandbox/routing/contracts.ts';
import { executionRouter } from '../sandbox/routing/execution-grants.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import { parseShellToolInput } from '../sandbox/shell-tool-input.ts';
import { checkCommandPaths, unresolvedRequirementKind } from '../shell-analysis/host-shell-checks.ts';
import type { ShellMachinery } from '../tool-execution/shell-calls.ts';
import { BashAstValidator } from './bash-validator.ts';
import { createShellExecutionBinding, issueShellExecutionPermit } from './permit.ts';
import { sessionFolders } from './session-folders.ts';
import { sandboxBlockedFolder } from './violation-hints.ts';

/** What the executor of tool calls judges commands with, and binds them by. */
export function createShellMachinery(
  permissionManager: Pick<PermissionManager, 'shellAuthorizations'>,
): ShellMachinery {
  const validator = new BashAstValidator({ mode: 'deny' });
  const { plans } = executionRouter;
  return {
    parseInput: parseShellToolInput,
    planFor: (executionRequest) => sandboxState.getHostShellExecutionPlan(executionRequest),
    planCacheKey: (plan) => hostShellExecutionPlanCacheKey(plan as HostShellExecutionPlan),
    shownPlan: (plan) => hostShellExecutionPlanProjection(plan as HostShellExecutionPlan),
    buildRoute: ({ legacyPlan, ...request }) =>
      plans.buildHostShellExecutionRoute({ legacyPlan: legacyPlan as HostShellExecutionPlan, ...request }),
    // The relaxations are worked out from the plan itself and stand after the spread, so a field
    // of that name in `call` cannot replace them.
    issueGrant: ({ plan }, call) =>
      executionRouter.issueExecutionGrant(plan as ExecutionPlan, {
        ...call,
        decidedPathPolicyRelaxations: plans.executionPlanPathPolicyRelaxations(plan as ExecutionPlan),
      }),
    correlationOf: (grant) => executionRouter.getExecutionGrantCorrelationAuthority(grant),
    bind: ({ plan, ...call }) => createShellExecutionBinding({ plan: plan as HostShellExecutionPlan, ...call }),
    issuePermit: ({ plan, ...permit }) =>
      issueShellExecutionPermit({
        plan: plan as HostShellExecutionPlan,
        authorizations: permissionManager.shellAuthorizations,
        ...permit,
      }),
    checkPaths: checkCommandPaths,
    unresolvedKind: unresolvedRequirementKind,
    validate: (toolName, input, cwd) => validator.validate(toolName, input, { cwd }),
    blockedFolder: sandboxBlockedFolder,
    // `cwd` is the workspace here. If `/p/sub` is remembered for the session, an input with `cwd:
    // '..'` will run in `/p`; without a session or a remembered folder the input comes back as it
    // was.
    placeInput: (input, { sessionId, cwd }) => sessionFolders.place(input, sessionId, cwd),
  };
}
