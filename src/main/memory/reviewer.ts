import { CodedError } from '../../shared/coded-error.ts';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import { runWithDeadline } from '../files/deadline.ts';
import { clampBackgroundOutputTokenLimit } from '../models/provider-text.ts';

// Everything that a model does for the host's memory goes through one queue, one call at a time, so that it never
// crowds out the chats. What somebody waits for goes first.

export type ReviewTask = 'capture' | 'preference' | 'consolidation' | 'merge' | 'recap';

type Lane = 'foreground' | 'background';

const LANES: Readonly<Record<ReviewTask, Lane>> = {
  capture: 'foreground',
  merge: 'foreground',
  recap: 'foreground',
  preference: 'background',
  consolidation: 'background',
};

export interface OneShotOptions {
  maxTokens?: number;
  systemPrompt?: string;
  signal?: AbortSignal;
}

export interface OneShotReply {
  text: string;
  /** The end of the text is missing. */
  isCut: boolean;
}

export type OneShotCall = (prompt: string, options: OneShotOptions) => Promise<OneShotReply>;

export interface ReviewOptions extends OneShotOptions {
  /** Writes recaps in the place of the active chat's model. */
  recapCaller?: (prompt: string, options: OneShotOptions) => Promise<string>;
}

export interface MemoryReviewerNeeds {
  /** The model of the active chat, or nothing when none can be used. */
  resolveActiveChatOneShot: () => OneShotCall | undefined;
  deadlineMs?: number;
}

export class MemoryReviewerService {
  readonly #needs: MemoryReviewerNeeds;
  readonly #queues: Readonly<Record<Lane, (() => Promise<void>)[]>> = { foreground: [], background: [] };
  #isBusy = false;

  constructor(needs: MemoryReviewerNeeds) {
    this.#needs = needs;
  }

  /** Queued and running. */
  get pendingCount(): number {
    const { foreground, background } = this.#queues;
    return foreground.length + background.length + (this.#isBusy ? 1 : 0);
  }

  review(task: ReviewTask, prompt: string, options: ReviewOptions = {}): Promise<string> {
    const { recapCaller } = options;
    return this.#enqueue(task, options, async (own) =>
      task === 'recap' && recapCaller ? recapCaller(prompt, own) : (await this.#ask(prompt, own)).text,
    );
  }

  /** For whoever stores the text and must not store half of it. */
  reviewWithEnd(task: ReviewTask, prompt: string, options: OneShotOptions = {}): Promise<OneShotReply> {
    return this.#enqueue(task, options, (own) => this.#ask(prompt, own));
  }

  async #ask(prompt: string, options: OneShotOptions): Promise<OneShotReply> {
    const call = this.#needs.resolveActiveChatOneShot();
    if (!call) throw new CodedError('memory-reviewer-unavailable', 'No model is set up for the active chat.');
    return call(prompt, options);
  }

  async #enqueue<T>(
    task: ReviewTask,
    { signal, maxTokens, systemPrompt }: OneShotOptions,
    call: (options: OneShotOptions) => Promise<T>,
  ): Promise<T> {
    signal?.throwIfAborted();
    const { promise, resolve, reject } = Promise.withResolvers<T>();
    const queue = this.#queues[LANES[task]];
    const leave = () => {
      queue.splice(queue.indexOf(run), 1);
      reject(signal?.reason);
    };
    const run = async () => {
      signal?.removeEventListener('abort', leave);
      // An abort or the deadline frees the queue at once; the call ends by itself, and nobody hears its reply.
      const result = await runWithDeadline(
        (own) => call({ maxTokens: clampBackgroundOutputTokenLimit(maxTokens), systemPrompt, signal: own }),
        {
          deadlineMs: this.#needs.deadlineMs ?? TOOL_TIMEOUT_POLICY.modelStreamIdleCeilingMs,
          callerAbortSignal: signal,
          createDeadlineError: () => new CodedError('memory-review-timeout', 'The model did not answer in time.'),
        },
      );
      if (result.ok) resolve(result.value);
      else reject(result.reason === 'caller-abort' ? signal?.reason : result.error);
    };
    signal?.addEventListener('abort', leave, { once: true });
    queue.push(run);
    this.#pump();
    return promise;
  }

  #pump(): void {
    if (this.#isBusy) return;
    const run = this.#queues.foreground.shift() ?? this.#queues.background.shift();
    if (!run) return;
    this.#isBusy = true;
    void run().finally(() => {
      this.#isBusy = false;
      this.#pump();
    });
  }
}
