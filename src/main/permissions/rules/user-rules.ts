/*
 * Changes the lasting rules and keeps those in memory in step with the file. A change to user
 * rules goes through `updateRulesFile`, which adopts the rules that come back from the save, and
 * the caller then announces it with `rulesChanged`; project rules go to `projectRuleScopes`
 * instead. Denying a tool by its bare name is the exception, since it reaches memory before the
 * file. Loading turns a failed read into `rulesLoadError`, which stays until rules are next
 * adopted. Listing reads the files afresh and leaves the policy as it is.
 */
import { dirname } from 'node:path';
import { displayPath } from '../../home/display-path.ts';
import { createLogger } from '../../logging/logger.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { RemovalContext } from '../../workspace/root-removal.ts';
import type { PathGrant } from '../../workspace/workspace-roots.ts';
import type { ApprovalAuthority, PolicyState, StoredPermissionRule } from '../contracts.ts';
import { isSameRule, withoutRule, withRule } from './changed-rules.ts';
import { pathGrantsUnder } from './path-grants.ts';
import { listProjectRuleFiles, type RulesFileFault } from './project-rules-file.ts';
import { isRuleSpecifier } from './rule-specifier.ts';
import { inertRuleReason, newStoredRule } from './stored-rule.ts';
import { type PermissionRulesFile, readPermissionRulesFile, updatePermissionRulesFile } from './user-rules-file.ts';

// What the user allowed or forbade for good. Each change is written down, then holds, and voids what was decided before.

export type RuleScope =
  | { readonly kind: 'user' }
  /** `storedFile`: the one in which it was listed. */
  | { readonly kind: 'project'; readonly projectCwd: string; readonly storedFile?: string };

/**
 * A rule together with the place it was found in. For a project rule `projectCwd` and `storedFile`
 * are filled, and both can go back into a `RuleScope` to remove exactly what was listed.
 */
export interface ScopedRule extends StoredPermissionRule {
  readonly scope: RuleScope['kind'];
  readonly projectCwd?: string;
  readonly storedFile?: string;
  /** Why it does nothing. */
  readonly inertReason?: string;
}

type NamedRule = Pick<StoredPermissionRule, 'pattern' | 'action' | 'source'>;
type Tier = NonNullable<StoredPermissionRule['tier']>;

const log = createLogger('permission');

/**
 * A missing tier counts as the lower one: two undefined tiers give 'read'.
 */
const higherTier = (a: Tier | undefined, b: Tier | undefined): Tier =>
  a === 'write' || b === 'write' ? 'write' : 'read';

/**
 * True for a bare tool name that is allowed and carries no source. Specifiers such as `Bash(ls)`
 * and rules with a source thus stay out of `alwaysAllowed`.
 */
const isNamedTool = ({ pattern, action, source }: StoredPermissionRule): boolean =>
  action === 'allow' && source === undefined && !isRuleSpecifier(pattern);

export class UserRules {
  /**
   * Kept by reference, so what is set here is seen by whoever else holds the same state.
   */
  readonly #policy: PolicyState;
  /** The other rules in memory are the host's own, or wait to be written. */
  #fromFile = new Set<StoredPermissionRule>();

  constructor(policy: PolicyState) {
    this.#policy = policy;
  }

  /** At the start, and whenever the user has approved or refused what is in the file. */
  loadRulesFromFile(): void {
    const policy = this.#policy;
    try {
      const file = readPermissionRulesFile(policy.permissionsFilePath);
      // If the read answers nothing, an empty list is adopted, which drops the rules that came
      // from the file before.
      this.#adopt(file?.rules ?? []);
      // A file that names no mode leaves the current one in force.
      if (file?.mode) policy.mode = file.mode;
    } catch (error) {
      log.warn(errorMessageOf(error));
      // Rules adopted earlier stay in memory beside the error.
      policy.rulesLoadError = error as Error;
    }
    // Raised after a failed read too, so that decisions made before the fault don't live on.
    policy.raisePolicyGeneration();
  }

