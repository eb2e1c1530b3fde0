/*
 * Turns the user's own words into saved memories, in two ways that meet in one step of review and
 * storage. Automatic turns are screened, queued and reviewed one after the other when the queue is
 * drained; explicit requests are screened and reviewed at once, past the queue. The common step
 * asks the model, checks its answer against the source, saves the note and then raises the notice.
 * The queue lives only in memory: stopping empties it, aborts the reviews under way and keeps new
 * ones from starting.
 */
import { CodedError } from '../../shared/coded-error.ts';
import { definedFields } from '../../shared/defined-fields.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { MemorySkipReason } from '../../shared/memory-save-result.ts';
import type { SessionStoreName } from '../../shared/session-rows.ts';
import type { AutomaticCapture, AutomaticMemoryCapture } from '../conversation/post-turn/post-turn-hook-chain.ts';
import { sha256Hex } from '../files/digest.ts';
import { createLogger } from '../logging/logger.ts';
import { automaticObjection, explicitObjection, normalisedInput, typedText } from './capture-input.ts';
import { CAPTURE_SYSTEM_PROMPT, capturePrompt, checkCaptureAnswer } from './capture-review.ts';
import type { MemoryEntry, MemoryNoteOrigin } from './contracts.ts';
import type { MemoryManager } from './memory-manager.ts';
import type { MemoryReviewerService } from './reviewer.ts';
import type { MemorySaveNotices, NoticeTarget } from './save-notices.ts';
import { isSensitiveText } from './sensitive-text.ts';

const log = createLogger('memory');

const DEFAULT_MAX_PENDING = 20;
const FALLBACK_DRAIN_MS = 250;
const KNOWN_TOKENS = 800;

interface Project {
  projectRoot?: string;
  projectName?: string;
}

/**
 * One form for both triggers. An automatic item names its message in origin, an explicit one in
 * anchorMessageId, so code that needs the message has to look at both.
 */
interface PendingCapture {
  scope: Project;
  source: string;
  /**
   * Taken from the normalised text. It finds duplicates in the queue and is stored with the note.
   */
  sourceDigest: string;
  trigger: 'automatic' | 'explicit';
  sessionId?: string;
  origin?: MemoryNoteOrigin;
  anchorMessageId?: string;
  requestedTitle?: string;
}

export interface ExplicitCaptureRequest extends Project {
  content: string;
  title?: string;
  sessionId?: string;
  anchorMessageId?: string;
}

export type CaptureResult =
  | { status: 'saved'; op: 'created' | 'updated'; entry: MemoryEntry; undoToken?: string }
  | { status: 'skipped'; reason: MemorySkipReason };

interface CaptureNeeds {
  memoryManager: Pick<MemoryManager, 'saveMemory' | 'selectRelevantMemories' | 'listMemoryEntries'>;
  notices: Pick<MemorySaveNotices, 'saved' | 'skipped'>;
  /** Where the conversations are kept that it learns from. */
  sessionStore: SessionStoreName;
  memoryReviewer?: Pick<MemoryReviewerService, 'review'>;
  maxPending?: number;
}

const skipped = (reason: MemorySkipReason): CaptureResult => ({ status: 'skipped', reason });

