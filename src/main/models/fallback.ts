/*
 * Streams one model turn from a primary provider and, when that fails, from the entries of a chain
 * in order, repeating an attempt where the error allows it. streamTurnWithCallbacks holds the
 * walk: it takes a candidate, passes its events on, and lets #waitForRetry decide between another
 * attempt and the next candidate. The progress of a turn lives in that generator's local
 * variables, so turns on one FallbackProvider do not share it. Status callbacks report attempts,
 * retries and changes of provider.
 */
import timers from 'node:timers/promises';
import type { CustomProviderWire } from '../../shared/models/llm-settings.ts';
import type { LLMVendor } from '../../shared/models/vendors.ts';
import { projectRequestInputTokens } from '../conversation/history/request-estimate.ts';
import { createLogger } from '../logging/logger.ts';
import { isDeterministicProviderRequestRejection, sanitizeMessage } from './errors.ts';
import { createVendorProvider } from './provider-lazy.ts';
import type {
  InputProjectionRequest,
  LlmProvider,
  ModelTurnRequest,
  ProviderErrorEvent,
  ProviderFactory,
  ProviderStreamEvent,
  RequestInputProjection,
} from './provider.ts';

const log = createLogger('models');

const MAX_ATTEMPTS = 3;
const FIRST_DELAY_MS = 500;
/**
 * Caps only a wait that the server asked for. The doubling delays of three attempts stay at 500,
 * 1,000 and 2,000 ms.
 */
const LONGEST_DELAY_MS = 30_000;
const REASON_CHARS = 200;

/**
 * One provider to move on to. Whatever stands beside provider is handed to the factory unchanged.
 */
export interface FallbackChainEntry {
  provider: LLMVendor;
  model: string;
  baseUrl?: string;
  wire?: CustomProviderWire;
  vertexProject?: string;
  vertexLocation?: string;
}

interface AttemptStatus {
  label: string;
  provider: LLMVendor;
  model: string;
  attempt: number;
  maxAttempts: number;
}

/**
 * In a retry report, attempt is the number of the attempt about to start, so "retry 2" is followed
 * by "attempt 2".
 */
export type ProviderStatus =
  | ({ phase: 'attempt' } & AttemptStatus)
  | ({ phase: 'retry'; reason: string } & AttemptStatus)
  | { phase: 'fallback'; from: string; to: string; reason: string };

export interface FallbackCallbacks {
  onStatus?: (status: ProviderStatus) => void;
  onFallback?: (from: string, to: string) => void;
}

/** An error event that ended an attempt, on its way to whoever called. */
export class ProviderTurnError extends Error {
  /**
   * Kept whole, so that the event can be handed back to a caller that expects events and not a
   * throw.
   */
  readonly event: ProviderErrorEvent;
  readonly code?: string;
  readonly classification?: string;
  readonly providerError?: ProviderErrorEvent['providerError'];

  constructor(event: ProviderErrorEvent) {
    super(event.error);
    this.name = 'ProviderTurnError';
    this.event = event;
    this.code = event.code;
    this.classification = event.classification;
    this.providerError = event.providerError;
  }
}

/**
 * A provider together with the request in the form meant for it and the number of attempts it is
 * allowed.
 */
interface Candidate {
  provider: LlmProvider;
  request: ModelTurnRequest;
  label: string;
  maxAttempts: number;
}

const attemptStatus = ({ provider, request, label, maxAttempts }: Candidate, attempt: number): AttemptStatus => ({
  label,
  provider: provider.vendor,
  model: request.model,
  attempt,
  maxAttempts,
});

// Every conversation streams through this: the route's own provider, then the ones that the user named for when it
// fails. A new attempt starts only while nothing of the answer has left.
export class FallbackProvider implements LlmProvider {
  readonly primary: LlmProvider;
  readonly chain: readonly FallbackChainEntry[];
  readonly getApiKey: (vendor: LLMVendor) => Promise<string>;
  readonly factory: ProviderFactory;
  readonly vendor: LlmProvider['vendor'];
  readonly subscriptionRuntime?: LlmProvider['subscriptionRuntime'];
  readonly listSubscriptionModels?: () => Promise<string[]>;

  constructor(
    primary: LlmProvider,
    chain: readonly FallbackChainEntry[],
    getApiKey: (vendor: LLMVendor) => Promise<string>,
    factory: ProviderFactory = createVendorProvider,
  ) {
    this.primary = primary;
    this.chain = chain;
    this.getApiKey = getApiKey;
    this.factory = factory;
    this.vendor = primary.vendor;
    this.subscriptionRuntime = primary.subscriptionRuntime;
    // Wrapped so that the call keeps primary as its this. It stays unset when primary has none,
    // because withCallbacks tests for it.
    if (primary.listSubscriptionModels) this.listSubscriptionModels = () => primary.listSubscriptionModels!();
  }