  /**
   * If the save rejects, nothing is adopted and memory stays as it was. The method announces
   * nothing itself; that is left to its caller.
   */
  async updateRulesFile(change: (file: PermissionRulesFile) => void, authority?: ApprovalAuthority): Promise<void> {
    const { rules } = await updatePermissionRulesFile(this.#policy.permissionsFilePath, change, authority);
    this.#adopt(rules);
  }

  async addRulePersist(
    rule: Pick<StoredPermissionRule, 'pattern' | 'action'>,
    scope: RuleScope,
    authority?: ApprovalAuthority,
  ): Promise<void> {
    const { pattern, action } = rule;
    // Only these two fields are passed on, so whatever else the caller's object carries does not
    // reach the file. This call and the check below both come before any write.
    const stored = newStoredRule({ pattern, action });
    if (!isRuleSpecifier(pattern)) {
      throw new Error(`addRulePersist takes rules-language specifiers; got legacy pattern ${pattern}`);
    }
    if (scope.kind === 'project') await this.#policy.projectRuleScopes.addRule(scope.projectCwd, stored, authority);
    else await this.#updateRules((rules) => withRule(rules, stored), authority);
    // Reached only after a successful save, since a rejected one leaves the method first. The
    // reason reads like `rule-added:deny:Network(a.test)`.
    this.#policy.rulesChanged(`rule-added:${action}:${pattern}`);
  }

  /**
   * For a bare tool name. A specifier is passed on as an ordinary user rule, and its `tier` is
   * then ignored.
   */
  async addAlwaysAllowedPersist(pattern: string, tier: Tier = 'write'): Promise<void> {
    if (isRuleSpecifier(pattern)) return this.addRulePersist({ pattern, action: 'allow' }, { kind: 'user' });
    await this.#updateRules((rules) => {
      const known = rules.find((rule) => rule.pattern === pattern && isNamedTool(rule));
      if (!known) return [...rules, { pattern, action: 'allow', tier }];
      // The tier can rise but not fall: a tool known with 'write' keeps it when 'read' is asked
      // for.
      return rules.map((rule) => (rule === known ? { ...rule, tier: higherTier(rule.tier, tier) } : rule));
    });
    this.#policy.rulesChanged(`allow-rule-added:${pattern}`);
  }

  /** Holds at once, whatever becomes of the file. */
  async addAlwaysDeniedPersist(pattern: string): Promise<void> {
    if (isRuleSpecifier(pattern)) return this.addRulePersist({ pattern, action: 'deny' }, { kind: 'user' });
    const rule: StoredPermissionRule = { pattern, action: 'deny' };
    const policy = this.#policy;
    // Memory comes first, so the denial holds even if the save below rejects. It isn't in
    // `#fromFile`, so a later `#adopt` keeps it although the file lacks it; once the file has the
    // same rule, `#adopt` drops this copy in favour of the stored one.
    policy.rules = withRule(policy.rules, rule);
    policy.raisePolicyGeneration();
    await this.#updateRules((rules) => withRule(rules, rule));
    policy.rulesChanged(`deny-rule-added:${pattern}`);
  }

  async removeRulePersist(rule: NamedRule, scope: RuleScope): Promise<void> {
    const { pattern, action, source } = rule;
    if (scope.kind === 'project')
      await this.#policy.projectRuleScopes.removeRule(scope.projectCwd, rule, scope.storedFile);
    else {
      await this.#updateRules((rules) => withoutRule(rules, { pattern, action, source }));
      // `#adopt` keeps rules that did not come from the file, such as a denial whose save failed.
      // Without this line such a rule would go on holding after its removal.
      this.#policy.rules = withoutRule(this.#policy.rules, { pattern, action, source });
    }
    this.#policy.rulesChanged(`rule-removed:${action}:${pattern}`);
  }

  /** Those that can be read, and which files can't. */
  listScopedRules(): { rules: ScopedRule[]; errors: RulesFileFault[] } {
    const rules: ScopedRule[] = [];
    const errors: RulesFileFault[] = [];
    const path = this.#policy.permissionsFilePath;
    // A fault in the user's file becomes an entry in `errors`, so the project rules below are
    // still listed. The message itself goes to the log alone.
    try {
      rules.push(...(readPermissionRulesFile(path)?.rules ?? []).map((rule) => listed(rule, { scope: 'user' })));
    } catch (error) {
      log.warn(errorMessageOf(error));
      errors.push({ filePath: displayPath(path), errorCode: 'rules-file-unavailable' });
    }
    const projects = listProjectRuleFiles(dirname(path));
    for (const { projectRoot: projectCwd, identity: storedFile, rules: own } of projects.files) {
      rules.push(...own.map((rule) => listed(rule, { scope: 'project', projectCwd, storedFile })));
    }
    return { rules, errors: [...errors, ...projects.errors] };
  }

  /** Answers what was open below the folder. */
  async prunePathGrantsUnderRoot(root: string, context: RemovalContext): Promise<readonly PathGrant[]> {
    const grantOf = pathGrantsUnder(root, context);
    // Collected before the save, because afterwards the rules that tell what was open are gone
    // from memory.
    const grants = this.#policy.rules.flatMap((rule) => grantOf(rule) ?? []);
    if (grants.length > 0) await this.#updateRules((rules) => rules.filter((rule) => !grantOf(rule)));
    // Announced even when no rule matched, so earlier decisions are voided with each removed
    // folder.
    this.#policy.rulesChanged(`root-removed-prune:${root}`);
    return grants;
  }

  /**
   * Uses the same test as `prunePathGrantsUnderRoot` but changes nothing, so it can tell
   * beforehand how many rules a removal concerns.
   */
  countPathGrantsUnderRoot(root: string, context: RemovalContext): number {
    const grantOf = pathGrantsUnder(root, context);
    return this.#policy.rules.filter((rule) => grantOf(rule)).length;
  }

  #updateRules(
    change: (rules: StoredPermissionRule[]) => StoredPermissionRule[],
    authority?: ApprovalAuthority,
  ): Promise<void> {
    // The callback replaces the rules alone and leaves the file's other fields, such as its mode,
    // as they were read.
    return this.updateRulesFile((file) => {
      file.rules = change(file.rules);
    }, authority);
  }

  /** What the file no longer says no longer holds. */
  #adopt(stored: readonly StoredPermissionRule[]): void {
    const policy = this.#policy;
    // Must run before `#fromFile` is replaced, as the old set tells which rules came from the
    // file. It compares objects, not contents. With A from the file and B only in memory, adopting
    // [C] drops A and leaves B and C.
    const others = policy.rules.filter(
      (rule) => !this.#fromFile.has(rule) && !stored.some((known) => isSameRule(known, rule)),
    );
    this.#fromFile = new Set(stored);
    const all = [...others, ...stored];
    const isDenial = ({ action }: StoredPermissionRule) => action === 'deny';
    // Denials go first, and within both groups the order stays the same, so a search from the
    // front meets a denial before a rule that allows.
    policy.rules = [...all.filter(isDenial), ...all.filter((rule) => !isDenial(rule))];
    // The map is emptied and refilled rather than replaced, so a reference to it stays valid. If a
    // name is stored twice, the higher tier wins.
    policy.alwaysAllowed.clear();
    for (const { pattern, tier } of stored.filter(isNamedTool)) {
      policy.alwaysAllowed.set(pattern, higherTier(policy.alwaysAllowed.get(pattern), tier));
    }
    policy.rulesLoadError = undefined;
  }
}

/**
 * `inertReason` is left out altogether for a rule that works, since spreading `false` adds no key.
 */
const listed = (rule: StoredPermissionRule, place: Omit<ScopedRule, keyof StoredPermissionRule>): ScopedRule => {
  const inertReason = inertRuleReason(rule);
  return { ...rule, ...place, ...(inertReason !== undefined && { inertReason }) };
};
