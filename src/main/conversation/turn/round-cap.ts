/*
 * Asks the model for a last answer in plain text, built from the turn's history, and returns it,
 * or null when there is none to use. The text is gathered over the whole stream and reported in
 * one piece afterwards, so a request that fails midway reports nothing. An abort beforehand, a
 * provider error, a thrown error and a blank answer all give null.
 */
import { t } from '../../../i18n/runtime.ts';
import type { TokenUsage } from '../../../shared/turn-summary.ts';
import { createLogger } from '../../logging/logger.ts';
import type { LlmProvider } from '../../models/provider.ts';
import { requestRows } from './request-projection.ts';
import type { RoundRequestParams } from './round-request.ts';
import type { Turn } from './turn-state.ts';

const log = createLogger('conversation');

const FINAL_ANSWER_TOKENS = 4_000;

/** The model would still call tools, but may not: it gets one request without any, to say where things stand. */
export async function finalizeAfterRoundCap(
  { loop, signal, callbacks }: Turn,
  provider: LlmProvider,
  { model, modelCapabilities }: RoundRequestParams,
  systemPrompt: string,
): Promise<{ text: string; usage?: TokenUsage } | null> {
  if (signal.aborted) return null;
  let text = '';
  let usage: TokenUsage | undefined;
  try {
    // The closing prompt travels as an added text of this request; nothing here writes it to the
    // history.
    const request = {
      model,
      systemPrompt,
      messages: requestRows(loop.history.getMessages(), [t('be_conversationLoop.roundCapFinalizePrompt')]),
      ...(modelCapabilities && { modelCapabilities }),
      outputTokenLimit: FINAL_ANSWER_TOKENS,
      abortSignal: signal,
    };
    for await (const event of provider.streamTurn(request)) {
      if (event.type === 'text_delta') text += event.text;
      if (event.type === 'error') {
        log.warn({ error: event.error }, 'round-cap finalize: provider error');
        return null;
      }
      if (event.type === 'message_complete') {
        usage = event.usage;
        // Later events are not read. A stream that ends without this event still yields its text,
        // only without usage.
        break;
      }
    }
  } catch (error) {
    log.warn({ err: error }, 'round-cap finalize: call failed');
    return null;
  }
  if (text.trim() === '') return null;
  callbacks.onTextDelta?.(text);
  return { text, ...(usage && { usage }) };
}
