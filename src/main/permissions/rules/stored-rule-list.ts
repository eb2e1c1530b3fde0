import { isRecord } from '../../../shared/is-record.ts';
import type { StoredPermissionRule } from '../contracts.ts';
import { ruleLineInSource } from './json-position.ts';
import { isRuleSpecifier } from './rule-specifier.ts';
import { RuleSpecifierError } from './rule-specifier-error.ts';
import { RulesFileError } from './rules-file-error.ts';
import { inertRuleReason, InertRuleError, parseStoredPermissionRule } from './stored-rule.ts';

export interface RuleListOptions {
  /** A project has no old patterns. */
  readonly specifiersOnly?: boolean;
  /** Of the whole file, to say where a fault is. */
  readonly sourceText?: string;
  /** Patterns that may stand in the list though they do nothing. */
  readonly keepInertWildcards?: 'all' | ReadonlySet<string>;
}

/** One rule that can't be understood makes the whole list useless: it may have been the one that forbids. */
export function parseStoredRuleList(
  filePath: string,
  rules: unknown,
  options: RuleListOptions = {},
): StoredPermissionRule[] {
  if (!Array.isArray(rules)) throw new RulesFileError(filePath, 'rules is not an array');
  return rules.map((value: unknown, index) => {
    try {
      return parseListed(value, options);
    } catch (error) {
      if (!(error instanceof RuleSpecifierError)) throw error;
      const line = options.sourceText === undefined ? undefined : ruleLineInSource(options.sourceText, index);
      const place = `rule ${index + 1}${line === undefined ? '' : ` at line ${line}`}`;
      throw new RulesFileError(filePath, `${place}: ${error.message}`);
    }
  });
}

function parseListed(value: unknown, { specifiersOnly, keepInertWildcards }: RuleListOptions): StoredPermissionRule {
  try {
    const rule = parseStoredPermissionRule(value);
    if (specifiersOnly && !isRuleSpecifier(rule.pattern)) {
      throw new RuleSpecifierError(rule.pattern, 'project rule files hold rules-language specifiers only');
    }
    return rule;
  } catch (error) {
    if (!(error instanceof InertRuleError) || !isRecord(value)) throw error;
    const isKept = keepInertWildcards === 'all' || keepInertWildcards?.has(error.specifier);
    if (!isKept || value.source !== undefined) throw error;
    return { ...value } as unknown as StoredPermissionRule;
  }
}

export const inertPatternsOf = (rules: readonly StoredPermissionRule[]): ReadonlySet<string> =>
  new Set(rules.filter((rule) => inertRuleReason(rule) !== undefined).map(({ pattern }) => pattern));
