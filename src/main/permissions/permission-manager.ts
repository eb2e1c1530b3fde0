/*
 * Brings together what a decision on a tool call depends on: mode, stored, project and session
 * rules, grants, reviewer and shell consent. A call enters through checkDetailed or
 * evaluatePermission, which gathers evidence and lets IssuedDecisions issue the result; the same
 * object must come back to be rechecked or resolved. Decisions are tied to an epoch string, so a
 * method here that changes the policy has to raise the generation. UserRules and ReviewDispatch
 * receive the manager itself and work through it.
 */
import type { ToolCategory, ToolSource } from '../../shared/approval.ts';
import {
  DEFAULT_PERMISSION_MODE,
  type PermissionMode,
  type UserOwnedSurface,
  type UserOwnedSurfaceChoice,
} from '../../shared/permission-vocabulary.ts';
import type {
  CodedReason,
  PermissionContext,
  PermissionDecision,
  PermissionHostContext,
  PolicyState,
  ProjectRules,
  ProjectRulesState,
  ReviewerDispatchResult,
  RuleVerdict,
  StoredPermissionRule,
} from './contracts.ts';
import type { EvidenceSources, PolicyOfCall } from './evidence/evidence-sources.ts';
import { gatherEvidence } from './evidence/gather-evidence.ts';
import { shellCallOf } from './evidence/shell-evidence.ts';
import { type IssuedPermissionRequest, IssuedDecisions, type PipelineDraft } from './issued-decisions.ts';
import { failingHigh, type ReviewerInstallation } from './installed-reviewer.ts';
import { type JudgeBreakerLimits, JudgeCircuitBreaker, type JudgePause } from './judge-breaker.ts';
import type { RecentlyDeniedStore } from './recently-denied.ts';
import { ReviewDispatch } from './review/review-dispatch.ts';
import {
  checkNetworkPermission,
  type NetworkPermission,
  type NetworkRequest,
  networkRuleDecision,
  type NetworkRuleDecision,
  type NetworkRuleQuestion,
} from './rules/network-rules.ts';
import { newStoredRule } from './rules/stored-rule.ts';
import { matchToolRules } from './rules/tool-rules.ts';
import { UserRules } from './rules/user-rules.ts';
import { isSessionGrantSuspended, rootSessionOf } from './session-families.ts';
import { SessionGrants } from './session-grants.ts';
import { ShellAuthorizations } from './shell-authorizations.ts';
import type { BrowserScopeTest } from './surface-evidence.ts';

export interface UserApprovalHit {
  readonly toolName: string;
  readonly scope: string;
  readonly verdictAtApproval: string;
}

/**
 * Only the first three are required. The optional callbacks are called with ?. and do nothing when
 * absent, so a manager works without an interface or plugins around it.
 */
export interface PermissionManagerNeeds {
  readonly permissionsFilePath: string;
  readonly projectRuleScopes: ProjectRules;
  readonly evidence: EvidenceSources;
  /** Why the permission settings can't be read. */
  readonly settingsError?: () => string | undefined;
  /** Changes whenever the user's consent to shells on Windows does. */
  readonly shellConsentRevision?: () => string;
  /**
   * When this is absent, no browser scope counts as issued.
   */
  readonly isIssuedBrowserScope?: BrowserScopeTest;
  readonly recentlyDenied?: RecentlyDeniedStore;
  readonly announceChange?: () => void;
  readonly announceMode?: (mode: PermissionMode) => void;
  readonly announceApprovalHit?: (hit: UserApprovalHit) => void;
  readonly revokePluginAccess?: (reason: string) => void;
  /** No model is offered what they forbid. */
  readonly hideDeniedTools?: (denyRules: readonly StoredPermissionRule[]) => void;
}

/** The one authority that says what a tool may do. Whatever changes the policy voids the decisions made before. */
export class PermissionManager implements PolicyState {
  readonly permissionsFilePath: string;
  readonly projectRuleScopes: ProjectRules;
  readonly alwaysAllowed = new Map<string, 'read' | 'write'>();
  readonly judgeBreaker = new JudgeCircuitBreaker();
  /**
   * Field initialisers run before the constructor body and in order, so #needs and the other
   * private fields don't exist yet. ReviewDispatch can keep the reference here but must not use
   * them while it is being made.
   */
  readonly review = new ReviewDispatch(this);
  /**
   * Assigning to this field does not move the epoch. setRules does so itself; whoever changes the
   * list another way has to call rulesChanged or raisePolicyGeneration.
   */
  rules: StoredPermissionRule[] = [];
  rulesLoadError: Error | undefined;

