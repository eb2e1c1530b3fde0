/*
 * Turns the thinking settings of the current provider into a position on a scale, where 0 is off
 * and the levels the model knows follow from 1. toggle and apply translate a choice back into a
 * settings patch, and the position moves when the changed settings arrive through llm.
 */
import { reasoningLevelOptions } from '../../../../../i18n/reasoning-level-options.ts';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import type { LlmSettings } from '../../../../../shared/models/llm-settings.ts';
import type { RouteModelFacts } from '../../../../../shared/models/route-facts.ts';
import { getLlmVendorSettings } from '../../../../../shared/models/vendor-settings.ts';
import { patchSettings } from '../../../hooks/patch-settings.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { useWindowService } from '../../../shell/window-services.ts';

/** How much the chat's model thinks before it answers: not at all, or one of the levels that it knows. */
export function useReasoningControl(llm: LlmSettings, facts: RouteModelFacts) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { provider } = llm;
  const {
    enableThinking,
    thinkingBudgetTokens: budget,
    outputTokenLimit,
  } = getLlmVendorSettings(llm.vendors, provider);
  const { model, baseUrl, catalogModel } = facts;
  // An absent or empty base URL or catalogue model is left out of the route altogether.
  const route = { vendor: provider, model, ...(baseUrl && { baseUrl }), ...(catalogModel && { catalogModel }) };
  const levels = reasoningLevelOptions(outputTokenLimit, route);
  // One entry longer than levels, so level n has its label at n and its budget at n - 1.
  const labels = [t('bottomActionRow.reasoningOff'), ...levels.map(({ label }) => label)];
  const exact = levels.findIndex((level) => level.budget === budget);
  const nearest = levels.findLastIndex((level) => level.budget <= budget);
  // Take budgets 1000, 4000 and 16000. A stored 5000 has no exact match, the nearest below is
  // index 1, so the level is 2. A stored 500 lies below them all, and the -1 is raised to 0,
  // giving level 1 and not off.
  const level = enableThinking ? Math.max(0, exact === -1 ? nearest : exact) + 1 : 0;

  const save = async (change: { enableThinking: boolean; thinkingBudgetTokens?: number }) => {
    try {
      await patchSettings(api, { llm: { vendors: { [provider]: change } } });
    } catch (error) {
      console.warn('[qor] reasoning change was refused: %s', errorMessageOf(error));
    }
  };
  return {
    available: llm.activeChatRuntime.kind === 'api' && facts.reasoning?.supported !== false && levels.length > 0,
    enabled: enableThinking,
    level,
    levelLabels: labels,
    currentLabel: labels[level] ?? '',
    /** The user has a budget of their own between the levels. */
    custom: enableThinking && exact === -1,
    // Sends no budget, only the switch.
    toggle: () => void save({ enableThinking: !enableThinking }),
    // Index 0 looks up levels[-1], which is undefined, and so turns thinking off; index 2 saves
    // the budget of levels[1].
    apply: (index: number) => {
      const chosen = levels[index - 1];
      void save(chosen ? { enableThinking: true, thinkingBudgetTokens: chosen.budget } : { enableThinking: false });
    },
  };
}

export type ReasoningControl = ReturnType<typeof useReasoningControl>;
