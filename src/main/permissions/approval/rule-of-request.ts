import { resolve } from 'node:path';
import { powerShellReader } from '../../shell-analysis/powershell/reader.ts';
import type { ApprovalRequest, ShellPlanEvidence, StoredPermissionRule } from '../contracts.ts';
import type { ShellCall } from '../evidence/evidence-sources.ts';
import { decideByNetworkRules, type NetworkDestination } from '../rules/network-rules.ts';
import { matchShellRules } from '../rules/shell-rules.ts';
import { newStoredRule } from '../rules/stored-rule.ts';

// A rule that is saved from a card must say about its very request what the user chose.

type RuleAction = 'allow' | 'deny';

/** The command that a request is about, if it is one of the host's own shell tools. */
export function shellCallOfRequest(request: ApprovalRequest): ShellCall | undefined {
  const { toolName, toolCategory, source = 'builtin', kind = 'tool', args, evaluationContext } = request;
  const command = args['command'];
  const bound = request.hostShellExecutionPermitBinding as
    | { readonly resolvedCwd?: string; readonly plan?: ShellPlanEvidence }
    | undefined;
  const folder = evaluationContext?.executionCwd;
  const isShellCall = toolCategory === 'shell' && source === 'builtin' && kind === 'tool';
  if (!isShellCall || typeof command !== 'string' || folder === undefined) return undefined;
  const requested = typeof args['cwd'] === 'string' ? args['cwd'] : '.';
  return {
    dialect: /powershell|pwsh/i.test(toolName) ? 'powershell' : 'bash',
    command,
    cwd: bound?.resolvedCwd ?? resolve(folder, requested),
    plan: bound?.plan,
  };
}

/** Throws for a pattern that is no rule. */
export function decidesShellCall(call: ShellCall, pattern: string, action: RuleAction): boolean {
  return matchShellRules(call, [[storedRule(pattern, action)]], powerShellReader).decision === action;
}

export function decidesConnection(destination: NetworkDestination, pattern: string, action: RuleAction): boolean {
  return decideByNetworkRules(destination, [['user', [storedRule(pattern, action)]]])?.decision === action;
}

const storedRule = (pattern: string, action: RuleAction): StoredPermissionRule => newStoredRule({ pattern, action });
