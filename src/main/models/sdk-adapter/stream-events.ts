/*
 * Translates the parts of one AI SDK stream into the host's provider events, and turns failures of
 * several shapes into one kind of error event. Text, reasoning and tool calls pass on as they
 * arrive, while thinking blocks, step usage and metadata are held back until the finish part
 * closes the turn. A stream that reports an error, aborts, throws or simply runs dry ends through
 * toErrorEvent instead. The default, errorEvent, first picks the error that matters, then
 * classifies it and sanitises its text with the secrets it was given.
 */
import type { TextStreamPart, ToolSet } from 'ai';
import type { ThinkingBlock } from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { TokenUsage } from '../../../shared/turn-summary.ts';
import { createLogger } from '../../logging/logger.ts';
import {
  classifyProviderError,
  extractProviderErrorDiagnostics,
  type ProviderErrorCategory,
  type ProviderErrorDiagnostics,
  providerErrorMessage,
  sanitizeMessage,
  withProviderErrorClassification,
} from '../errors.ts';
import type { ProviderErrorEvent, ProviderMessageCompleteEvent, ProviderStreamEvent } from '../provider.ts';
import { parseToolCallInput } from './tool-input.ts';

const log = createLogger('models');

export type SdkStreamPart = TextStreamPart<ToolSet>;

/**
 * A finish reason without an entry here, such as 'error', makes the finish case send an error
 * event, so a new key turns a failed ending into a normal one.
 */
const STOP_REASONS: Record<string, ProviderMessageCompleteEvent['stopReason']> = {
  'tool-calls': 'tool_use',
  length: 'max_tokens',
  stop: 'end_turn',
  'content-filter': 'end_turn',
};

/** The SDK's stream in the host's words. It ends with the first event that ends a turn. */
export async function* toProviderStreamEvents(
  stream: AsyncIterable<SdkStreamPart>,
  protocol: string,
  toErrorEvent: (error: unknown) => ProviderErrorEvent = errorEvent,
): AsyncGenerator<ProviderStreamEvent> {
  // Blocks still open, by the SDK's id, so deltas of several blocks may alternate without mixing
  // their text.
  const reasoning = new Map<string, { text: string; signature?: string }>();
  // Filled in the order in which blocks end; a block that never ends is left out.
  const thinkingBlocks: ThinkingBlock[] = [];
  let stepUsage: SdkUsage | undefined;
  let metadata: unknown;

  try {
    for await (const part of stream) {
      switch (part.type) {
        case 'text-delta':
          if (part.text) yield { type: 'text_delta', text: part.text };
          break;
        case 'reasoning-start':
          // The entry stays as it is, because a fresh one would throw away the text and signature
          // gathered so far.
          if (reasoning.has(part.id)) log.warn(`duplicate reasoning-start id ${part.id} — deltas will merge`);
          else reasoning.set(part.id, { text: '' });
          break;
        case 'reasoning-delta': {
          const open = reasoning.get(part.id);
          if (open) {
            open.text += part.text;
            open.signature = signatureOf(part.providerMetadata) ?? open.signature; // comes with an empty delta
          }
          // Shown even when no start part opened the id; such text is only missing from the
          // thinking blocks.
          if (part.text) yield { type: 'reasoning_delta', text: part.text };
          break;
        }
        case 'reasoning-end': {
          const open = reasoning.get(part.id);
          if (!open) {
            log.warn(`reasoning-end for unknown id ${part.id}`);
            break;
          }
          // Once removed, the id can open a new block without the duplicate warning.
          reasoning.delete(part.id);
          const signature = signatureOf(part.providerMetadata) ?? open.signature;
          // A block without a signature is dropped, and on other protocols the reasoning is only
          // shown, not collected.
          if (protocol === 'claude' && signature) thinkingBlocks.push({ thinking: open.text, signature });
          break;
        }
        case 'tool-call': {
          // Arguments that could not be used still give a tool_call event: its input is empty and
          // invalidInput says why, so whoever runs the tool must look at that field first.
          const { input, invalidInput } = parseToolCallInput(part.input);
          if (invalidInput) {
            log.warn(
              `tool call arguments were not usable (${invalidInput.reason}, ${invalidInput.rawChars} characters): the call is answered with an error`,
            );
          }
          yield {
            type: 'tool_call',
            id: part.toolCallId,
            name: part.toolName,
            input,
            ...(invalidInput && { invalidInput }),
          };
          break;
        }
        case 'finish-step':
          // The finish case takes metadata from here alone and usage as a fallback; a later step
          // would overwrite both.
          stepUsage = part.usage;
          metadata = part.providerMetadata;
          break;
        case 'finish': {
          const stopReason = STOP_REASONS[part.finishReason];
          if (!stopReason) {
            // The provider's own word is preferred over the SDK's mapped one, since it tells more
            // in the message.
            const reason = part.rawFinishReason ?? part.finishReason ?? 'missing';
            const failure = new Error(`Provider stream ended with an unsuccessful finish reason: ${reason}`);
            // Returning from inside the loop also closes the SDK's stream, so no part after this
            // one is read.
            return yield toErrorEvent(failure);
          }
          // The metadata is passed on for Claude only, because usageOf looks for Anthropic's own
          // field names in it.
          const usage = usageOf(part.totalUsage ?? stepUsage, protocol === 'claude' ? metadata : undefined);
          return yield {
            type: 'message_complete',
            stopReason,
            ...(thinkingBlocks.length > 0 && { thinkingBlocks }),
            ...(usage && { usage }),
          };
        }
        case 'error':
          return yield toErrorEvent(part.error);
        case 'abort':
          return yield toErrorEvent(new Error('Provider stream aborted', { cause: part.reason }));
      }
    }
    // Reached only when the stream closes without a finish, error or abort part, since each of
    // those returns. Without this event a cut answer would look like a quiet success.
    yield toErrorEvent(new Error('Provider stream ended with an unsuccessful finish reason: missing'));
  } catch (error) {
    yield toErrorEvent(error); // a connection that was lost breaks the stream itself
  }
}