  readonly #needs: PermissionManagerNeeds;
  readonly #stored: UserRules;
  readonly #grants = new SessionGrants();
  readonly #decisions: IssuedDecisions;
  /**
   * Takes a function, not a value, because the epoch cannot be computed yet and changes later on.
   */
  readonly #shells = new ShellAuthorizations(() => this.getPolicyEpoch());
  #mode: PermissionMode = DEFAULT_PERMISSION_MODE;
  #generation = 0;
  #shellConsent: string;
  #reviewer: ReviewerInstallation | undefined;

  constructor(needs: PermissionManagerNeeds) {
    this.#needs = needs;
    this.permissionsFilePath = needs.permissionsFilePath;
    this.projectRuleScopes = needs.projectRuleScopes;
    this.#stored = new UserRules(this);
    // Needs #needs, so it comes after that assignment. It is the starting value against which
    // refreshShellSessionConsent compares.
    this.#shellConsent = this.#currentShellConsent();
    // These callbacks let each recheck see the policy of that moment instead of the one at
    // construction.
    this.#decisions = new IssuedDecisions({
      getPolicyEpoch: () => this.getPolicyEpoch(),
      storeError: () => this.storeError(),
      automationPause: (sessionId) => this.getAutomatedApprovalPauseReason(sessionId),
      surfaceChoice: (sessionId, kind) => this.#surfaceChoice(sessionId, kind),
      isIssuedBrowserScope: needs.isIssuedBrowserScope ?? (() => false),
    });
  }

  // What a call may do.

  checkDetailed(
    toolName: string,
    source: ToolSource,
    category: ToolCategory,
    input: Readonly<Record<string, unknown>> | undefined,
    context: PermissionContext,
  ): PermissionDecision {
    if (input) return this.evaluatePermission(toolName, source, category, input, context);
    const admissionDenial = { code: 'missing-input', reason: 'A tool call cannot be judged without its input.' };
    // The call is still evaluated, so the refusal is an issued decision like any other. As context
    // is spread last, a denial that it already carries wins over this one.
    return this.evaluatePermission(toolName, source, category, input, { admissionDenial, ...context });
  }

  /** Without an input: of a connection. */
  evaluatePermission(
    toolName: string,
    source: ToolSource,
    category: ToolCategory,
    input: Readonly<Record<string, unknown>> | undefined,
    context: PermissionContext,
  ): PermissionDecision {
    const call = { toolName, source, category, input, context };
    // Without a folder no project rules apply; that is different from a project whose rules could
    // not be read.
    const project = context.projectRulesCwd === undefined ? undefined : this.#projectOf(context.projectRulesCwd);
    const draft = gatherEvidence(call, this.#policyOf(context, project), this.#needs.evidence);
    // Unreadable project rules refuse the call, as they might have contained a denial. A denial
    // already in the draft keeps its own reason.
    const unreadable = project?.ok === false && { code: 'policy-unreadable', reason: project.error.message };
    const decision = this.pipelineResult(
      unreadable ? { ...draft, admissionDenial: draft.admissionDenial ?? unreadable } : draft,
      context,
    );
    // Only the built-in shell is recorded; a tool from another source in the same category gets no
    // shell authorization.
    const shell = category === 'shell' && source === 'builtin' ? shellCallOf(call) : undefined;
    if (shell) {
      const { dialect, command, cwd, plan } = shell;
      // Ties the exact command, folder, dialect and plan to this decision, so the authorization
      // cannot be looked up by a decision for another command.
      this.#shells.record(decision, { toolName, dialect, command, cwd, planIdentity: plan?.identity });
    }
    return decision;
  }

  pipelineResult(draft: PipelineDraft, context?: PermissionHostContext): PermissionDecision {
    return this.#decisions.issue(draft, context);
  }

  recheckPermission(decision: PermissionDecision): PermissionDecision {
    const { decision: again, isUnchanged } = this.#decisions.recheck(decision);
    // The recheck returns a new object, and the shell authorization must follow it. If the outcome
    // changed, it is dropped, so the command cannot run on the earlier answer.
    if (isUnchanged) this.#shells.carryOver(decision, again);
    else this.#shells.drop(decision);
    return again;
  }

  resolveReviewedPermission(decision: PermissionDecision, review: ReviewerDispatchResult): PermissionDecision {
    return this.#decisions.resolveReviewed(decision, review);
  }

  resolveRememberedPermission(decision: PermissionDecision, remembered: string): PermissionDecision {
    return this.#decisions.resolveRemembered(decision, remembered);
  }

  issuedRequestOf(decision: PermissionDecision): IssuedPermissionRequest | undefined {
    return this.#decisions.get(decision);
  }

  /** For a decision that was only made to see what it would be. */
  forgetDecision(decision: PermissionDecision): void {
    this.#decisions.forget(decision);
  }

  get shellAuthorizations(): ShellAuthorizations {
    return this.#shells;
  }

  // The policy as a whole.

  getPolicyEpoch(): string {
    // Three parts in one string: generation 3, project revision 0 and consent '0' give '3:0:0'. A
    // difference in any of them is a different epoch. The consent is the remembered one, so a
    // change in it shows only after refreshShellSessionConsent.
    return [this.#generation, this.projectRuleScopes.getRevision(), this.#shellConsent].join(':');
  }

  raisePolicyGeneration(): void {
    // Only goes up, so a return to an earlier setting does not revive old decisions: from auto to
    // strict and back raises it twice.
    this.#generation += 1;
  }

  broadcastConfigChanged(): void {
    this.#needs.announceChange?.();
  }

  revokeAllPluginAccess(reason: string): void {
    this.#needs.revokePluginAccess?.(reason);
  }

  rulesChanged(reason: string): void {
    // Comes first, so that the epoch has already moved when plugins lose access and tools are
    // hidden.
    this.#policyChanged();
    this.revokeAllPluginAccess(reason);
    this.#needs.hideDeniedTools?.(this.getVisibilityDenyRules());
  }

  /** While there is one, every call is refused. */
  storeError(): string | undefined {
    // A failure to load the rules takes precedence. The settings are asked anew each time, so the
    // block lifts by itself once they can be read.
    return this.rulesLoadError?.message ?? this.#needs.settingsError?.();
  }

  get mode(): PermissionMode {
    return this.#mode;
  }

  set mode(mode: PermissionMode) {
    // Setting the same mode again must not void decisions that are still waiting.
    if (mode === this.#mode) return;
    this.#mode = mode;
    this.raisePolicyGeneration();
    this.#needs.announceMode?.(mode);
  }

  getMode(): PermissionMode {
    return this.#mode;
  }

  /** For this run alone. */
  setMode(mode: PermissionMode): void {
    // Goes through the setter, which raises the generation if the mode differs. The broadcast
    // follows in either case.
    this.mode = mode;
    this.broadcastConfigChanged();
  }

  /** The mode holds once it is written down. */
  async setModePersist(mode: PermissionMode): Promise<void> {
    // Written before it is applied: if the write fails, the promise rejects and the mode in memory
    // stays as it was.
    await this.#stored.updateRulesFile((file) => {
      file.mode = mode;
    });
    this.setMode(mode);
  }

  /** Those that the host itself brings along. */
  setRules(rules: readonly StoredPermissionRule[]): void {
    // A copy, so that later changes to the host's own array don't enter the policy without a new
    // epoch.
    this.rules = [...rules];
    this.raisePolicyGeneration();
  }

  getVisibilityDenyRules(): StoredPermissionRule[] {
    // Reads the user's rules alone; denials from a project or a conversation hide no tools, but
    // still count when a call is judged.
    return this.rules.filter(({ action }) => action === 'deny');
  }

  ensureProjectRulesLoaded(folder: string): Promise<ProjectRulesState> {
    return this.projectRuleScopes.ensureLoaded(folder);
  }

  // What the user allowed or forbade for good.

  loadRulesFromFile(): void {
    this.#stored.loadRulesFromFile();
    // Must follow the load, since it reads the rules just loaded.
    this.#needs.hideDeniedTools?.(this.getVisibilityDenyRules());
  }

  /**
   * The types are taken from UserRules, so the signatures cannot drift apart. An arrow is needed
   * because #stored is assigned only later, in the constructor; it also lets the method be passed
   * around without its object.
   */
  addRulePersist: UserRules['addRulePersist'] = (...rule) => this.#stored.addRulePersist(...rule);
  addAlwaysAllowedPersist: UserRules['addAlwaysAllowedPersist'] = (...tool) =>
    this.#stored.addAlwaysAllowedPersist(...tool);
  addAlwaysDeniedPersist: UserRules['addAlwaysDeniedPersist'] = (tool) => this.#stored.addAlwaysDeniedPersist(tool);
  removeRulePersist: UserRules['removeRulePersist'] = (...rule) => this.#stored.removeRulePersist(...rule);
  listScopedRules: UserRules['listScopedRules'] = () => this.#stored.listScopedRules();

  /** Rules that open a path go with the folder in which it lies. */
  prunePathGrantsUnderRoot: UserRules['prunePathGrantsUnderRoot'] = (...root) =>
    this.#stored.prunePathGrantsUnderRoot(...root);
  countPathGrantsUnderRoot: UserRules['countPathGrantsUnderRoot'] = (...root) =>
    this.#stored.countPathGrantsUnderRoot(...root);

  networkRuleDecision(question: NetworkRuleQuestion): Promise<NetworkRuleDecision | undefined> {
    // The bare name is the imported function, not this method, so there is no recursion.
    // checkNetworkPermission below works alike.
    return networkRuleDecision(this, question);
  }

  checkNetworkPermission(request: NetworkRequest, context: PermissionContext): Promise<NetworkPermission> {
    return checkNetworkPermission(this, request, context);
  }

  /** Of an address that a call loads, or is led on to. */
  checkNetworkRules(
    url: string,
    folder: string,
    allowPrivateNetworks: boolean,
  ): Pick<RuleVerdict, 'admissionDenial' | 'decision' | 'exfiltration'> {
    const project = this.#projectOf(folder);
    // As for a call, project rules that cannot be read refuse the address instead of being
    // skipped.
    if (!project.ok) return { admissionDenial: project.error.message };
    const intent = { kind: 'webfetch', url, privateNetwork: allowPrivateNetworks } as const;
    // Only the user's and the project's rules are matched here; the rules of a conversation are
    // not passed in.
    return matchToolRules(intent, folder, this.rules, project.rules);
  }

  // Who reviews calls in the user's place.

  get reviewer(): ReviewerInstallation | undefined {
    return this.#reviewer;
  }

  setReviewer(installation: ReviewerInstallation): void {
    // Wrapped before it is kept, so whoever reads reviewer gets the classifier with failingHigh
    // around it. A new reviewer also voids what was decided under the former one.
    this.#reviewer = { ...installation, classifier: failingHigh(installation.classifier) };
    this.raisePolicyGeneration();
  }

  dispatchReviewer: ReviewDispatch['dispatch'] = (...call) => this.review.dispatch(...call);
  setJudge: ReviewDispatch['setJudge'] = (...judge) => this.review.setJudge(...judge);

  /**
   * There is one breaker for all conversations, so the limits passed last hold for every one of
   * them.
   */
  getJudgeBreaker(limits: JudgeBreakerLimits): JudgeCircuitBreaker {
    this.judgeBreaker.setLimits(limits);
    return this.judgeBreaker;
  }

  /** What became of a refusal that the model was allowed to answer counts only now. */
  resolveReviewerChoice(sessionId: string, invocationId: string, decision: 'allow' | 'ask' | 'deny'): void {
    // Counted under the root, so refusals in several child conversations add up to one pause
    // instead of each starting from zero.
    this.judgeBreaker.record(rootSessionOf(sessionId), decision, invocationId);
  }

  getRecentlyDenied(): RecentlyDeniedStore | undefined {
    // The store that came with the reviewer goes before the one given at construction.
    return this.#reviewer?.recentlyDenied ?? this.#needs.recentlyDenied;
  }

  getAutomatedApprovalPauseReason(sessionId: string | undefined): JudgePause | undefined {
    // A call without a conversation has no count of its own and is never paused.
    return sessionId === undefined ? undefined : this.judgeBreaker.pauseReason(rootSessionOf(sessionId));
  }

  /** The user speaks again, so the reviewer's refusals no longer count. Agents, routines and peers don't call it. */
  beginUserTurn(sessionId: string): void {
    this.judgeBreaker.beginTurn(rootSessionOf(sessionId));
  }

  // What holds for one conversation.

  get sessionRules(): Map<string, StoredPermissionRule[]> {
    return this.#grants.rules;
  }

  sessionRulesFor(sessionId: string | undefined): readonly StoredPermissionRule[] {
    return this.#grants.rulesFor(sessionId);
  }

  get browserSites(): SessionGrants['browserSites'] {
    return this.#grants.browserSites;
  }

  addSessionRule(sessionId: string, pattern: string): void {
    // Has to come before the new rule is added. If consent had changed and were noticed only
    // later, dropping the old shell grants would take the new one with it.
    this.refreshShellSessionConsent();
    if (!sessionId) throw new Error('A session rule requires its conversation session');
    const rule = newStoredRule({ pattern, action: 'allow' });
    // Tests the pattern of the finished rule, not the raw text. For one conversation only shell
    // commands and network access can be opened; a pattern such as Write(...) throws and leaves
    // the grants untouched.
    if (!/^(?:Bash|PowerShell|Network)\(/.test(rule.pattern)) {
      throw new Error(`A session rule must be a Bash(...), PowerShell(...) or Network(...) rule; got ${pattern}`);
    }
    this.#grants.addRule(sessionId, rule);
    this.#policyChanged();
  }

  addFloorSessionGrant(sessionId: string, floor: CodedReason): void {
    // As in addSessionRule, outdated shell grants go first so that the new one isn't lost with
    // them.
    this.refreshShellSessionConsent();
    this.#grants.addFloorGrant(sessionId, floor);
    this.#policyChanged();
  }

  refreshShellSessionConsent(): void {
    const current = this.#currentShellConsent();
    if (current === this.#shellConsent) return;
    // Remembered before the change is announced, so listeners who ask for the epoch already see
    // the new consent, and a nested call returns early.
    this.#shellConsent = current;
    this.#grants.dropShellGrants();
    this.#policyChanged();
  }

  setUserOwnedSurfaceChoice(sessionId: string, surface: UserOwnedSurface, choice: UserOwnedSurfaceChoice): void {
    // The generation stays as it is. The choice is looked up through #surfaceChoice whenever a
    // decision needs it.
    this.#grants.surfaceChoices.set(sessionId, surface, choice);
  }

  clearUserOwnedSurfaceChoices(sessionId: string): void {
    this.#grants.surfaceChoices.clear(sessionId);
  }

  /** True when anything was allowed in it, or in a conversation that ends with it. */
  endSession(sessionId: string): boolean {
    // Only the root may clear the count. If a child could, ending it would lift the pause for the
    // whole family.
    if (rootSessionOf(sessionId) === sessionId) this.judgeBreaker.forget(sessionId);
    const { changesPolicy, hasEnded } = this.#grants.end(sessionId);
    // A conversation that had granted nothing ends without voiding the decisions of others.
    if (changesPolicy) this.#policyChanged();
    return hasEnded;
  }

  /** Tells the user that an earlier answer of theirs let a call run. */
  discloseUserApprovalHit(hit: UserApprovalHit): void {
    this.#needs.announceApprovalHit?.(hit);
  }

  #policyChanged(): void {
    this.raisePolicyGeneration();
    this.broadcastConfigChanged();
  }

  #currentShellConsent(): string {
    return this.#needs.shellConsentRevision?.() ?? '0';
  }

  #surfaceChoice(sessionId: string | undefined, kind: UserOwnedSurface): UserOwnedSurfaceChoice {
    // A blank id belongs to no conversation, and a suspended one may not use its grants. The
    // stored choice is left in place and merely not consulted.
    if (!sessionId?.trim() || isSessionGrantSuspended(sessionId)) return 'ask';
    return this.#grants.surfaceChoices.get(sessionId, kind);
  }

  #projectOf(folder: string): ProjectRulesState {
    // Synchronous, unlike ensureProjectRulesLoaded, so a call is judged on the state at hand.
    return this.projectRuleScopes.stateFor(folder);
  }

  #policyOf({ sessionId }: PermissionContext, project: ProjectRulesState | undefined): PolicyOfCall {
    // An unreadable project contributes no rules here; evaluatePermission adds the denial that
    // keeps this from opening anything.
    const projectRules = project?.ok ? project.rules : [];
    // The rule lists stay separate and in a fixed order: the user's, the project's, the
    // conversation's. They are read at the time of the call, so the next call sees a new rule at
    // once.
    return {
      mode: this.#mode,
      rules: [this.rules, projectRules, this.#grants.rulesFor(sessionId)],
      alwaysAllowed: this.alwaysAllowed,
      projectRoot: project?.projectRoot,
      hasFloorSessionGrant: this.#grants.hasFloorGrant(sessionId),
    };
  }
}
