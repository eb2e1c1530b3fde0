import { resolve } from 'node:path';
import type { PermissionRuleEvidence, ShellPlanEvidence } from '../contracts.ts';
import type { CallToJudge, Evidence, EvidenceSources, PolicyOfCall, ShellCall } from './evidence-sources.ts';

const SANDBOX_UNAVAILABLE = 'sandbox-unavailable';

/** Of a command: nothing is proven that was not shown, and only the plan by which it will run shows a sandbox. */
export function shellEvidence(call: CallToJudge, policy: PolicyOfCall, sources: EvidenceSources): Evidence {
  const plan = call.context.hostShellExecutionPlan;
  const isEscalated = plan?.executionRequest === 'host';
  const command = shellCallOf(call);
  const findings = command && sources.inspectShell?.(command);
  const rules = rulesOf(command, policy, sources);
  return {
    rules: { ...rules, ...(policy.hasFloorSessionGrant && { floorSession: FLOOR_SESSION_REASON }) },
    ...floorOf(plan, rules.allow !== undefined),
    ...(findings?.exfiltration !== undefined && { exfiltration: { reason: findings.exfiltration } }),
    secretRead: findings?.sensitivePath !== undefined,
    shell: {
      sandboxed: plan?.sandboxed === true,
      escalated: isEscalated,
      unproven: findings?.isProven !== true,
      destructive: findings?.isDestructive !== false,
      readOnlyProven: findings?.isReadOnly === true,
    },
  };
}

const FLOOR_SESSION_REASON = 'The user does without the missing sandbox in this conversation.';

function floorOf(plan: ShellPlanEvidence | undefined, isAllowedByRule: boolean): Evidence {
  if (!plan?.requiresExplicitUserApproval) return {};
  if (plan.executionRequest === 'default') {
    const floor = { code: SANDBOX_UNAVAILABLE, reason: 'No sandbox confines this command.' };
    return { floor, floorSessionEligible: true };
  }
  // Whoever leaves the sandbox needs a rule that says so, or a person. No mode speaks for them.
  if (isAllowedByRule) return {};
  return { floor: { code: 'host-execution', reason: 'The command asks to run outside the sandbox.' } };
}

/** A plugin or a server runs the command in its own way: rules may forbid that, but allow nothing. */
export function foreignCommandEvidence(call: CallToJudge, policy: PolicyOfCall, sources: EvidenceSources): Evidence {
  const { allow: _allow, ...rules } = rulesOf(shellCallOf(call), policy, sources);
  return { rules };
}

function rulesOf(
  command: ShellCall | undefined,
  { rules }: PolicyOfCall,
  sources: EvidenceSources,
): PermissionRuleEvidence {
  const verdict = command && sources.matchShellRules?.(command, ...rules);
  if (!verdict?.decision) return {};
  const { decision, pattern, patterns, reason } = verdict;
  // A line that could not be inspected is asked about without any pattern to name.
  return { [decision]: pattern ?? patterns?.join(', ') ?? reason };
}

export function shellCallOf({ toolName, input, context }: CallToJudge): ShellCall | undefined {
  const { projectRulesCwd, hostTerminalTurn, hostShellExecutionPlan } = context;
  const command = input?.['command'];
  const folder = hostTerminalTurn?.physicalCwd ?? projectRulesCwd;
  if (typeof command !== 'string' || folder === undefined) return undefined;
  const cwd = typeof input?.['cwd'] === 'string' ? resolve(folder, input['cwd']) : folder;
  const isPowerShell = /powershell|pwsh/i.test(hostTerminalTurn?.shell ?? toolName);
  return { dialect: isPowerShell ? 'powershell' : 'bash', command, cwd, plan: hostShellExecutionPlan };
}
