/*
 * Judges edits, page loads and server tool calls by the enforced rules of all scopes. The lists
 * are flattened in the order given; for every kind of call, matching deny and ask rules are sought
 * before an allow rule can count. An empty verdict means that no rule settles the call. Edits can
 * also carry a floor from their resolved paths, and page loads a refusal or a note about
 * credentials, neither of which comes from a rule.
 */
import { editPathForms } from '../../shell-analysis/paths/edit-path-forms.ts';
import type { RuleVerdict, StoredPermissionRule, ToolPermissionIntent } from '../contracts.ts';
import { type EditIntent, type EditOperand, resolveEditPathEffects } from './edit-operands.ts';
import { absoluteRulePath, editRuleCoversPath } from './edit-rule-path.ts';
import { matchesWebFetchHost } from './host-pattern.ts';
import { type EditRuleSpecifier, matchesEditRulePath, matchesMcpTool, type RuleSpecifier } from './rule-specifier.ts';
import { enforcedSpecifierOf } from './stored-rule.ts';

// What the rules of all scopes say about a call that changes files, loads a page or uses a tool of a server.

interface EnforcedRule {
  readonly rule: StoredPermissionRule;
  readonly specifier: RuleSpecifier;
}

type RuleTest = (rule: EnforcedRule) => boolean;

/**
 * Rules without an enforced specifier drop out here. The order stays, so among matches of equal
 * action the one from the earliest list is reported.
 */
export const enforcedRules = (lists: readonly (readonly StoredPermissionRule[])[]): EnforcedRule[] =>
  lists.flat().flatMap((rule) => {
    const specifier = enforcedSpecifierOf(rule);
    return specifier ? [{ rule, specifier }] : [];
  });

export function matchToolRules(
  intent: ToolPermissionIntent,
  projectFolder: string,
  ...lists: readonly (readonly StoredPermissionRule[])[]
): RuleVerdict {
  const rules = enforcedRules(lists);
  switch (intent.kind) {
    case 'edit':
      return judgeEdit(intent, editPathForms.normalize(projectFolder), rules);
    case 'webfetch':
      return judgeFetch(intent, rules);
    case 'mcp': {
      const matches: RuleTest = ({ specifier }) =>
        specifier.kind === 'mcp' && matchesMcpTool(specifier, intent.server, intent.tool);
      // Deny and ask rules hold for every tool of the server, but an allow rule only helps a call
      // that is marked as non-destructive.
      return restriction(rules, matches) ?? (intent.nonDestructive ? allowance(rules.filter(matches)) : {});
    }
  }
}

function judgeEdit(intent: EditIntent, projectFolder: string, rules: readonly EnforcedRule[]): RuleVerdict {
  const operands = resolveEditPathEffects(intent, projectFolder);
  // Only the first operand with a floor is reported, with its own code.
  const { floor, floorCode } = operands.find((operand) => operand.floor !== undefined) ?? {};
  const floorEvidence = floor === undefined ? {} : { floor, floorCode };
  const covers =
    (operand: EditOperand): RuleTest =>
    ({ rule, specifier }) =>
      specifier.kind === 'edit' && matchesOperand(specifier, rule.action, operand, projectFolder);

  // One matching operand suffices to restrict the whole call. Since actions are tried in turn, a
  // deny for the second file beats an ask for the first.
  const restricted = restriction(rules, (rule) => operands.some((operand) => covers(operand)(rule)));
  // Behind a floor no allow rule is consulted, even if it covers every path.
  if (restricted || floor !== undefined) return { ...restricted, ...floorEvidence };
  const allowing = operands.map((operand) => rules.filter(isAllowance).filter(covers(operand)));
  return allowing.every((found) => found.length > 0) ? allowance([...new Set(allowing.flat())]) : {};
}

/** What forbids also holds for the name that the call used; where it leads nobody can tell, it forbids, too. */
function matchesOperand(
  specifier: EditRuleSpecifier,
  action: StoredPermissionRule['action'],
  { lexical, canonical }: EditOperand,
  projectFolder: string,
): boolean {
  try {
    if (editRuleCoversPath(specifier, canonical, projectFolder, action)) return true;
  } catch {
    return action !== 'allow';
  }
  return action !== 'allow' && matchesEditRulePath(specifier, absoluteRulePath(specifier.path, projectFolder), lexical);
}

function judgeFetch(
  intent: Extract<ToolPermissionIntent, { kind: 'webfetch' }>,
  rules: readonly EnforcedRule[],
): RuleVerdict {
  const url = new URL(intent.url);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    return { admissionDenial: 'Network target must use HTTP or HTTPS' };
  }
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80);
  const leak = url.username || url.password ? { exfiltration: { reason: 'Network target contains credentials' } } : {};
  const matches: RuleTest = ({ specifier }) =>
    specifier.kind === 'webfetch' && matchesWebFetchHost(specifier, url.hostname, port);
  // These flags only switch off allowing; deny and ask rules are still applied.
  const mayBeAllowed = intent.requiresSiteApproval !== true && intent.privateNetwork !== true;
  // The note about credentials is added whatever the decision, so an allowed address may carry it
  // as well.
  return { ...(restriction(rules, matches) ?? (mayBeAllowed ? allowance(rules.filter(matches)) : {})), ...leak };
}

function restriction(rules: readonly EnforcedRule[], matches: RuleTest): RuleVerdict | undefined {
  // The outer loop goes by action, so a deny in the last list comes before an ask in the first.
  for (const decision of ['deny', 'ask'] as const) {
    const found = rules.find((each) => each.rule.action === decision && matches(each));
    if (found) return { decision, pattern: found.rule.pattern };
  }
  return undefined;
}

/**
 * A rule without a tier allows; one with the read tier never does here.
 */
const isAllowance: RuleTest = ({ rule }) => rule.action === 'allow' && rule.tier !== 'read';

/**
 * Filters by itself, since callers may pass read-tier matches. All remaining patterns are named,
 * joined by commas.
 */
function allowance(matching: readonly EnforcedRule[]): RuleVerdict {
  const patterns = matching.filter(isAllowance).map(({ rule }) => rule.pattern);
  return patterns.length > 0 ? { decision: 'allow', pattern: patterns.join(', ') } : {};
}