  /**
   * Binds the callbacks to a view of this provider and does not store them, so callers with
   * different callbacks can share the instance.
   */
  withCallbacks(callbacks: FallbackCallbacks): LlmProvider {
    return {
      vendor: this.vendor,
      ...(this.subscriptionRuntime && { subscriptionRuntime: this.subscriptionRuntime }),
      ...(this.listSubscriptionModels && { listSubscriptionModels: this.listSubscriptionModels }),
      projectRequestInput: (request) => this.projectRequestInput(request),
      streamTurn: (request) => this.streamTurnWithCallbacks(request, callbacks),
    };
  }

  /** With a chain the request must fit whichever provider ends up with it. */
  projectRequestInput(request: InputProjectionRequest): RequestInputProjection | undefined {
    const own = (input: InputProjectionRequest) => this.primary.projectRequestInput?.(input);
    if (this.chain.length === 0) return own(request);
    // The primary is always in the list, so reduce needs no starting value. On a tie the earlier
    // projection stays.
    return [
      projectRequestInputTokens(request, { vendor: this.vendor, projectRequestInput: own }),
      ...this.chain.map(({ provider }) => projectRequestInputTokens(request, { vendor: provider })),
    ].reduce((largest, next) => (next.totalTokens > largest.totalTokens ? next : largest));
  }

  streamTurn(request: ModelTurnRequest): AsyncIterable<ProviderStreamEvent> {
    return this.streamTurnWithCallbacks(request, {});
  }

  async *streamTurnWithCallbacks(
    request: ModelTurnRequest,
    callbacks: FallbackCallbacks,
  ): AsyncGenerator<ProviderStreamEvent> {
    const signal = request.abortSignal;
    let hasOutput = false; // once the caller has seen a part of an answer, a second one would run into it
    // Index 0 is the primary and index n is chain[n - 1]. With two entries the walk can visit 0, 1
    // and 2, and it ends at 2, where index equals the length of the chain.
    for (let index = 0; ; index += 1) {
      const candidate = index === 0 ? this.#primaryCandidate(request) : await this.#candidate(index - 1, request);
      let failure: unknown;
      let triesAgain = true;
      for (let attempt = 1; triesAgain; attempt += 1) {
        // Checked before every attempt, so an abort during the key lookup starts no further
        // request.
        signal?.throwIfAborted();
        const startedAt = performance.now();
        callbacks.onStatus?.({ phase: 'attempt', ...attemptStatus(candidate, attempt) });
        try {
          for await (const event of candidate.provider.streamTurn(candidate.request)) {
            // Turned into a throw, so that error events and exceptions from the stream meet in the
            // one catch below.
            if (event.type === 'error') throw new ProviderTurnError(event);
            // A message_complete alone does not count, since it carries no piece of the answer.
            hasOutput ||= event.type !== 'message_complete';
            yield event;
          }
          return;
        } catch (error) {
          // After an abort the signal's reason is thrown in place of the provider's error. A throw
          // from this block leaves the generator, so neither a retry nor the chain follows.
          signal?.throwIfAborted();
          failure = error;
          triesAgain = !hasOutput && (await this.#waitForRetry(candidate, attempt, error, startedAt, callbacks));
        }
      }

      if (hasOutput || endsWalk(failure) || index === this.chain.length) {
        // With a subscription runtime the caller gets the error event itself. An error that never
        // was an event, such as an exception from the stream, is thrown in either case.
        if (!this.subscriptionRuntime || !(failure instanceof ProviderTurnError)) throw failure;
        yield failure.event;
        return;
      }
      const next = this.chain[index];
      // The walk has already ended if index reached the length of the chain, so next is set here
      // and the other branch only satisfies the type.
      const to = next ? labelOf(next.provider, next.model) : '??';
      const reason = reasonOf(failure);
      log.warn('fallback: %s → %s reason=%s', candidate.label, to, reason);
      callbacks.onFallback?.(candidate.label, to);
      callbacks.onStatus?.({ phase: 'fallback', from: candidate.label, to, reason });
    }
  }

  #primaryCandidate(request: ModelTurnRequest): Candidate {
    // A runtime may have run tools of its own by the time it fails; nobody here can tell.
    const maxAttempts = this.subscriptionRuntime ? 1 : MAX_ATTEMPTS;
    return { provider: this.primary, request, label: labelOf(this.vendor, request.model), maxAttempts };
  }

