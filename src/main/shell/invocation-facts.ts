import type { ShellEgressContext } from '../permissions/network/egress-invocations.ts';
import { captureToolApprovalWait } from '../tool-execution/ceiling.ts';
import { currentToolInvocation } from '../tool-execution/invocation-context.ts';

/** What later decisions about a command need to know of the call that it runs for. */
export function currentShellInvocationFacts(workspaceRoot: string): ShellEgressContext {
  const invocation = currentToolInvocation();
  if (!invocation) return { workspaceRoot, approvalSurface: 'unavailable' };
  const { sessionId, headless, approvalSurface, permissionContext } = invocation;
  const { ownerUnattended } = permissionContext;
  return {
    workspaceRoot,
    headless,
    ...(sessionId !== undefined && { sessionId }),
    ...(ownerUnattended !== undefined && { ownerUnattended }),
    permissionContext: permissionContext as NonNullable<ShellEgressContext['permissionContext']>,
    toolApprovalWait: captureToolApprovalWait(),
    onNoApprover: () => invocation.noteApprovalUnavailable(),
    approvalSurface: headless || approvalSurface === 'unavailable' ? 'unavailable' : 'interactive',
  };
}
