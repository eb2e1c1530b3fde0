/*
 * Puts an agent's questions to the user as a card in a window and holds the asking call on a
 * promise until the card ends. `ask` checks the questions, notifies, registers a pending entry and
 * sends the card; the reply comes back through `resolve`, which finds the entry by its request id.
 * An accepted reply, an abort, the time limit, a failed send and `disposeAll` all finish through
 * the `end` closure of the entry. That closure takes the entry out of the shared map first, so
 * whichever comes first decides the result.
 */
import { randomUUID } from 'node:crypto';
import { CHANNELS } from '../../../contract/channels.ts';
import { t } from '../../../i18n/runtime.ts';
import type { AskUserQuestion, AskUserQuestionRequest } from '../../../shared/ask-user-question.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { withToolApprovalWait } from '../../tool-execution/ceiling.ts';
import {
  type AskUserQuestionResult,
  MAX_QUESTIONS_PER_CARD,
  normalizeQuestion,
  type QuestionResponse,
  validateAnswers,
} from './question-rules.ts';

const log = createLogger('ask-user-question');

export const ASK_USER_QUESTION_TIMEOUT_MS = 300_000;
/**
 * Counted over the whole gate, not per session; a call beyond it is dismissed at once and does not
 * queue.
 */
export const MAX_PENDING_QUESTIONS = 20;

/** The page of a window. */
export interface QuestionWindow {
  readonly id: number;
  readonly destroyed: boolean;
  send(channel: string, ...args: unknown[]): void;
}

export interface QuestionNotification {
  kind: 'ask-user';
  title: string;
  body: string;
  contextRef: { questionId: string };
}

interface QuestionGateNeeds {
  /** Which window shows the conversation. */
  readonly windowOf: (sessionId: string) => QuestionWindow | null | undefined;
  readonly notify?: (notification: QuestionNotification) => unknown;
  readonly waitMs?: number;
}

interface Pending {
  readonly request: AskUserQuestionRequest;
  /** Every window that may show the card. */
  readonly windows: Map<number, QuestionWindow>;
  /**
   * Works once: a second call finds the entry gone from the map and does nothing.
   */
  readonly end: (result: AskUserQuestionResult) => void;
}

/** Keeps what agents ask until the user answers, or until nobody waits for the answer any more. */
export class AskUserQuestionGate {
  readonly #needs: QuestionGateNeeds;
  readonly #pending = new Map<string, Pending>();

  constructor(needs: QuestionGateNeeds) {
    this.#needs = needs;
  }

  get pendingCount(): number {
    return this.#pending.size;
  }

