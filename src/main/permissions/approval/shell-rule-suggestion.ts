import type { ShellRuleSuggestion } from '../../../shared/approval.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { analyseShellCommand, isOverLongCommand } from '../../shell-analysis/prepared-command.ts';
import { powerShellReader } from '../../shell-analysis/powershell/reader.ts';
import type { ApprovalRequest } from '../contracts.ts';
import type { ShellCall } from '../evidence/evidence-sources.ts';
import { proveLiteralArgv } from '../rules/bash-rules.ts';
import { findProjectRoot } from '../rules/project-root.ts';
import { canonicalRuleSpecifier, formatRuleSpecifier } from '../rules/rule-specifier.ts';
import { RuleSpecifierError } from '../rules/rule-specifier-error.ts';
import { inspectShellCommandForRules } from '../rules/shell-rule-inspection.ts';
import { decidesShellCall, shellCallOfRequest } from './rule-of-request.ts';

// The rules that a card may save for a command: for this very one, made of its own words. A command that is more than its
// words has none.

export async function suggestShellRule(request: ApprovalRequest): Promise<ShellRuleSuggestion | undefined> {
  const call = shellCallOfRequest(request);
  if (!call) return undefined;
  const isRecordable = !request.forceExplicit && request.durableApprovalRecordAllowed !== false;
  const isReadable = isRecordable && !isOverLongCommand(call.command);
  const exactRule = isReadable ? ruleFor(call, allowedWords(call), 'allow') : null;
  const denyRule = isReadable ? ruleFor(call, visibleWords(call), 'deny') : null;
  return {
    dialect: call.dialect,
    exactRule,
    denyRule,
    denyAllowed: isRecordable,
    projectCwd: call.cwd,
    projectRoot: findProjectRoot(call.cwd),
    sessionAllowed: exactRule !== null,
    persistentAllowed: exactRule !== null,
  };
}

type Words = readonly (string | undefined)[] | undefined;

/** Proven to be all that the line does. */
function allowedWords({ dialect, command, cwd, plan }: ShellCall): Words {
  if (dialect === 'powershell')
    return powerShellReader.proveArgv(command, plan).proven ? powerShellWords(command) : undefined;
  const proof = proveLiteralArgv(command, cwd);
  return proof.proven && proof.commands.length === 1 ? proof.commands[0]?.rawWords : undefined;
}

function visibleWords({ dialect, command, cwd }: ShellCall): Words {
  if (dialect === 'powershell') return powerShellWords(command);
  const inspection = inspectShellCommandForRules(analyseShellCommand(command), cwd);
  const isWhole = inspection.ok && inspection.hidden.length === 0 && inspection.commands.length === 1;
  return isWhole ? inspection.commands[0]?.rawWords : undefined;
}

function powerShellWords(command: string): Words {
  const extraction = powerShellReader.extractCommands(command, false);
  return extraction.ok && extraction.opaque === null && extraction.commands.length === 1
    ? extraction.commands[0]
    : undefined;
}

function ruleFor(call: ShellCall, words: Words, action: 'allow' | 'deny'): string | null {
  if (!words?.length || !words.every((word) => word !== undefined)) return null;
  try {
    const rule = formatRuleSpecifier({ kind: call.dialect, tokens: words, wildcard: false });
    const isSayable = canonicalRuleSpecifier(rule) === rule && maskSensitiveData(rule).masked === rule;
    return isSayable && decidesShellCall(call, rule, action) ? rule : null;
  } catch (error) {
    if (error instanceof RuleSpecifierError) return null; // a word that no rule can hold
    throw error;
  }
}