/**
 * An empty signature counts as none, so the callers' ?? keeps one that an earlier part brought.
 */
function signatureOf(metadata: unknown): string | undefined {
  const anthropic = isRecord(metadata) && isRecord(metadata.anthropic) ? metadata.anthropic : {};
  return typeof anthropic.signature === 'string' && anthropic.signature ? anthropic.signature : undefined;
}

type SdkUsage = Extract<SdkStreamPart, { type: 'finish' }>['totalUsage'];

/**
 * Gives undefined when neither total is known, so the event then has no usage at all. With only
 * one known, the other becomes 0: 100 input tokens and no output figure give 100 and 0.
 */
function usageOf(usage: SdkUsage | undefined, claudeMetadata: unknown): TokenUsage | undefined {
  if (!usage || (usage.inputTokens === undefined && usage.outputTokens === undefined)) return undefined;
  const claude = isRecord(claudeMetadata) && isRecord(claudeMetadata.anthropic) ? claudeMetadata.anthropic : {};
  const raw = isRecord(claude.usage) ? claude.usage : {};
  // Anthropic's raw cache counts win over the SDK's, and a raw 0 wins too, because ?? only skips a
  // missing value.
  const counts = {
    cacheReadTokens: count(raw.cache_read_input_tokens) ?? usage.inputTokenDetails?.cacheReadTokens,
    cacheWriteTokens: count(raw.cache_creation_input_tokens) ?? usage.inputTokenDetails?.cacheWriteTokens,
    reasoningTokens: usage.outputTokenDetails?.reasoningTokens,
  };
  // Counts that are undefined lose their key, so a reader can tell "not reported" from a reported
  // 0.
  return {
    inputTokens: usage.inputTokens ?? 0,
    outputTokens: usage.outputTokens ?? 0,
    ...Object.fromEntries(Object.entries(counts).filter(([, value]) => value !== undefined)),
  };
}

const count = (value: unknown) => (Number.isSafeInteger(value) ? (value as number) : undefined);

export interface ClassifiedSdkError {
  classification: ProviderErrorCategory;
  userMessage: string;
  rawError: string;
  diagnostics: ProviderErrorDiagnostics;
}

/**
 * The category comes from the error's text and the diagnostics from the error object; the category
 * is then written into the diagnostics so that the two agree.
 */
export function classifySdkError(error: unknown, secrets: readonly string[] = []): ClassifiedSdkError {
  const { category, userMessage, rawError } = classifyProviderError(rawTextOf(error), secrets);
  const diagnostics = withProviderErrorClassification(extractProviderErrorDiagnostics(error, secrets), category);
  return { classification: category, userMessage, rawError, diagnostics };
}

/**
 * The text that classification works on. An error with a status code gets it in front, so a 404
 * reads "404 " and then the provider's message.
 */
function rawTextOf(error: unknown): string {
  if (typeof error === 'string') return error;
  if (error instanceof Error) {
    const call = error as Error & { statusCode?: number; responseBody?: unknown };
    return 'responseBody' in call || 'statusCode' in call
      ? `${call.statusCode ?? ''} ${providerErrorMessage(call)}`
      : call.message;
  }
  try {
    // JSON.stringify returns undefined for undefined itself or a function, hence the second
    // choice.
    return JSON.stringify(error) ?? String(error);
  } catch {
    // A cycle or a bigint makes JSON.stringify throw, and describing an error must not raise
    // another.
    return String(error);
  }
}

export function errorEvent(failure: unknown, secrets: readonly string[] = []): ProviderErrorEvent {
  const error = brokenStreamError(failure);
  const { classification, diagnostics } = classifySdkError(error, secrets);
  // Only 'timeout' is passed on as a code, the one ProviderSilenceError carries; a lost connection
  // shows in the classification and message alone.
  const code = (error as { code?: unknown } | undefined)?.code;
  return {
    type: 'error',
    error: sanitizeMessage(providerErrorMessage(error), secrets),
    classification,
    ...(code === 'timeout' && { code }),
    providerError: diagnostics,
  };
}

/** What broke a good response in its middle; the SDK names the response instead. */
function brokenStreamError(failure: unknown): unknown {
  if (!(failure instanceof Error) || !(failure.cause instanceof Error)) return failure;
  const { statusCode = 0 } = failure as { statusCode?: number };
  // A failure with status 200 and an Error as its cause gives the cause. A 500, or a failure
  // without a status (taken as 0), stays as it is.
  return statusCode >= 200 && statusCode <= 299 ? failure.cause : failure;
}
