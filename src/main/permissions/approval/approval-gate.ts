/*
 * Puts a tool's question to the window that holds its conversation and resolves the caller's
 * promise with the decision. requestAndWait checks the request, refuses when nobody can see it,
 * signs a card and hands it to OpenQuestions, which holds the waiting entries that the other
 * methods look up by id. Answers come in through respond or the two fresh-identity methods and
 * meet in one private method that checks the proof, judges the content, notes the side effects and
 * settles. A bad proof leaves the question open, while a proven answer that asks for too much ends
 * it as a denial.
 */
import type { ApprovalCard, ApprovalResponse, ShellRuleSuggestion } from '../../../shared/approval.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import {
  isRemoteControllerBoundToSession,
  refreshRemoteControllerBoundToSession,
} from '../../../shared/remote-controller.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { t } from '../../../i18n/runtime.ts';
import { createLogger } from '../../logging/logger.ts';
import { isIssuedToolApprovalWait, withToolApprovalWait } from '../../tool-execution/ceiling.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';
import { folderIdentityOf } from '../folder-identity.ts';
import { AnswerReceipts } from './answer-receipts.ts';
import { judgeAnswer } from './answer-rules.ts';
import { CardSigner, verifyApprovalIntegrity } from './approval-card.ts';
import type { ApprovalSurface } from './approval-surfaces.ts';
import { denial } from './decision-marks.ts';
import { approvalNotificationBody } from './notification-line.ts';
import {
  type OpenQuestion,
  OpenQuestions,
  type OpenQuestionsNeeds,
  type PendingApprovalObserver,
} from './open-questions.ts';
import { ApprovalPolicyChanges } from './policy-changes.ts';
import type { PolicyDocument } from './policy-document.ts';
import { assertAskable } from './request-rules.ts';
import { type ApprovalSnapshot, snapshotOf } from './request-snapshot.ts';

// The one place where the host asks a person and waits. An answer counts when it comes from where the question was shown,
// repeats the proof that only the card holds, and grants nothing that the card did not offer.

const log = createLogger('approval-gate');

/**
 * What the host supplies. With all of its own fields left out, the gate still asks, using the
 * default waiting time and requiring explicit approval.
 */
export interface ApprovalGateNeeds extends OpenQuestionsNeeds {
  readonly policy?: () => Pick<PolicyDocument, 'requireExplicitApproval'>;
  readonly userWaitMs?: number;
  /** Shows a line on the desktop. */
  readonly notify?: (notification: { kind: 'approval'; title: string; body: string }) => unknown;
  /**
   * Used for the name of the conversation in the desktop notification.
   */
  readonly titleOf?: (sessionId: string) => string | undefined;
  /** Nobody can be asked, and somebody may want to hear of each refusal. */
  readonly headless?: { readonly onDenied?: (request: ApprovalRequest) => void };
  /**
   * Only an exact true marks the card; leaving the function out counts as not refused.
   */
  readonly isHomeRefused?: () => boolean;
  readonly suggestShellRule?: (request: ApprovalRequest) => Promise<ShellRuleSuggestion | undefined>;
}

export class ApprovalFreshIdentityRequiredError extends CodedError {
  constructor(requestId: string) {
    super(
      'approval-fresh-identity-required',
      `Approval ${requestId} belongs to a Tailnet controller and must be answered through a fresh-identity path`,
    );
    this.name = 'ApprovalFreshIdentityRequiredError';
  }
}

type Changes = ApprovalPolicyChanges;
type Receipts = AnswerReceipts;

const CONTROLLER_GONE = 'Remote controller authentication or session binding is unavailable.';
const TARGET_CHARS = 500;
/**
 * In order of preference: the first of these arguments that holds text describes what a call is
 * about.
 */
const TARGET_ARGUMENTS = ['url', 'path', 'file_path', 'command', 'tabId'];

export class ApprovalGate {
  readonly isHeadlessExec: boolean;
  readonly #needs: ApprovalGateNeeds;
  readonly #open: OpenQuestions;
  readonly #signer = new CardSigner();
  readonly #policyChanges: ApprovalPolicyChanges;
  readonly #receipts = new AnswerReceipts();

  constructor(needs: ApprovalGateNeeds) {
    this.#needs = needs;
    this.isHeadlessExec = needs.headless !== undefined;
    this.#open = new OpenQuestions(needs);
    this.#policyChanges = new ApprovalPolicyChanges(this.#open.get);
  }

