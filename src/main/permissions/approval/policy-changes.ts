/*
 * Records which change of the policy came from which approval card. A save begins with a token
 * that remembers the state before it, and completing it checks that the state moved by exactly the
 * expected step. `noteAnswer` then passes the card's changes from the question to the decision,
 * where they can be compared or consumed. Questions and decisions are keyed by object identity, so
 * a copy of a decision finds nothing.
 */
import { randomUUID } from 'node:crypto';
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import type { ShellRuleSaveScope } from '../../../shared/permission-vocabulary.ts';
import type { ApprovalDecision } from '../contracts.ts';

// A call doesn't run when the policy changed while its card was open, unless the change is the one that the card itself
// made. So each save is bracketed by the state of the policy before and after it, and belongs to one card and its answer.

interface Change {
  readonly from: string;
  readonly to: string;
}

export interface DirectoryChange {
  readonly scope: string;
  readonly directory: string;
  readonly from: readonly string[];
  readonly to: readonly string[];
}

export interface ApprovalPolicyMutation {
  readonly permission?: Change;
  readonly approvals?: Change;
  readonly directories?: DirectoryChange;
}

/** What was saved from one card. Two saves don't add up to one change, so a fault of any voids them all. */
class SaveTransition {
  saving = false;
  #change: Change | undefined;
  #isValid = true;

  complete(change: Change, isExpected: boolean): void {
    this.saving = false;
    // Once false it stays false, so a later good save can't repair a bad one. After two good saves
    // only the second remains: 4 to 5 and then 5 to 6 leaves 5 to 6, which doesn't fit a card
    // opened at 4.
    this.#isValid &&= isExpected;
    this.#change = change;
  }

  /**
   * Hidden while a save is running, since the state after it isn't known yet.
   */
  get change(): Change | undefined {
    return this.#isValid && !this.saving ? this.#change : undefined;
  }
}

interface SaveToken {
  readonly requestId: string;
  /**
   * Kept so that completion can tell whether the id still leads to the same question.
   */
  readonly entry: object;
  readonly transition: SaveTransition;
  readonly before: string;
}

interface CardSaves {
  readonly exact: SaveTransition;
  readonly rule: SaveTransition;
}

export type ExactSaveScope = 'session' | 'persistent' | 'global';
/**
 * Types are gone at run time, so the scope is checked against this list as well.
 */
const EXACT_SAVE_SCOPES: readonly unknown[] = ['session', 'persistent', 'global'] satisfies ExactSaveScope[];

export class ApprovalPolicyChanges {
  readonly #entryOf: (requestId: string) => object | undefined;
  readonly #saves = new WeakMap<object, CardSaves>();
  readonly #exactTokens = new Map<string, SaveToken>();
  readonly #ruleTokens = new Map<string, SaveToken>();
  /**
   * Decisions that may still open a folder; each is taken out once it has done so.
   */
  readonly #directoryAnswers = new WeakSet<ApprovalDecision>();
  readonly #mutations = new WeakMap<ApprovalDecision, ApprovalPolicyMutation>();
  /**
   * Kept apart from `#mutations`, so a transition can still be checked after the mutation was
   * consumed.
   */
  readonly #ruleChanges = new WeakMap<ApprovalDecision, Change>();

  /** `entryOf`: the open question of an id. A save for another one, or one that has ended, doesn't count. */
  constructor(entryOf: (requestId: string) => object | undefined) {
    this.#entryOf = entryOf;
  }

  beginExactApprovalSave = (requestId: string, generation: string): string | undefined =>
    this.#begin('exact', this.#exactTokens, requestId, generation);

  beginApprovalRuleSave = (requestId: string, policyEpoch: string): string | undefined =>
    this.#begin('rule', this.#ruleTokens, requestId, policyEpoch);

  /**
   * An undefined or used token is ignored, so the result of the begin call can be passed on
   * unchecked. A wrong step isn't ignored: it is completed as invalid and voids what this card
   * saved of the same kind.
   */
  completeExactApprovalSave(token: string | undefined, after: string, scope: ExactSaveScope): void {
    const save = this.#take(this.#exactTokens, token);
    if (!save) return;
    const isExpected = isNextCount(save.before, after) && EXACT_SAVE_SCOPES.includes(scope);
    save.transition.complete({ from: save.before, to: after }, isExpected);
  }

  completeApprovalRuleSave(
    token: string | undefined,
    policyEpoch: string,
    scope: ShellRuleSaveScope | undefined,
  ): void {
    const save = this.#take(this.#ruleTokens, token);
    if (!save) return;
    const isExpected = scope !== undefined && isOneRuleLater(save.before, policyEpoch, scope);
    save.transition.complete({ from: save.before, to: policyEpoch }, isExpected);
  }