/** Learns from what the user themselves writes: by the way while nobody works, and at once when they ask for it. */
export class MemoryCaptureService implements AutomaticMemoryCapture {
  readonly #needs: CaptureNeeds;
  /**
   * Holds one controller for each review under way. There can be several, since explicit requests
   * wait neither for each other nor for the queue.
   */
  readonly #reviews = new Set<AbortController>();
  #reviewer: CaptureNeeds['memoryReviewer'];
  #pending: PendingCapture[] = [];
  #drain: Promise<void> | undefined;
  #fallback: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(needs: CaptureNeeds) {
    this.#needs = needs;
    this.#reviewer = needs.memoryReviewer;
  }

  /**
   * Also applies to items that are waiting already, because the field is read when an item's turn
   * comes.
   */
  setMemoryReviewer(reviewer: CaptureNeeds['memoryReviewer']): void {
    this.#reviewer = reviewer;
  }

  enqueueAutomatic(turn: AutomaticCapture): void {
    if (this.#isClosed) return;
    const { sessionId, turnMessageId: messageId, projectRoot, projectName } = turn;
    const source = typedText(turn.input);
    // The log line below gets only the reason, not the text that was refused.
    const objection = automaticObjection(turn, source) ?? (isSensitiveText(source) ? 'sensitive input' : undefined);
    if (objection) {
      log.info('automatic capture skipped: %s', objection);
      return;
    }
    const sourceDigest = sha256Hex(source);
    // Compares with waiting items only. One that is under review has left the queue already.
    const isWaiting = this.#pending.some((item) => item.sessionId === sessionId && item.sourceDigest === sourceDigest);
    if (isWaiting) return;
    const item: PendingCapture = {
      scope: definedFields({ projectRoot, projectName }),
      sessionId,
      origin: definedFields({ v: 1, sessionId, messageId, store: this.#needs.sessionStore }),
      source,
      sourceDigest,
      trigger: 'automatic',
    };
    // Keeps the newest: with a cap of 2, "first", "second" and "third" leave "second" and "third".
    this.#pending = [...this.#pending, item].slice(-(this.#needs.maxPending ?? DEFAULT_MAX_PENDING));
  }

  /** The user sees what became of it, also when it is nothing. */
  async captureExplicit(request: ExplicitCaptureRequest): Promise<CaptureResult> {
    const { sessionId, anchorMessageId } = request;
    const target = sessionId === undefined ? undefined : definedFields({ sessionId, anchorMessageId });
    const { notices } = this.#needs;
    try {
      const result = await this.captureExplicitUnnoticed(request);
      // Only skips are told here. A saved note was announced when it was stored, and telling it
      // again would give two notices.
      if (result.status === 'skipped') notices.skipped(target, result.reason);
      return result;
    } catch (error) {
      // A review that stop() aborts also ends here and is told as "write-failed".
      notices.skipped(target, errorMessageOf(error).includes('unsafe-text') ? 'unsafe-text' : 'write-failed');
      throw error;
    }
  }

  /**
   * Leaves it to the caller to tell of skips and failures. A saved note is still announced,
   * because the common step does that.
   */
  async captureExplicitUnnoticed(request: ExplicitCaptureRequest): Promise<CaptureResult> {
    if (this.#isClosed) return skipped('shutdown');
    const { sessionId, anchorMessageId, projectRoot, projectName } = request;
    const source = normalisedInput(request.content);
    // An empty or blank title becomes undefined and counts as no title, not as a bad one.
    const requestedTitle = (request.title && normalisedInput(request.title)) || undefined;
    const objection = explicitObjection(source, requestedTitle);
    if (objection) return skipped(objection);
    // The title is tested along with the text, since both go into the prompt.
    if (isSensitiveText(`${requestedTitle ?? ''}\n${source}`)) return skipped('sensitive-input');
    return this.#reviewAndStore({
      scope: definedFields({ projectRoot, projectName }),
      source,
      sourceDigest: sha256Hex(source),
      trigger: 'explicit',
      ...(sessionId !== undefined && {
        sessionId,
        origin: { v: 1, sessionId, store: this.#needs.sessionStore },
        ...(anchorMessageId !== undefined && { anchorMessageId }),
      }),
      ...(requestedTitle !== undefined && { requestedTitle }),
    });
  }

  runOnIdle(): Promise<void> {
    // Calls during a drain share its promise. The cleanup runs after the assignment even if the
    // queue was empty, so the next call can start a new drain.
    this.#drain ??= this.#drainAll().finally(() => (this.#drain = undefined));
    return this.#drain;
  }

  /** For hosts that cannot tell when nobody works. */
  scheduleFallbackDrain(): void {
    // One timer at a time, and none for an empty queue.
    if (this.#isClosed || this.#fallback || this.#pending.length === 0) return;
    this.#fallback = setTimeout(() => {
      // Cleared before the drain starts, so that a turn which arrives during the drain can set a
      // new timer.
      this.#fallback = undefined;
      void this.runOnIdle();
    }, FALLBACK_DRAIN_MS).unref();
  }

  stop(): void {
    // Has to come first: the drain loop and the reviews that return late look at this flag to know
    // that they must not go on.
    this.#isClosed = true;
    clearTimeout(this.#fallback);
    this.#fallback = undefined;
    this.#pending = [];
    for (const review of this.#reviews) review.abort(new CodedError('memory-capture-stopped', 'The host is ending.'));
  }

  async #drainAll(): Promise<void> {
    for (;;) {
      // The item leaves the queue before its review, so one that fails is logged and not tried
      // again. The flag is read anew in each round, and items added meanwhile are taken in the
      // same run.
      const item = this.#isClosed ? undefined : this.#pending.shift();
      if (!item) return;
      try {
        const result = await this.#reviewAndStore(item);
        const detail = result.status === 'saved' ? (result.entry.id ?? 'memory') : result.reason;
        log.info('automatic capture %s: %s', result.status, detail);
      } catch (error) {
        log.warn('automatic capture reviewer failed: %s', errorMessageOf(error));
      }
    }
  }

  /**
   * The checks that need no model come first. Skips are returned as results, while a failed review
   * or save throws.
   */
  async #reviewAndStore(item: PendingCapture): Promise<CaptureResult> {
    const { scope, source, trigger, requestedTitle, origin, sourceDigest } = item;
    if (!this.#reviewer) return skipped('reviewer-unavailable');
    if (trigger === 'automatic' && this.#wasRemembered(item)) return skipped('reviewer-skip');
    const { memoryManager, notices } = this.#needs;
    // Lets the model see what is remembered already, so that it can decline a repetition.
    const known = memoryManager.selectRelevantMemories(source, { ...scope, tokenBudget: KNOWN_TOKENS }).context;
    const reply = await this.#review(capturePrompt(definedFields({ source, trigger, requestedTitle, known })));
    // The host may have stopped while the model was answering. Without this check a late reply
    // would still be saved.
    if (this.#isClosed) return skipped('shutdown');
    if (reply === undefined) return skipped('reviewer-unavailable');
    const fact = checkCaptureAnswer(reply, source);
    if (typeof fact === 'string') return skipped(fact);

    // Goes into the note as its source and also to saveMemory as an argument of its own.
    const actor = trigger === 'automatic' ? 'capture' : 'user';
    const capturedAt = new Date().toISOString();
    const result = await memoryManager.saveMemory(
      fact.title,
      fact.content,
      definedFields({
        ...scope,
        kind: fact.kind,
        source: actor,
        capture: { v: 1, method: 'llm-refined', trigger, sourceDigest, capturedAt },
        origin,
      }),
      actor,
      definedFields({ sessionId: item.sessionId }),
    );
    // Comes after the save, so a failed write is not announced as a success. For automatic items
    // this is the only notice, since their skips are just logged.
    const undoToken = notices.saved(noticeTargetOf(item), result);
    const { op, entry } = result;
    return { status: 'saved', op, entry, ...(undoToken && { undoToken }) };
  }

  /** Nothing when there is no model to ask. */
  async #review(prompt: string): Promise<string | undefined> {
    const review = new AbortController();
    this.#reviews.add(review);
    const { signal } = review;
    try {
      // The caller has tested the reviewer, and nothing is awaited between that test and this
      // call, so it cannot have been unset.
      return await this.#reviewer!.review('capture', prompt, { systemPrompt: CAPTURE_SYSTEM_PROMPT, signal });
    } catch (error) {
      // Only this code means that there is no model to ask. Other errors, an abort among them, go
      // on to the caller.
      if (error instanceof CodedError && error.code === 'memory-reviewer-unavailable') return undefined;
      throw error;
    } finally {
      this.#reviews.delete(review);
    }
  }

  /** The agent saved something in that very turn, so the user knows of it. */
  #wasRemembered({ scope, origin }: PendingCapture): boolean {
    const messageId = origin?.messageId;
    // Without a message id the list stays empty. Otherwise undefined would equal undefined, and a
    // note without an origin would count as a match.
    const entries = messageId === undefined ? [] : this.#needs.memoryManager.listMemoryEntries(scope);
    return entries.some((entry) => entry.origin?.messageId === messageId);
  }
}

function noticeTargetOf({ sessionId, origin, anchorMessageId }: PendingCapture): NoticeTarget | undefined {
  const shownIn = sessionId ?? origin?.sessionId;
  if (shownIn === undefined) return undefined;
  // The anchor is the turn's own message for an automatic item and the one named in the request
  // for an explicit one.
  return definedFields({ sessionId: shownIn, anchorMessageId: origin?.messageId ?? anchorMessageId });
}
