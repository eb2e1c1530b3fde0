/*
 * Turns a prompt into text through generateLlmText, reading the llm settings anew on each call.
 * Plain text generation uses the conversation's own provider, while a compaction first asks
 * compactionModelSelection for a model and falls back to the provider resolved from the loop's
 * deps when none is chosen.
 */
import { compactionModelSelection } from '../../shared/models/compaction-model.ts';
import { resolveLoopProvider } from '../models/provider-loop.ts';
import { generateLlmText } from '../models/provider-text.ts';
import { resolveSystemSubagentModel } from '../models/routes/system-subagent-model.ts';
import type { ConversationLoop } from './conversation-loop.ts';

export async function generateCompactionText(
  { deps, settingsService }: ConversationLoop,
  input: string,
  systemPrompt?: string,
  signal?: AbortSignal,
  outputTokenLimit?: number,
): Promise<string> {
  const llm = settingsService.get('llm');
  const presets = settingsService.get('marketplace').installedProviderPresets ?? [];
  const { model, unavailableLabel } = compactionModelSelection(llm, presets);
  // Tested before the model, so an unavailable choice rejects the promise instead of quietly
  // falling back to the conversation's provider.
  if (unavailableLabel) throw new Error(`Compaction model unavailable: ${unavailableLabel}`);
  if (model) {
    const { provider, llmSettings } = await resolveSystemSubagentModel(deps, model);
    return generateLlmText(provider, llmSettings, input, systemPrompt, signal, { outputTokenLimit });
  }
  // The override goes along only on this fallback; a selected model runs on the settings that were
  // resolved for it.
  const { modelOverride } = deps;
  const provider = await resolveLoopProvider(deps);
  return generateLlmText(provider, llm, input, systemPrompt, signal, { outputTokenLimit, modelOverride });
}

export function generateText(
  { provider, settingsService, modelOverride }: ConversationLoop,
  prompt: string,
  systemPrompt?: string,
): Promise<string> {
  return generateLlmText(provider, settingsService.get('llm'), prompt, systemPrompt, undefined, { modelOverride });
}