  async #candidate(index: number, request: ModelTurnRequest): Promise<Candidate> {
    const { provider: vendor, ...address } = this.chain[index]!;
    // Key and provider are made when the walk gets here, so a turn that the primary answers asks
    // for no other key.
    const provider = this.factory({ vendor, apiKey: await this.getApiKey(vendor), ...address });
    // What was found out about the first model says nothing of this one.
    const { outputCeiling: _, outputCeilingSource: _s, catalogModel: _c, modelCapabilities: _m, ...rest } = request;
    // Goes back to what was asked for: with a limit of 8 and a requested limit of 32, this model
    // gets 32. Without a requested limit the current one stays.
    const { requestedOutputTokenLimit: outputTokenLimit = request.outputTokenLimit } = request;
    // The rest of the request is kept, abortSignal included, which lets #waitForRetry end a wait
    // for this candidate too.
    return {
      provider,
      request: { ...rest, model: address.model, ...(outputTokenLimit !== undefined && { outputTokenLimit }) },
      label: labelOf(vendor, address.model),
      maxAttempts: MAX_ATTEMPTS,
    };
  }

  /** Whether the candidate is asked once more; the wait for that is over when this answers. */
  async #waitForRetry(
    candidate: Candidate,
    attempt: number,
    error: unknown,
    startedAt: number,
    callbacks: FallbackCallbacks,
  ): Promise<boolean> {
    const signal = candidate.request.abortSignal;
    const { maxAttempts } = candidate;
    // These cases answer at once, without any wait, so the next candidate can start immediately.
    if (maxAttempts === 1 || endsWalk(error) || isFinal(error)) return false;
    const isLast = attempt === maxAttempts;
    // Time already spent counts. With the plain delay of 500 ms, a first attempt that failed after
    // 200 ms waits 300 more, and one that took 600 ms is repeated at once.
    const delay = retryDelayMs(error, attempt, isLast) - (performance.now() - startedAt);
    // Called on the module object, so a mocked setTimeout takes effect. An aborted timer rejects
    // with an AbortError, and the catch throws the signal's own reason in its place.
    if (delay > 0) await timers.setTimeout(delay, undefined, { signal }).catch(() => signal?.throwIfAborted());
    // This comes after the wait, so the next candidate also starts only once the delay is over.
    if (isLast) return false;
    const reason = reasonOf(error);
    log.warn('retry: %s attempt=%d/%d reason=%s', candidate.label, attempt + 1, maxAttempts, reason);
    callbacks.onStatus?.({ phase: 'retry', ...attemptStatus(candidate, attempt + 1), reason });
    return true;
  }
}

const labelOf = (vendor: string, model: string) => `${vendor}/${model}`;

/** A conversation that is too long is shortened by the engine; another model would only hide that. */
const endsWalk = (error: unknown) => error instanceof ProviderTurnError && error.classification === 'context-length';

/**
 * Only error events can be final; any other exception is worth another attempt. The message is
 * examined too, for rejections that neither status nor classification shows.
 */
const isFinal = (error: unknown) =>
  error instanceof ProviderTurnError &&
  (isNonRetryableProviderError(error) || isDeterministicProviderRequestRejection(error.message));

/**
 * The type admits undefined so that a missing classification can be looked up without a check. It
 * is not in the set, so it never makes an error final.
 */
const FINAL_CLASSIFICATIONS = new Set<string | undefined>(['api-key', 'model', 'context-length']);

/**
 * One sign is enough. A status from 400 to 499 other than 429 is final even if isRetryable is
 * true, and of the values of isRetryable only an explicit false counts.
 */
export function isNonRetryableProviderError({
  classification,
  providerError,
}: Pick<ProviderErrorEvent, 'classification' | 'providerError'>): boolean {
  // A missing status becomes 0, which lies outside the 4xx range, so the other signs decide alone.
  const { statusCode = 0, isRetryable } = providerError ?? {};
  return (
    FINAL_CLASSIFICATIONS.has(classification) ||
    FINAL_CLASSIFICATIONS.has(providerError?.classification) ||
    isRetryable === false ||
    (statusCode >= 400 && statusCode <= 499 && statusCode !== 429)
  );
}

/** Counted from the start of the attempt, so that a provider which was slow to fail is asked again sooner. */
function retryDelayMs(error: unknown, attempt: number, isLast: boolean): number {
  // Only error events can carry the server's own wish for a wait; for other exceptions the
  // doubling delay applies.
  const asked = error instanceof ProviderTurnError ? error.providerError?.rateLimit?.retryAfterSeconds : undefined;
  const delay = FIRST_DELAY_MS * 2 ** (attempt - 1);
  // On attempt 1 a server that asks for 7 seconds gets 7,000 ms, one that asks for 120 gets
  // 30,000, and one that asks for 0 gets the usual 500. After the last attempt the wish is
  // ignored, since this provider is not asked again.
  return isLast || asked === undefined ? delay : Math.min(Math.max(delay, asked * 1_000), LONGEST_DELAY_MS);
}

function reasonOf(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  // Sanitised while the text is still whole, because a cut could leave sanitizeMessage with half
  // of something it should see in full. Line breaks are folded so that a reason stays on one line.
  return sanitizeMessage(text).replace(/\s+/g, ' ').slice(0, REASON_CHARS);
}
