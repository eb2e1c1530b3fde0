/*
 * Sorts the enforced rules for one shell by action and hands them with the command to the matcher
 * of that shell. A failed analysis becomes a verdict here, while other errors pass through to the
 * caller.
 */
import { ShellAnalysisError } from '../../shell-analysis/shell-analysis-error.ts';
import type { StoredPermissionRule } from '../contracts.ts';
import type { ShellCall, ShellRuleVerdict } from '../evidence/evidence-sources.ts';
import { matchBashRules, type ShellRule, type ShellRuleLists } from './bash-rules.ts';
import { matchPowerShellRules, type PowerShellReader } from './powershell-rules.ts';
import { enforcedRules } from './tool-rules.ts';

/** What the rules of all scopes say about a command. */
export function matchShellRules(
  { dialect, command, cwd, plan }: ShellCall,
  lists: readonly (readonly StoredPermissionRule[])[],
  powerShell?: PowerShellReader,
): ShellRuleVerdict {
  const rules = shellRuleLists(dialect, lists);
  try {
    if (dialect === 'powershell') return matchPowerShellRules({ command, cwd, plan }, rules, powerShell);
    return matchBashRules(command, rules, cwd);
  } catch (error) {
    if (!(error instanceof ShellAnalysisError)) throw error;
    // Without an analysis nobody can tell whether a deny or ask rule would have matched, so a
    // single one of either in the lists leads to asking. With allow rules only, or none, there is
    // no decision; a failure never allows.
    const isRestricted = rules.deny.length + rules.ask.length > 0;
    return { decision: isRestricted ? 'ask' : null, pattern: null, reason: error.message };
  }
}

export function shellRuleLists(
  dialect: ShellCall['dialect'],
  lists: readonly (readonly StoredPermissionRule[])[],
): ShellRuleLists {
  const sorted: Record<StoredPermissionRule['action'], ShellRule[]> = { deny: [], ask: [], allow: [] };
  for (const { rule, specifier } of enforcedRules(lists)) {
    if (specifier.kind === dialect) sorted[rule.action].push({ pattern: rule.pattern, spec: specifier });
  }
  return sorted;
}
