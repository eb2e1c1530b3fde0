/*
 * Holds the approval questions that are waiting, shows each on a surface and turns whatever ends
 * it into one decision. `ask` stores an entry and returns a promise. The deadline, an abort, a
 * shutdown, a lost surface and an answer from outside all end it through the entry's `settle`,
 * where removal from the map decides who came first. When the surfaces change, entries move to
 * their new surface or are refused. Observers and the audit log are told along the way.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { ApprovalCard } from '../../../shared/approval.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';
import type { FolderIdentity } from '../folder-identity.ts';
import type { ApprovalSurface, ApprovalSurfaceResolver } from './approval-surfaces.ts';
import { type AuditedPlan, formatApprovalAuditFields } from './audit-fields.ts';
import { denial, nobodyToAsk } from './decision-marks.ts';

// The questions that wait for an answer. Each ends exactly once: with its answer, at its deadline, with whoever asked, or
// when no window is left to show it.

const log = createLogger('approval-gate');

export interface ShownQuestion {
  readonly request: ApprovalRequest;
  readonly card: ApprovalCard;
  /** The project as it was when the question came up: an answer is not for another folder that took its place. */
  readonly folder: FolderIdentity | undefined;
}

export interface OpenQuestion extends ShownQuestion {
  /**
   * Replaced when the question moves. `settle` reads it at the end, so the closing message goes to
   * the surface that shows the card by then.
   */
  surface: ApprovalSurface;
  readonly settle: (decision: ApprovalDecision) => void;
}

/** What somebody may show who answers in place of a window. */
export interface PendingApprovalNotice extends Pick<
  ApprovalCard,
  'nonce' | 'hmac' | 'category' | 'kind' | 'sessionId' | 'allowedChoices' | 'source' | 'toolName'
> {
  readonly requestId: string;
}

export interface PendingApprovalObserver {
  onPending(notice: PendingApprovalNotice): void;
  onSettled(requestId: string, decision: ApprovalDecision): void;
}

export interface OpenQuestionsNeeds {
  readonly surfaces: ApprovalSurfaceResolver;
  readonly auditLogger?: { log(row: object): unknown } | undefined;
}

const NO_SESSION = 'approval-gate';

export class OpenQuestions {
  readonly #needs: OpenQuestionsNeeds;
  readonly #entries = new Map<string, OpenQuestion>();
  readonly #observers = new Set<PendingApprovalObserver>();
  readonly #stopFollowing: () => void;
  /**
   * True from the queueing of a pass until it runs, so several surface changes in a row lead to
   * one pass.
   */
  #isFollowing = false;
  #isDisposed = false;

  constructor(needs: OpenQuestionsNeeds) {
    this.#needs = needs;
    this.#stopFollowing = needs.surfaces.onChanged(() => this.#followSurfaces());
  }