  /** The question was answered: what its card saved now belongs to the answer. */
  noteAnswer(entry: object, decision: ApprovalDecision, opensFolder: boolean): void {
    if (opensFolder) this.#directoryAnswers.add(decision);
    const { exact, rule } = this.#saves.get(entry) ?? {};
    if (rule?.change) this.#ruleChanges.set(decision, rule.change);
    // Without this an answer that saved nothing would carry an empty mutation instead of none.
    if (!rule?.change && !exact?.change) return;
    this.#mutations.set(decision, {
      ...(rule?.change && { permission: rule.change }),
      ...(exact?.change && { approvals: exact.change }),
    });
  }

  /**
   * Throws unless the new list is the old one plus exactly the named folder. From ['/a'] with
   * '/b', only a list of '/a' and '/b' passes, in any order. The scope 'session' needs the choice
   * 'allow-session', any other scope 'allow-always'.
   */
  recordApprovedDirectoryMutation(decision: ApprovalDecision, change: DirectoryChange): void {
    const { scope, directory } = change;
    const [from, to] = [canonicalFolders(change.from), canonicalFolders(change.to)];
    const isAuthorized =
      this.#directoryAnswers.has(decision) &&
      decision.choice === (scope === 'session' ? 'allow-session' : 'allow-always') &&
      directory !== '' &&
      canonicalJsonEqual(canonicalFolders([...from, directory]), to);
    if (!isAuthorized) throw new Error('Approval directory mutation was not authorized by this card');
    // Removed only after the check, so a rejected attempt doesn't use up the answer, but a second
    // folder is refused.
    this.#directoryAnswers.delete(decision);
    this.#mutations.set(decision, {
      ...this.#mutations.get(decision),
      directories: { scope, directory, from, to },
    });
  }

  consumeApprovalPolicyMutation(decision: ApprovalDecision): ApprovalPolicyMutation | undefined {
    const mutation = this.#mutations.get(decision);
    this.#mutations.delete(decision);
    return mutation;
  }

  allowsPolicyTransition(decision: ApprovalDecision, before: string, after: string): boolean {
    const change = this.#ruleChanges.get(decision);
    // Without a recorded change the left side is undefined, which equals no string, so the result
    // is false.
    return change?.from === before && change.to === after;
  }

  #begin(kind: keyof CardSaves, tokens: Map<string, SaveToken>, requestId: string, before: string): string | undefined {
    const entry = this.#entryOf(requestId);
    if (!entry) return undefined;
    // Later saves from the same card share these two transitions; that is how one bad save can
    // void the others of its kind.
    const saves = this.#saves.get(entry) ?? { exact: new SaveTransition(), rule: new SaveTransition() };
    this.#saves.set(entry, saves);
    const transition = saves[kind];
    transition.saving = true;
    const token = randomUUID();
    tokens.set(token, { requestId, entry, transition, before });
    return token;
  }

  #take(tokens: Map<string, SaveToken>, token: string | undefined): SaveToken | undefined {
    const save = token === undefined ? undefined : tokens.get(token);
    if (!save) return undefined;
    tokens.delete(token!);
    // If the question ended or was replaced, the token is spent all the same. The transition then
    // stays marked as saving and yields no change.
    return this.#entryOf(save.requestId) === save.entry ? save : undefined;
  }
}

/**
 * Sorted and without duplicates, so that two lists with the same folders compare as equal. The
 * input isn't modified.
 */
export const canonicalFolders = (folders: readonly string[]): string[] => [...new Set(folders)].sort();

function countOf(text: string | undefined): number | undefined {
  const count = Number(text);
  // The pattern is needed beside `Number`, which would read an empty string as 0 and also accept
  // signs and exponents.
  return text !== undefined && /^\d+$/.test(text) && Number.isSafeInteger(count) ? count : undefined;
}

function isNextCount(before: string | undefined, after: string | undefined, steps = 1): boolean {
  const count = countOf(before);
  // `after` is compared as text, so '05' doesn't follow '4'. With `steps` 0 the count has to stay
  // as it was.
  return count !== undefined && after === String(count + steps);
}

/** A rule raises the count of the policy by one, and that of the projects' rules only when it is one of them. */
function isOneRuleLater(before: string, after: string, scope: ShellRuleSaveScope): boolean {
  // '4:7:X' becomes '5:8:X' for a project rule and '5:7:X' for another. A state that doesn't split
  // into exactly three parts is never accepted.
  const [from, to] = [before.split(':'), after.split(':')];
  return (
    from.length === 3 &&
    to.length === 3 &&
    isNextCount(from[0], to[0]) &&
    isNextCount(from[1], to[1], scope === 'project' ? 1 : 0) &&
    from[2] === to[2]
  );
}