  async requestAndWait(request: ApprovalRequest): Promise<ApprovalDecision> {
    const { headless, surfaces, suggestShellRule } = this.#needs;
    // Throws on a malformed question, which rejects the promise before anybody is told of it.
    assertAskable(request, surfaces);
    // Checked before the suggestion, so no work goes into a card that nobody would see.
    if (headless || !this.#open.surfaceOf(request)) return this.#refuseUnseen(request);

    // A suggestion is a convenience: if it fails, the card is shown without a rule.
    const shellRule = await suggestShellRule?.(request).catch((error: unknown) => {
      log.warn({ err: error }, 'no rule could be derived for a command');
      return undefined;
    });
    // Passed on as a function, so the question opens when the wrapper calls it and not before. A
    // wrapper that came with the request is used only if it passes the check below.
    const wait = async () => this.#ask(request, shellRule);
    const { toolApprovalWait } = request;
    return isIssuedToolApprovalWait(toolApprovalWait) ? toolApprovalWait(wait) : withToolApprovalWait(wait);
  }

  /** An answer from a window. One that doesn't belong to an open question of that window changes nothing. */
  respond(response: ApprovalResponse, window: ApprovalSurface): ApprovalDecision | undefined {
    // A wrong window gets the same undefined as an unknown id; only the log tells them apart.
    if (!this.canAccessRendererRequest(response.requestId, window, 'desk')) return undefined;
    return this.#resolve(response, 'desk', false);
  }

  async resolveFromDesktopRendererWithFreshIdentity(
    requestId: string,
    response: ApprovalResponse,
    window: ApprovalSurface,
  ): Promise<ApprovalDecision | undefined> {
    // Checked here before any refresh is started for a window that may not answer, and again
    // afterwards.
    if (!this.canAccessRendererRequest(requestId, window, 'desk')) return undefined;
    return this.#resolveFresh(requestId, response, 'desk', window);
  }

  /** For who shows questions somewhere else, with the proof that the notice carried. */
  resolveWithFreshIdentity(
    requestId: string,
    response: ApprovalResponse,
    answeredBy = 'desk',
  ): Promise<ApprovalDecision | undefined> {
    // No window is passed, so the ownership check is skipped and the proof from the card has to
    // show that the sender knows the question.
    return this.#resolveFresh(requestId, response, answeredBy);
  }

  /** Somebody outside the windows drives the turn that asks: they must still be who they were. */
  needsFreshIdentity(requestId: string): boolean {
    return this.#open.get(requestId)?.request.remoteControllerAuthority !== undefined;
  }

  canAccessRendererRequest(requestId: string, window: Pick<ApprovalSurface, 'id'>, answeredBy: string): boolean {
    const request = this.#open.get(requestId)?.request;
    if (!request) return false;
    // Asks for the current surface of the request, so a window that has handed the conversation
    // over loses access.
    if (this.#open.surfaceOf(request)?.id === window.id) return true;
    // Only names the rule in the log: questions bound to a terminal tab are told apart from those
    // bound to a conversation.
    const owner = request.egressHost?.terminalTabId === undefined ? 'surface' : 'terminal';
    this.#open.audit(request, `${owner}-owner-required`, '-> response-rejected', answeredBy);
    return false;
  }

  listPending(window: Pick<ApprovalSurface, 'id'>): ApprovalCard[] {
    return this.#open.all().flatMap(({ surface, card }) => (surface.id === window.id ? [card] : []));
  }

  observePendingApprovals(observer: PendingApprovalObserver): () => void {
    return this.#open.observe(observer);
  }

  cancelPendingRequest(requestId: string, sessionId: string, reason = 'caller-abort'): boolean {
    const entry = this.#open.get(requestId);
    // An unknown id ends here as well, as its missing category isn't 'tool'. Questions of other
    // categories can't be cancelled this way.
    if (entry?.request.category !== 'tool' || entry.request.sessionId !== sessionId) return false;
    this.#open.cancel(entry, reason);
    return true;
  }

  getRequestSnapshot(requestId: string): ApprovalSnapshot | undefined {
    const entry = this.#boundEntry(requestId);
    return entry && snapshotOf(entry);
  }

  /**
   * Answers only for questions about a folder outside the allowed ones; for others it gives
   * undefined.
   */
  getApprovalSentenceState(requestId: string) {
    const request = this.#boundEntry(requestId)?.request;
    if (request?.kind !== 'out-of-allowed-dir' || !request.outOfAllowedDir) return undefined;
    const { toolName, toolCategory, source = 'builtin', allowedChoices, outOfAllowedDir } = request;
    return { toolName, toolCategory, source, allowedChoices, ...outOfAllowedDir };
  }

  /** What a conversation waits for, in a few words. */
  pendingSessionApproval(sessionId: string): { toolName: string; target: string } | undefined {
    // Takes the first match, so of several open questions in one conversation a single one is
    // reported. Those whose controller is no longer bound are passed over.
    const entry = this.#open.all().find(({ request }) => request.sessionId === sessionId && isBound(request));
    if (!entry) return undefined;
    const { toolName, browserSite, outOfAllowedDir, egressHost, args } = entry.request;
    const argument = TARGET_ARGUMENTS.map((name) => args[name]).find((value) => typeof value === 'string');
    // The specific subject wins over a plain argument, and the tool's name is the last resort. A
    // write_file call with path '/w/a.txt' and none of the special subjects gives '/w/a.txt'.
    const target = browserSite?.site ?? outOfAllowedDir?.candidatePath ?? egressHost?.host ?? argument ?? toolName;
    // Masked before it is cut: the other way round, the cut could split a sensitive value so that
    // its rest is no longer recognised.
    return { toolName, target: maskSensitiveData(String(target)).masked.slice(0, TARGET_CHARS) };
  }

  notificationBody = (request: ApprovalRequest): string => approvalNotificationBody(request, this.#needs.titleOf);

  // What answers change in the policy.
  beginExactApprovalSave: Changes['beginExactApprovalSave'] = (...args) =>
    this.#policyChanges.beginExactApprovalSave(...args);
  /**
   * These arrow fields stay bound to this gate when they are handed on alone, and they take their
   * signatures from the class that does the work.
   */
  completeExactApprovalSave: Changes['completeExactApprovalSave'] = (...args) =>
    this.#policyChanges.completeExactApprovalSave(...args);
  beginApprovalRuleSave: Changes['beginApprovalRuleSave'] = (...args) =>
    this.#policyChanges.beginApprovalRuleSave(...args);
  completeApprovalRuleSave: Changes['completeApprovalRuleSave'] = (...args) =>
    this.#policyChanges.completeApprovalRuleSave(...args);
  recordApprovedDirectoryMutation: Changes['recordApprovedDirectoryMutation'] = (...args) =>
    this.#policyChanges.recordApprovedDirectoryMutation(...args);
  consumeApprovalPolicyMutation: Changes['consumeApprovalPolicyMutation'] = (...args) =>
    this.#policyChanges.consumeApprovalPolicyMutation(...args);
  allowsPolicyTransition: Changes['allowsPolicyTransition'] = (...args) =>
    this.#policyChanges.allowsPolicyTransition(...args);

  // What answers allow beside their choice.
  consumeBrowserSiteChoice: Receipts['consumeBrowserSiteChoice'] = (...args) =>
    this.#receipts.consumeBrowserSiteChoice(...args);
  consumeUserOwnedSurfaceChoice: Receipts['consumeUserOwnedSurfaceChoice'] = (...args) =>
    this.#receipts.consumeUserOwnedSurfaceChoice(...args);

  disposeAll(): void {
    this.#open.disposeAll();
  }

  #ask(request: ApprovalRequest, shellRule: ShellRuleSuggestion | undefined): Promise<ApprovalDecision> {
    // Ids are the key for answers, so a second question under an open id would make them
    // ambiguous. The check sits here because another request may have opened it during the wait
    // for the suggestion.
    if (this.#open.get(request.id)) throw new Error(`approval: ${request.id} is being asked already`);
    // Looked up again, since the window may have closed while the suggestion was being made.
    const surface = this.#open.surfaceOf(request);
    if (!surface) return Promise.resolve(this.#refuseUnseen(request));
    const { policy, isHomeRefused, userWaitMs = TOOL_TIMEOUT_POLICY.approvalGateUserWaitMs } = this.#needs;
    // The folder of a network question goes before the one in which the call runs.
    const projectCwd = request.egressHost?.projectCwd ?? request.evaluationContext?.executionCwd;
    // Explicit approval is the default: only a policy that says false turns it off, and
    // forceExplicit on the request overrides even that. With no policy function, undefined !==
    // false gives true.
    const card = this.#signer.sign(request, {
      shellRule,
      projectCwd,
      homeFolderRefused: isHomeRefused?.() === true,
      requireExplicit: request.forceExplicit === true || policy?.().requireExplicitApproval !== false,
    });
    // Taken when the card is made and kept with the question, so that it describes the folder as
    // it was when the user was asked.
    const folder = projectCwd === undefined ? undefined : folderIdentityOf(projectCwd);
    const decision = this.#open.ask({ request, card, folder }, surface, userWaitMs);
    // The question can be over already, for instance when its abort signal had fired; then there
    // is nothing to announce.
    if (this.#open.get(request.id)) this.#notify(request);
    return decision;
  }

  #notify(request: ApprovalRequest): void {
    // The question is open by now, so a failing notification is logged and must not reject the
    // caller's wait.
    try {
      const title = t('be_approvalGate.notificationTitle');
      this.#needs.notify?.({ kind: 'approval', title, body: this.notificationBody(request) });
    } catch (error) {
      log.warn('a notification of an open question failed: %s', errorMessageOf(error));
    }
  }

  /**
   * Renews the controller's identity before the answer counts. Requests without a controller skip
   * the refresh and go straight on.
   */
  async #resolveFresh(requestId: string, response: ApprovalResponse, answeredBy: string, window?: ApprovalSurface) {
    const entry = this.#open.get(requestId);
    if (!entry) return undefined;
    const { remoteControllerAuthority: authority, sessionId } = entry.request;
    const isStillBound = !authority || (await refreshRemoteControllerBoundToSession(authority, sessionId));
    // Compares the entry and not just the id: during the refresh the question may have been
    // settled, or the id may stand for a new one.
    if (this.#open.get(requestId) !== entry) return undefined;
    // The question ends as a denial, whatever choice the response carries, because the one who
    // drove the turn can no longer be confirmed.
    if (!isStillBound) {
      const decision = denial(requestId, CONTROLLER_GONE);
      this.#open.audit(entry.request, 'controller-gone', '→ deny-once', answeredBy);
      entry.settle(decision);
      return decision;
    }
    // During the wait the question may have moved to another window.
    if (window && !this.canAccessRendererRequest(requestId, window, answeredBy)) return undefined;
    // The checked id replaces the one in the response, so the question that was verified is the
    // one that gets answered.
    return this.#resolve({ ...response, requestId }, answeredBy, true);
  }

  /**
   * The order matters: identity, then proof, then content. The first two leave the question open
   * when they fail; the third settles it.
   */
  #resolve(response: ApprovalResponse, answeredBy: string, isFresh: boolean): ApprovalDecision | undefined {
    const entry = this.#open.get(response.requestId);
    if (!entry) return undefined;
    const { request, card } = entry;
    if (request.remoteControllerAuthority?.kind === 'tailnet-controller' && !isFresh) {
      throw new ApprovalFreshIdentityRequiredError(request.id);
    }
    if (!verifyApprovalIntegrity(card, response)) {
      this.#open.audit(request, 'integrity-mismatch', '-> response-rejected', answeredBy);
      return undefined; // whoever sent it has not seen the card: the user can still answer
    }
    // The proof was right, so this answer belongs to the card and nothing is left to wait for if
    // it oversteps.
    const judged = judgeAnswer(request, response);
    if ('rejection' in judged) {
      this.#open.audit(request, 'host-rejected', `reason=${judged.rejection} → deny-once`, answeredBy);
      const decision = denial(request.id, judged.rejection, 'host-rejected');
      entry.settle(decision);
      return decision;
    }
    const { decision } = judged;
    // Receipts and policy changes are noted before settling, because settling wakes the caller,
    // who may ask for them at once.
    this.#receipts.noteAnswer(request, decision);
    this.#policyChanges.noteAnswer(entry, decision, decision.rememberPattern !== undefined);
    this.#open.audit(request, 'answered', `→ ${decision.choice}`, answeredBy);
    entry.settle(decision);
    return decision;
  }

  /**
   * Tells the headless listener, if there is one, and leaves the decision to OpenQuestions, so
   * both kinds of unseen request end alike.
   */
  #refuseUnseen(request: ApprovalRequest): ApprovalDecision {
    this.#needs.headless?.onDenied?.(request);
    return this.#open.refuseUnseen(request);
  }

  /**
   * A question whose controller is no longer bound is treated as if it did not exist, though it
   * stays open until it is answered, cancelled or runs out.
   */
  #boundEntry(requestId: string): OpenQuestion | undefined {
    const entry = this.#open.get(requestId);
    return entry && isBound(entry.request) ? entry : undefined;
  }
}

/**
 * Looks at the binding as it stands, without renewing it, so it can serve synchronous lookups. An
 * ordinary request without a controller counts as bound.
 */
const isBound = ({ remoteControllerAuthority, sessionId }: ApprovalRequest) =>
  isRemoteControllerBoundToSession(remoteControllerAuthority, sessionId);
