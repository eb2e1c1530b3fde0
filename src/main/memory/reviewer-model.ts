import type { ConversationLoop } from '../conversation/conversation-loop.ts';
import { generateLlmTextWithEnd } from '../models/provider-text.ts';
import type { OneShotCall } from './reviewer.ts';

/** One answer of the model that a conversation talks with, outside of that conversation. */
export const oneShotOf =
  (loop: ConversationLoop): OneShotCall =>
  async (prompt, { maxTokens, systemPrompt, signal }) => {
    await loop.whenProviderReady();
    const { provider, settingsService, modelOverride } = loop;
    const options = { outputTokenLimit: maxTokens, modelOverride };
    return generateLlmTextWithEnd(provider, settingsService.get('llm'), prompt, systemPrompt, signal, options);
  };