  get = (requestId: string): OpenQuestion | undefined => this.#entries.get(requestId);
  /**
   * A copy, because settling an entry deletes it from the map while a caller walks the list.
   */
  all = (): OpenQuestion[] => [...this.#entries.values()];

  surfaceOf({ sessionId, egressHost }: ApprovalRequest): ApprovalSurface | null {
    return this.#needs.surfaces.resolve(sessionId, egressHost?.terminalTabId);
  }

  /**
   * The id has to be unique among the open questions, as the map and `settle` know a question by
   * it alone. Deadlines and aborts resolve the promise with a denial; they don't reject it.
   */
  ask(question: ShownQuestion, surface: ApprovalSurface, userWaitMs: number): Promise<ApprovalDecision> {
    const { request, card } = question;
    const { id, abortSignal } = request;
    // A signal that has fired already never calls its listener.
    const cancelled = this.#isDisposed ? 'shutdown' : abortSignal?.aborted ? 'caller-abort' : undefined;
    // Such a question is never stored or shown, so there is no timer or listener to clear and
    // observers hear nothing of it.
    if (cancelled) return Promise.resolve(denial(id, `approval cancelled: ${cancelled}`));

    const { promise, resolve } = Promise.withResolvers<ApprovalDecision>();
    // The callback uses `entry`, which is declared further down. That works because a timer can't
    // fire before this synchronous code has finished.
    const timer = setTimeout(() => {
      this.audit(request, 'expired', '→ deny-once');
      entry.settle(denial(id, 'nobody answered in time', 'expired'));
    }, userWaitMs);
    const onAbort = () => this.cancel(entry, 'caller-abort');
    const entry: OpenQuestion = {
      ...question,
      surface,
      settle: (decision) => {
        // Whoever deletes the entry ends the question. A later call, say an abort right after an
        // answer, finds nothing to delete and changes nothing.
        if (!this.#entries.delete(id)) return;
        clearTimeout(timer);
        abortSignal?.removeEventListener('abort', onAbort);
        resolve(decision);
        send(entry.surface, CHANNELS.approval.settled, { requestId: id });
        this.#tell((observer) => observer.onSettled(id, decision));
      },
    };
    abortSignal?.addEventListener('abort', onAbort, { once: true });
    // Stored before it is sent, so an answer that comes back at once already finds its entry.
    this.#entries.set(id, entry);
    this.audit(request, 'asked', '');
    send(surface, CHANNELS.approval.request, card);
    this.#tell((observer) => observer.onPending(noticeOf(card)));
    return promise;
  }

  cancel({ request, settle }: OpenQuestion, reason: string): void {
    this.audit(request, 'cancelled', `reason=${reason} → deny-once`);
    settle(denial(request.id, `approval cancelled: ${reason}`));
  }

  /**
   * Only logs and builds the denial. For a question that is already open, `#follow` hands the
   * result to `settle`.
   */
  refuseUnseen(request: ApprovalRequest): ApprovalDecision {
    this.audit(request, 'no-approver', '→ deny-once');
    return nobodyToAsk(request.id);
  }

  observe(observer: PendingApprovalObserver): () => void {
    this.#observers.add(observer);
    return () => void this.#observers.delete(observer);
  }

  disposeAll(): void {
    // Set before the entries are cancelled, so a question asked from now on is denied instead of
    // being left open.
    this.#isDisposed = true;
    this.#stopFollowing();
    for (const entry of this.all()) this.cancel(entry, 'shutdown');
  }

  /**
   * An empty outcome, as with 'asked', would leave a space at the end, which `trimEnd` removes. A
   * logger that throws leads to a warning and doesn't stop the question.
   */
  audit(request: ApprovalRequest, event: string, outcome: string, answeredBy?: string): void {
    const plan = request.executionPlan as AuditedPlan | undefined;
    const fields = formatApprovalAuditFields({ ...request, answeredBy }, plan);
    const row = {
      timestamp: new Date().toISOString(),
      sessionId: request.sessionId ?? NO_SESSION,
      type: 'approval',
      output: `[approval:${event}] ${request.id} ${fields} ${outcome}`.trimEnd(),
    };
    try {
      this.#needs.auditLogger?.log(row);
    } catch (error) {
      log.warn('an approval was not written down: %s', errorMessageOf(error));
    }
  }

  /** Once the windows have settled who shows what: a conversation is often given up and taken over in one go. */
  #followSurfaces(): void {
    if (this.#isFollowing || this.#entries.size === 0) return;
    this.#isFollowing = true;
    queueMicrotask(() => {
      this.#isFollowing = false;
      for (const entry of this.all()) this.#follow(entry);
    });
  }

  /**
   * The old surface is told that the question is settled, so that it can drop the card, and the
   * new one gets the same card. The deadline isn't restarted by a move.
   */
  #follow(entry: OpenQuestion): void {
    const { request, card } = entry;
    const surface = this.surfaceOf(request);
    // Compared by identity: another object for the same window would count as a move.
    if (surface === entry.surface) return;
    if (!surface) return entry.settle(this.refuseUnseen(request));
    send(entry.surface, CHANNELS.approval.settled, { requestId: request.id });
    entry.surface = surface;
    send(surface, CHANNELS.approval.request, card);
  }

  #tell(news: (observer: PendingApprovalObserver) => void): void {
    // Walks a copy, so an observer may unsubscribe while it is being told. One that throws doesn't
    // keep the news from the rest.
    for (const observer of [...this.#observers]) {
      try {
        news(observer);
      } catch (error) {
        log.warn({ err: error }, 'an observer of open questions failed');
      }
    }
  }
}

/**
 * Copies named fields only, so whatever else the card holds stays out of the notice.
 */
function noticeOf(card: ApprovalCard): PendingApprovalNotice {
  const { id: requestId, nonce, hmac, category, kind, sessionId, allowedChoices, source, toolName } = card;
  return { requestId, nonce, hmac, category, toolName, ...definedFields({ kind, sessionId, allowedChoices, source }) };
}

function send(surface: ApprovalSurface, channel: string, payload: unknown): void {
  if (!surface.destroyed) surface.send(channel, payload);
}
