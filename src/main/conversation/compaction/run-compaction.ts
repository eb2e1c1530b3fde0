/*
 * Runs compactHistory with what the loop supplies: its reviewer, session, folders, the next
 * compaction number and the room of the model that writes the summary. The loop's history is not
 * replaced here; the caller gets the result and applies it. The room depends on whether a separate
 * compaction model is chosen.
 */
import { compactionModelSelection } from '../../../shared/models/compaction-model.ts';
import { getUsableContext } from '../../../shared/models/context-window.ts';
import { resolveContextWindowForRoute } from '../../../shared/models/route-facts.ts';
import { resolveCompactionPreflightBudget } from '../../models/budget/route-context-budget.ts';
import { systemSubagentLlmSettings } from '../../models/routes/system-subagent-model.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { compactHistory, type CompactionRequest, type CompactionResult } from './compact-history.ts';

type Choices = Pick<
  CompactionRequest,
  'messages' | 'preserveRecentTokens' | 'preserveUnit' | 'preflightTokens' | 'abortSignal' | 'focus'
>;

/** Compacts with the model that the user chose for it, or else with that of the settings. */
export async function runCompaction(loop: ConversationLoop, choices: Choices): Promise<CompactionResult> {
  // The epoch is noted before the first await, to be compared once the result is there.
  const { sessionEpoch, deps } = loop;
  const { memoryReviewer, memoryManager } = deps;
  if (!memoryReviewer) throw new Error('Memory reviewer is unavailable');
  const result = await compactHistory({
    ...choices,
    memoryReviewer: {
      review: (task, prompt, options) =>
        memoryReviewer.review(task, prompt, {
          ...options,
          // Stands after the spread options, so it replaces a recapCaller among them, and the text
          // of the recap is generated through the loop.
          recapCaller: (text, { systemPrompt, signal, maxTokens }) =>
            loop.generateCompactionText(text, systemPrompt, signal, maxTokens),
        }),
    },
    compactNum: loop.compactNum + 1,
    sessionId: loop.sessionId,
    folders: memoryManager?.sessions.folders,
    summaryInputTokens: summaryInputTokens(loop),
  });
  // Compacting waits for a model, and the session can change meanwhile. The result would then
  // describe another conversation, so it is given up by throwing before a caller can apply it.
  if (loop.sessionEpoch !== sessionEpoch) throw new Error('session changed');
  return result;
}

/** What the model that writes the summary can read: it need not be the one that answers the conversation. */
function summaryInputTokens(loop: ConversationLoop): number {
  const { settingsService, deps } = loop;
  const presets = settingsService.get('marketplace').installedProviderPresets ?? [];
  const { model } = compactionModelSelection(settingsService.get('llm'), presets);
  // Without a chosen model, the usable context of the loop's own route applies, including its
  // model override and the window last reported for a subscription.
  if (!model) {
    const { provider, lastReportedSubscriptionContextWindow } = loop;
    const { modelOverride } = deps;
    return resolveCompactionPreflightBudget({
      provider,
      lastReportedSubscriptionContextWindow,
      settingsService,
      modelOverride,
      networkFetch: loop.networkFetch,
    }).usableContext;
  }
  const facts = resolveContextWindowForRoute(systemSubagentLlmSettings(settingsService, model), presets);
  return getUsableContext(facts.contextWindow, facts.inputLimit);
}
