/*
 * Reads one streamed answer of a model into a single `ModelRound`, passing text and reasoning to
 * the callbacks and the journal as they arrive. The round begins as interrupted; a completion, an
 * error event or a thrown error changes that, and an aborted signal has the last word. Text goes
 * through a filter that takes out the suggested reply, and what the filter still holds is flushed
 * once the stream is over. Provider errors thus come back as data in `end`, with a category and a
 * message for the user.
 */
import { t } from '../../../i18n/runtime.ts';
import type { ThinkingBlock } from '../../../shared/chat-message.ts';
import type { TokenUsage } from '../../../shared/turn-summary.ts';
import {
  classifyProviderError,
  type ProviderErrorCategory,
  type ProviderErrorDiagnostics,
  providerFailureText,
} from '../../models/errors.ts';
import { FallbackProvider, type ProviderStatus, ProviderTurnError } from '../../models/fallback.ts';
import type {
  LlmProvider,
  ModelTurnRequest,
  ProviderErrorEvent,
  ProviderToolCallEvent,
} from '../../models/provider.ts';
import type { TurnCallbacks, TurnJournalPort } from '../contracts.ts';
import { createStreamingFilter } from '../loop-operations.ts';
import type { ServedModel } from './turn-usage.ts';

export interface RoundFailure {
  message: string;
  category: ProviderErrorCategory;
  code?: string;
  providerError?: ProviderErrorDiagnostics;
}

export type RoundEnd =
  | { kind: 'complete'; stopReason: string }
  | { kind: 'interrupted' }
  | { kind: 'failed'; failure: RoundFailure };

/** What one request to the model came to. */
export interface ModelRound {
  /**
   * Only what this request added: the beginning passed as `said` is not repeated here.
   */
  text: string;
  thought: string;
  thinkingBlocks: ThinkingBlock[];
  toolCalls: ProviderToolCallEvent[];
  suggestedReply: string | null;
  usage?: TokenUsage;
  subscriptionUsage?: unknown;
  /**
   * Starts as the requested model and follows each attempt of a fallback provider, so usage is
   * booked to the one tried last.
   */
  served?: ServedModel;
  end: RoundEnd;
}

export async function streamModelRound(
  provider: LlmProvider,
  request: ModelTurnRequest,
  callbacks: TurnCallbacks,
  journal?: TurnJournalPort,
  /** The beginning of the answer, when this request only goes on with it. */
  said = '',
): Promise<ModelRound> {
  const round: ModelRound = {
    text: '',
    thought: '',
    thinkingBlocks: [],
    toolCalls: [],
    suggestedReply: null,
    served: { vendor: provider.vendor, model: request.model },
    end: { kind: 'interrupted' },
  };
  // One for each round: a block of replies in the first must not swallow the text of the others.
  const filter = createStreamingFilter();
  // The journal gets a function, so the text is joined only when it is called, from what the round
  // holds by then. `said` goes in front because the journal keeps the answer as a whole.
  const notePartial = () => journal?.notePartial(() => ({ content: said + round.text, thought: round.thought }));
  const noteText = (text: string) => {
    // The filter may hold text back while it could still belong to the reply block; an empty piece
    // must not reach the callbacks.
    if (text === '') return;
    round.text += text;
    callbacks.onTextDelta?.(text);
    notePartial();
  };
  const onStatus = (status: ProviderStatus) => {
    if (status.phase === 'attempt') round.served = { vendor: status.provider, model: status.model };
    reportStatus(status, callbacks);
  };
  const fail = (event: ProviderErrorEvent) => {
    // Whether text was already shown is read at the moment of failure, since it decides the
    // message.
    round.end = { kind: 'failed', failure: failureOf(event, round.text !== '') };
  };
  const source =
    provider instanceof FallbackProvider
      ? provider.withCallbacks({ onStatus, onFallback: (from, to) => callbacks.onLlmFallback?.(from, to) })
      : provider;

  try {
    reading: for await (const event of source.streamTurn(request)) {
      if (request.abortSignal?.aborted) break;
      switch (event.type) {
        case 'text_delta':
          noteText(filter.feed(event.text));
          break;
        case 'reasoning_delta':
          round.thought += event.text;
          callbacks.onReasoningDelta?.(event.text);
          notePartial();
          break;
        case 'tool_call':
          round.toolCalls.push(event);
          break;
        case 'message_complete':
          round.thinkingBlocks = event.thinkingBlocks ?? [];
          round.usage = event.usage;
          round.subscriptionUsage = event.subscriptionUsage;
          round.end = { kind: 'complete', stopReason: event.stopReason };
          // The label is needed: a plain `break` would leave only the switch and go on reading.
          break reading;
        case 'error':
          fail(event);
          break reading;
      }
    }
    // The stream ended with neither a completion nor an error, and nobody stopped it, so this
    // counts as a failure.
    if (round.end.kind === 'interrupted' && !request.abortSignal?.aborted) {
      fail(eventOf('The model stopped in the middle of its answer.'));
    }
  } catch (error) {
    if (!request.abortSignal?.aborted) fail(eventOf(error));
  }
  // Outranks a completion or failure that came just before the abort, so a stopped turn is not
  // reported as an error.
  if (request.abortSignal?.aborted) round.end = { kind: 'interrupted' };

  // Runs after failures too, so held-back text is not lost.
  const { trailing, suggestedReply } = filter.finish();
  noteText(trailing);
  round.suggestedReply = suggestedReply;
  // The blank lines before the block were shown before anybody knew that it would come.
  if (suggestedReply !== null) round.text = round.text.trimEnd();
  return round;
}

function reportStatus(status: ProviderStatus, callbacks: TurnCallbacks): void {
  if (status.phase === 'retry') {
    const { phase, attempt, maxAttempts } = status;
    callbacks.onLlmStatus?.({ phase, attempt, maxAttempts });
  } else if (status.phase === 'fallback') {
    const { phase, from, to, reason } = status;
    callbacks.onLlmStatus?.({ phase, from, to, reason });
  }
}

const eventOf = (thrown: unknown): ProviderErrorEvent =>
  thrown instanceof ProviderTurnError
    ? thrown.event
    : { type: 'error', error: thrown instanceof Error ? thrown.message : String(thrown) };

/**
 * A network failure gets its own message once text was shown; other categories read the same
 * before and after the first word.
 */
function failureOf(
  { error, classification, code, providerError }: ProviderErrorEvent,
  hasBegun: boolean,
): RoundFailure {
  const { category: guess, rawError } = classifyProviderError(error);
  // The provider's own classification wins if it is in the list; a value outside it, or none,
  // gives way to the guess from the error text.
  const category = CATEGORIES.find((known) => known === classification) ?? guess;
  return {
    message:
      hasBegun && category === 'network'
        ? t('be_errorClassifier.answerBrokeOff')
        : providerFailureText(category, rawError, providerError?.origin === 'provider'),
    category,
    ...(code !== undefined && { code }),
    ...(providerError && { providerError }),
  };
}

const CATEGORIES: readonly ProviderErrorCategory[] = ['api-key', 'rate-limit', 'context-length', 'model', 'network'];
