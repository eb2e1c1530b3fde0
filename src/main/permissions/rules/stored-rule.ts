/*
 * Validates stored permission rules and derives the specifiers that decisions are made by. Parsing
 * reports every fault by throwing, with separate error classes for rules that may stay in a file
 * without effect. The other functions build on it: one turns the error into a reason, the lookup
 * of enforced specifiers treats such a reason as no rule, and new rules pass the same check before
 * they get a version.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type { StoredPermissionRule } from '../contracts.ts';
import { refusedAllowPrefix } from './refused-prefix.ts';
import { formatRuleSpecifier, isRuleSpecifier, parseRuleSpecifier, type RuleSpecifier } from './rule-specifier.ts';
import { RuleSpecifierError } from './rule-specifier-error.ts';
import { literalRuleWord } from './shell-rule-words.ts';

/** A rule that was saved before its kind was refused. It stays in its file, where the user sees it, and does nothing. */
export abstract class InertRuleError extends RuleSpecifierError {}

/** It would allow nearly everything. */
export class RefusedBroadPrefixError extends InertRuleError {
  override readonly name = 'RefusedBroadPrefixError';
}

/** Once there were rules for what the agent types into the user's own terminal. */
export class RetiredHostTerminalRuleError extends InertRuleError {
  override readonly name = 'RetiredHostTerminalRuleError';
}

/** Raised when commands are read otherwise than before. Who saves a rule again then renews it. */
const SHELL_RULE_VERSION = 1;
/**
 * Typed as unknown so that includes accepts an unchecked value, while satisfies still holds the
 * entries to the type.
 */
const ACTIONS: readonly unknown[] = ['allow', 'ask', 'deny'] satisfies StoredPermissionRule['action'][];
/**
 * The undefined entry lets a rule without a tier pass.
 */
const TIERS: readonly unknown[] = [undefined, 'read', 'write'] satisfies StoredPermissionRule['tier'][];

/**
 * Returns the object it was given, not a copy, so further fields survive. A pattern that is no
 * specifier passes with only its fields checked.
 */
export function parseStoredPermissionRule(value: unknown): StoredPermissionRule {
  if (!isRecord(value)) throw new RuleSpecifierError(String(value), 'rule must be an object');
  const { pattern, action, tier, source } = value;
  if (typeof pattern !== 'string' || pattern === '') {
    throw new RuleSpecifierError(String(pattern), 'pattern must be a non-empty string');
  }
  const refuse = (reason: string) => new RuleSpecifierError(pattern, reason);
  if (!ACTIONS.includes(action)) throw refuse(`unknown action ${String(action)}`);
  if (!TIERS.includes(tier)) throw refuse(`unknown tier ${String(tier)}`);
  if (source !== undefined && typeof source !== 'string') throw refuse('source must be a string');
  // Tested ahead of the specifier syntax, so that such a pattern ends in this inert error whatever
  // the syntax test would say of it.
  if (pattern.startsWith('HostTerminal(')) {
    throw new RetiredHostTerminalRuleError(pattern, 'host terminal rules are no longer used; remove this stored rule');
  }
  if (isRuleSpecifier(pattern)) {
    const specifier = parseRuleSpecifier(pattern);
    if (source !== undefined) throw refuse('specifier rules do not take a source');
    const canonical = formatRuleSpecifier(specifier);
    // Each specifier has one accepted spelling, so patterns can be compared as text.
    if (pattern !== canonical) throw refuse(`not in canonical form (expected ${canonical})`);
    // Breadth only matters for allowing; a broad deny or ask rule is accepted.
    if (action === 'allow') assertNarrowEnough(pattern, specifier);
  }
  return value as unknown as StoredPermissionRule;
}

function assertNarrowEnough(pattern: string, specifier: RuleSpecifier): void {
  if (specifier.kind !== 'bash') return;
  // The prefix is judged without quotes. The assertion depends on specifier tokens being literal
  // words, as shellRuleWords requires of those it returns.
  const words = specifier.tokens.map((token) => literalRuleWord(token, 'bash')!);
  const reason = refusedAllowPrefix(words, specifier.wildcard);
  if (reason === undefined) return;
  const refused = `"${words.join(' ')}" is a refused allow prefix (${reason})`;
  // Only this reason gives an inert error, which parseStoredRuleList can tolerate in a file; any
  // other refused prefix makes the list unusable.
  if (reason === 'broad-prefix') {
    throw new RefusedBroadPrefixError(pattern, `${refused}; save a narrower prefix or exact command instead`);
  }
  throw new RuleSpecifierError(pattern, `${refused}; approve it once or for the session instead`);
}

/** Nothing for a rule that holds. */
export function inertRuleReason(rule: StoredPermissionRule): string | undefined {
  try {
    parseStoredPermissionRule(rule);
    return undefined;
  } catch (error) {
    // Any rule fault ends up here as text, malformed fields included, not just the inert kinds.
    if (error instanceof RuleSpecifierError) return error.message;
    throw error;
  }
}

/**
 * Null means checked and not enforced; undefined means not looked at yet. The key is the object,
 * so a rule that is changed in place would keep its former specifier: replace the object instead.
 */
const specifiers = new WeakMap<StoredPermissionRule, RuleSpecifier | null>();

/** What decisions are made by. Nothing for old patterns and for rules that do nothing. */
export function enforcedSpecifierOf(rule: StoredPermissionRule): RuleSpecifier | undefined {
  let specifier = specifiers.get(rule);
  if (specifier === undefined) {
    const isEnforced =
      rule.source === undefined && isRuleSpecifier(rule.pattern) && inertRuleReason(rule) === undefined;
    specifier = isEnforced ? parseRuleSpecifier(rule.pattern) : null;
    specifiers.set(rule, specifier);
  }
  return specifier ?? undefined;
}

const isShellRule = ({ pattern }: StoredPermissionRule): boolean => /^(?:Bash|PowerShell)\(/.test(pattern);

/** Throws for what is no rule. */
export function newStoredRule(rule: Pick<StoredPermissionRule, 'pattern' | 'action'>): StoredPermissionRule {
  // Checked before anything is added. Shell rules come back as a stamped copy, others as the same
  // object.
  const stored = parseStoredPermissionRule(rule);
  return isShellRule(stored) ? { ...stored, shellRuleVersion: SHELL_RULE_VERSION } : stored;
}

/**
 * A shell rule without a version counts as outdated; other rules are current regardless of it.
 */
export const isCurrentShellRuleVersion = (rule: StoredPermissionRule): boolean =>
  !isShellRule(rule) || rule.shellRuleVersion === SHELL_RULE_VERSION;