  async ask(call: {
    questions: readonly unknown[];
    sessionId: string;
    abortSignal?: AbortSignal | undefined;
  }): Promise<AskUserQuestionResult> {
    const { sessionId, abortSignal } = call;
    const questions = normalizedQuestions(call.questions);
    // One question that does not fit refuses the whole card, before a window is looked up or
    // anybody is notified.
    if (!questions) return { requestId: '', dismissed: true };
    const request: AskUserQuestionRequest = { id: randomUUID(), sessionId, questions, createdAt: Date.now() };
    const dismissed = { requestId: request.id, dismissed: true } as const;
    if (this.#pending.size >= MAX_PENDING_QUESTIONS) return dismissed;
    const window = this.#windowOf(sessionId);
    // A signal that has already aborted fires no further event, so the listener added in `#wait`
    // would miss it and the card would stand until the time limit.
    if (!window || abortSignal?.aborted) return dismissed;
    this.#notify(request);
    // The user may take longer than any tool may run.
    return withToolApprovalWait(() => this.#wait(request, window, abortSignal));
  }

  /** False when nothing waits for it, or when it does not fit; then the card stays. */
  resolve(response: QuestionResponse): boolean {
    const entry = this.#pending.get(response.requestId);
    const result = entry && validateAnswers(entry.request, response);
    // Without a result the entry, its timer and its abort listener stay as they are. A dismissal
    // is a result too, so it ends the card and gives true.
    if (result) entry.end(result);
    return result !== undefined;
  }

  /** Whoever asks may show what it gets, and is told when it ends. */
  listPending(window?: QuestionWindow): AskUserQuestionRequest[] {
    return [...this.#pending.values()].map(({ request, windows }) => {
      // This is the same map that the `end` closure of the entry reads, so a window added here
      // hears of the end. Keyed by id, a window that lists twice is still told once.
      if (window) windows.set(window.id, window);
      return request;
    });
  }

  disposeAll(): void {
    // Goes over a copy, since each `end` deletes its entry from the map during the loop.
    for (const { request, end } of [...this.#pending.values()]) end({ requestId: request.id, dismissed: true });
  }

  #wait(
    request: AskUserQuestionRequest,
    window: QuestionWindow,
    abortSignal: AbortSignal | undefined,
  ): Promise<AskUserQuestionResult> {
    // Only `resolve` is taken: timeout, abort and failed send give a dismissed result, so the
    // caller has no rejection to handle from them.
    const { promise, resolve } = Promise.withResolvers<AskUserQuestionResult>();
    const dismiss = () => end({ requestId: request.id, dismissed: true });
    const windows = new Map([[window.id, window]]);
    const end = (result: AskUserQuestionResult) => {
      // `delete` gives false for an id that is already gone. An answer that arrives after the
      // timeout therefore neither announces nor resolves again.
      if (!this.#pending.delete(request.id)) return;
      clearTimeout(timer);
      abortSignal?.removeEventListener('abort', dismiss);
      this.#announceEnd(request, windows);
      resolve(result);
    };
    const timer = setTimeout(dismiss, this.#needs.waitMs ?? ASK_USER_QUESTION_TIMEOUT_MS);
    abortSignal?.addEventListener('abort', dismiss, { once: true });
    // Must come before the send: `end` ignores an id that is not in the map, so a failing send
    // could not dismiss the card, and a reply made during the send would find no entry.
    this.#pending.set(request.id, { request, windows, end });
    try {
      window.send(CHANNELS.askUserQuestion.request, request);
    } catch (error) {
      log.warn('ask-user-question send failed: %s', errorMessageOf(error));
      dismiss();
    }
    return promise;
  }

  /** Also to the window that shows the conversation by now. */
  #announceEnd({ id: requestId, sessionId }: AskUserQuestionRequest, shown: ReadonlyMap<number, QuestionWindow>): void {
    const windows = new Map(shown);
    const current = this.#windowOf(sessionId);
    if (current) windows.set(current.id, current);
    for (const window of windows.values()) {
      try {
        // Sent for every kind of end, an answer included, so that other windows showing the card
        // can drop it. Each window has its own try, so one failing send does not keep the rest
        // from hearing.
        if (!window.destroyed) window.send(CHANNELS.askUserQuestion.timeout, { requestId });
      } catch {
        // a window that is about to close needs to hear nothing
      }
    }
  }

  /**
   * No window, a destroyed one and a lookup that throws all come out as undefined. `#announceEnd`
   * relies on that: it runs after the entry is deleted and before the promise resolves, so an
   * exception there would leave the agent waiting.
   */
  #windowOf(sessionId: string): QuestionWindow | undefined {
    try {
      const window = this.#needs.windowOf(sessionId);
      return window && !window.destroyed ? window : undefined;
    } catch {
      return undefined;
    }
  }

  #notify({ id: questionId, questions }: AskUserQuestionRequest): void {
    // There is a first question, as `normalizedQuestions` refuses an empty list.
    const first = questions[0]!.question;
    try {
      this.#needs.notify?.({
        kind: 'ask-user',
        title: t('be_askUserQuestionGate.notificationTitle'),
        body:
          questions.length === 1
            ? first
            : t('be_askUserQuestionGate.multiQuestionPreview', { count: String(questions.length), first }),
        contextRef: { questionId },
      });
    } catch {
      // the card is there all the same
    }
  }
}

function normalizedQuestions(values: unknown): AskUserQuestion[] | undefined {
  if (!Array.isArray(values) || values.length === 0 || values.length > MAX_QUESTIONS_PER_CARD) return undefined;
  // A refused value adds nothing to the list, so a shorter result betrays it: three values with
  // one bad give two questions, and 2 is not 3.
  const questions = values.flatMap((value) => normalizeQuestion(value) ?? []);
  return questions.length === values.length ? questions : undefined;
}
