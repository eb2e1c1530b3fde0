/*
 * Gives tests a function that takes a command through the real steps: placing, preparation,
 * approval where it is required, permit, route grant and execution. The permission manager comes
 * from a fixture, and the user's answer is made up here. A command that preparation objects to is
 * not run; the objection comes back as an error result.
 */
import { randomUUID } from 'node:crypto';
import { approvalMatchesShellBinding, noteApprovedShellBinding } from '../permissions/approval/shell-binding.ts';
import type { ApprovalRequest, PermissionDecision } from '../permissions/contracts.ts';
import { managerOf } from '../permissions/permission-manager.fixture.ts';
import type { ToolExecutionContext, ToolExecutionResult, ToolInput, ToolRecord } from '../tool-execution/contracts.ts';
import { createShellCalls } from '../tool-execution/shell-calls.ts';
import { BashTool } from './bash-tool.ts';
import { createShellMachinery } from './shell-machinery.ts';

// Runs commands as the executor does after everybody has agreed.

export interface CallOptions {
  readonly sessionId?: string;
  readonly signal?: AbortSignal;
  /** Between the decision and the start. */
  readonly beforeStart?: () => void;
  readonly showOutput?: (text: string) => void;
  readonly allowedDirectories?: readonly string[];
}

export interface CallResult extends ToolExecutionResult {
  readonly blockedFolder?: string;
}

/**
 * The folder, the calls and the tool are shared by all commands of the returned function.
 */
export function shellIn(cwd: string) {
  const calls = createShellCalls(createShellMachinery(managerOf()));
  const bash = new BashTool();
  return async (given: ToolInput | string, options: CallOptions = {}): Promise<CallResult> => {
    // Commands without a `sessionId` share the session `s` and therefore its remembered folder. A
    // test that must start in `cwd` needs a session of its own.
    const { sessionId = 's', signal = new AbortController().signal, allowedDirectories = [] } = options;
    const toolUseId = randomUUID();
    // Placing comes before preparation, so that the command is judged with the same folder in
    // which it runs.
    const input = calls.placeInput!(typeof given === 'string' ? { command: given } : given, { sessionId, cwd });
    const tool = bash as ToolRecord;
    const prepared = await calls.prepare({ tool, toolUseId, input, cwd, allowedDirectories });
    if (prepared.objection) return { output: prepared.objection.reason, isError: true };
    const answer = prepared.requiresExplicitApproval ? agree(input, prepared.permitBinding) : undefined;
    const permit = prepared.issuePermit(answer, { decision: 'allow', reasonCode: '' } as PermissionDecision);
    const grant = prepared.issueRouteGrant();
    // Permit and grant are already issued here, so a test can change the world after the decision
    // and see what execution makes of it.
    options.beforeStart?.();
    const context: ToolExecutionContext = {
      cwd,
      abortSignal: signal,
      metadata: { sessionId, toolUseId },
      extraAllowedDirectories: allowedDirectories,
      ...(options.showOutput && { showOutput: options.showOutput }),
      ...(permit !== undefined && { hostShellExecutionPermit: permit }),
      ...(grant !== undefined && { executionRouteGrant: grant }),
    };
    const result = await bash.execute(input, context);
    const blockedFolder = prepared.blockedFolder?.(result.metadata);
    return { ...result, ...(blockedFolder !== undefined && { blockedFolder }) };
  };
}

/**
 * The decision holds only an id and a choice. What ties it to one command is the noted binding,
 * and the check afterwards makes a test fail early if the two do not match.
 */
function agree(args: ToolInput, binding: unknown) {
  const decision = Object.freeze({ requestId: 'r', choice: 'allow-once' as const });
  const request = { category: 'tool', toolCategory: 'shell', toolName: 'bash', args };
  noteApprovedShellBinding(
    { ...request, hostShellExecutionPermitBinding: binding } as unknown as ApprovalRequest,
    decision,
  );
  if (!approvalMatchesShellBinding(decision, binding as never)) throw new Error('the answer is for another command');
  return decision;
}
