/*
 * Collects one streamed model answer into a plain string, and adds texts to a history for a single
 * request. Generation first checks that the provider fits the active runtime, then streams one
 * user message without tools. An output limit is also enforced here, by estimating tokens as the
 * text grows and aborting the stream once it is reached.
 */
import { t } from '../../i18n/runtime.ts';
import type { ChatMessage } from '../../shared/chat-message.ts';
import type { LlmSettings } from '../../shared/models/llm-settings.ts';
import { estimateTokens } from '../../shared/models/token-estimate.ts';
import { explicitLlmOutputTokenLimit } from '../../shared/models/token-limits.ts';
import { activeLlmRouteModel } from '../../shared/models/vendor-settings.ts';
import type { LlmProvider } from './provider.ts';

const BACKGROUND_OUTPUT_TOKEN_LIMIT = 16_384;

export const normalizeOutputTokenLimit = explicitLlmOutputTokenLimit;

/** For model work that nobody watches. */
export function clampBackgroundOutputTokenLimit(value: unknown): number | undefined {
  // A normalized limit of 20,000 comes out as 16,384 and 1,000 stays as it is; without a limit the
  // result is undefined, not the maximum.
  const limit = normalizeOutputTokenLimit(value);
  return limit && Math.min(limit, BACKGROUND_OUTPUT_TOKEN_LIMIT);
}

export interface GenerateTextOptions {
  modelOverride?: string;
  outputTokenLimit?: number;
}

export async function generateLlmText(
  provider: LlmProvider | null | undefined,
  llm: LlmSettings,
  userText: string,
  systemPrompt?: string,
  signal?: AbortSignal,
  options?: GenerateTextOptions,
): Promise<string> {
  return (await generateLlmTextWithEnd(provider, llm, userText, systemPrompt, signal, options)).text;
}

/** `isCut` tells a caller who stores the text that its end is missing. */
export async function generateLlmTextWithEnd(
  provider: LlmProvider | null | undefined,
  llm: LlmSettings,
  userText: string,
  systemPrompt = t('be_conversationLoop.generateTextSystemPrompt'),
  signal?: AbortSignal,
  options: GenerateTextOptions = {},
): Promise<{ text: string; isCut: boolean }> {
  // A subscription provider brings its own model, so `modelOverride` has no effect on it.
  const model = provider?.subscriptionRuntime
    ? (provider.subscriptionRuntime.model ?? 'default')
    : activeLlmRouteModel(llm, options.modelOverride?.trim());
  if (!provider || !model || !servesActiveRuntime(provider, llm)) throw new Error('LLM provider not configured');
  const throwIfAborted = () => {
    if (signal?.aborted) throw new Error('LLM generation aborted');
  };
  // Checked before the stream is opened, so a signal that has already aborted costs no model call.
  throwIfAborted();

  const limit = normalizeOutputTokenLimit(options.outputTokenLimit);
  // A separate controller lets the limit stop the stream without touching the caller's signal;
  // joined, either of them ends the call.
  const enough = new AbortController();
  const abortSignal = limit ? AbortSignal.any([enough.signal, ...(signal ? [signal] : [])]) : signal;
  let text = '';
  let isCut = false;
  try {
    const request = { systemPrompt, messages: [{ role: 'user' as const, content: userText }], tools: [], model };
    for await (const event of provider.streamTurn({ ...request, outputTokenLimit: limit, abortSignal })) {
      // Repeated for each event, since a provider may still deliver some after an abort.
      throwIfAborted();
      if (event.type === 'error') throw new Error(`LLM stream error: ${event.error}`);
      if (event.type === 'message_complete') {
        isCut = event.stopReason === 'max_tokens';
        break;
      }
      if (event.type !== 'text_delta') continue;
      text += event.text;
      if (limit && reachesLimit(text, limit)) {
        text = cutToTokens(text, limit);
        isCut = true;
        enough.abort();
        break;
      }
    }
  } catch (error) {
    // Once the limit has been reached, an error from the stopped stream is expected and the cut
    // text is kept. An abort by the caller still wins and is thrown.
    if (!enough.signal.aborted || signal?.aborted) throw error;
  }
  // Covers a stream that ended quietly after the caller aborted; its partial text must not pass
  // for an answer.
  throwIfAborted();
  return { text: text.replaceAll('\r\n', '\n').trim(), isCut };
}

/**
 * Compares the runtime's provider but not its model. On an API route the provider must report no
 * subscription at all.
 */
function servesActiveRuntime(
  { subscriptionRuntime }: LlmProvider,
  { activeChatRuntime: active }: LlmSettings,
): boolean {
  return active?.kind === 'subscription'
    ? subscriptionRuntime?.provider === active.provider
    : subscriptionRuntime === undefined;
}

/** No character weighs more than a third of a token, so most deltas need no count. */
const reachesLimit = (text: string, limit: number) => text.length / 3 + 2 >= limit && estimateTokens(text) >= limit;

/**
 * Binary search for the longest prefix within the limit. `fits` is a length known to fit and
 * `tooLong` one that is not accepted, starting one past the end so the whole text can win. For 10
 * characters the first probe is (0 + 11) >> 1 = 5.
 */
function cutToTokens(text: string, limit: number): string {
  let fits = 0;
  let tooLong = text.length + 1;
  while (tooLong - fits > 1) {
    const middle = (fits + tooLong) >> 1;
    if (estimateTokens(text.slice(0, middle)) <= limit) fits = middle;
    else tooLong = middle;
  }
  // The cut may fall inside a surrogate pair; the lone first half is dropped.
  return text.slice(0, fits).replace(/[\ud800-\udbff]$/, '');
}

/** Adds what this one request should say beyond the history; the marks keep it out of what the provider may reuse. */
export function appendRequestOnlyTexts(rows: ChatMessage[], texts: readonly string[]): ChatMessage[] {
  const added = texts.filter((text) => text !== '');
  // The same array comes back when there is nothing to add.
  if (added.length === 0) return rows;
  const last = rows.at(-1);
  if (last?.role !== 'user') {
    return [...rows, { role: 'user', content: added.join('\n\n'), meta: { requestOnly: true } }];
  }
  const parts = typeof last.content === 'string' ? [{ type: 'text' as const, text: last.content }] : last.content;
  // Counts the marked parts at the end of the row, adding to those of earlier calls: one before
  // and one now make 2.
  const requestOnlyParts = (last.meta?.requestOnlyParts ?? 0) + added.length;
  const content = [...parts, ...added.map((text) => ({ type: 'text' as const, text }))];
  return [...rows.slice(0, -1), { ...last, content, meta: { ...last.meta, requestOnlyParts } }];
}
