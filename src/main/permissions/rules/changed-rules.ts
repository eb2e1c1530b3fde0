import type { StoredPermissionRule } from '../contracts.ts';
import { isCurrentShellRuleVersion } from './stored-rule.ts';

// What becomes of a list of rules, in a file or in memory, when the user adds one or takes one away.

type RuleName = Pick<StoredPermissionRule, 'pattern' | 'action' | 'source'>;

export const isSameRule = (a: RuleName, b: RuleName): boolean =>
  a.pattern === b.pattern && a.action === b.action && a.source === b.source;

/** What forbids or asks stands first, where the user sees it. */
export function withRule(rules: readonly StoredPermissionRule[], rule: StoredPermissionRule): StoredPermissionRule[] {
  if (rules.some((known) => isSameRule(known, rule) && isCurrentShellRuleVersion(known))) return [...rules];
  const others = withoutRule(rules, rule);
  return rule.action === 'allow' ? [...others, rule] : [rule, ...others];
}

export const withoutRule = (rules: readonly StoredPermissionRule[], rule: RuleName): StoredPermissionRule[] =>
  rules.filter((known) => !isSameRule(known, rule));
