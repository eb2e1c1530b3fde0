/*
 * Decides whether a child works with the model that its profile names. Under a subscription that
 * accepts overrides, an id is judged by its form alone; otherwise the name is either a word for
 * difficulty, mapped per vendor, or an id that must be on offer. Whatever does not resolve gives
 * `undefined`, in some cases with a warning.
 */
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import { isModelAvailableForVendor } from '../../../shared/models/model-options.ts';
import { isLLMVendor } from '../../../shared/models/vendors.ts';
import {
  MAX_SUBSCRIPTION_RUNTIME_MODEL_ID_LENGTH,
  subscriptionAcceptsModelOverride,
} from '../../../shared/subscription-runtimes.ts';
import { createLogger } from '../../logging/logger.ts';

const log = createLogger('sub-agents');

const FALLBACK = 'sub-agent: parent-model fallback used —';

/**
 * Both the type and `isTier` follow from this list, so a new word starts here.
 */
const COMPLEXITY_TIERS = ['simple', 'standard', 'complex'] as const;
type ComplexityTier = (typeof COMPLEXITY_TIERS)[number];

/** Profiles are shared between users of different vendors: these words name a model without naming its vendor. */
export const MODEL_COMPLEXITY_MAP: Readonly<Record<string, Readonly<Partial<Record<ComplexityTier, string>>>>> = {
  claude: { simple: 'claude-haiku-5-5', standard: 'claude-sonnet-5-5', complex: 'claude-opus-5-5' },
  openai: { simple: 'gpt-6-luna', standard: 'gpt-6.1-sol', complex: 'gpt-6-astra' },
  gemini: { simple: 'gemini-3.5-flash-lite', standard: 'gemini-3.8-flash', complex: 'gemini-4-argon' },
  deepseek: { simple: 'deepseek-chat', standard: 'deepseek-chat', complex: 'deepseek-reasoner' },
};

const isTier = (word: string): word is ComplexityTier => COMPLEXITY_TIERS.some((tier) => tier === word);

/** Nothing means that the child works with its parent's model. */
export function resolveChildModel(
  candidate: string | undefined,
  vendor: string,
  subscription: Extract<LlmSettings['activeChatRuntime'], { kind: 'subscription' }> | undefined,
  extraModelIds: readonly string[],
): string | undefined {
  // A candidate of blanks is trimmed to nothing and counts as none, without a warning.
  const model = candidate?.trim();
  if (!model) return undefined;
  if (subscription) {
    if (!subscriptionAcceptsModelOverride(subscription)) return undefined;
    // Has to come before the id is returned: 'complex' is well formed and would otherwise be
    // passed on as the id of a model.
    if (isTier(model)) {
      log.warn(`${FALLBACK} Codex subscription has no static complexity mapping for '%s'`, model);
      return undefined;
    }
    // There is no list to compare with here, only length and characters. The warning leaves the
    // candidate out, as it may be overlong or hold control characters.
    if (model.length > MAX_SUBSCRIPTION_RUNTIME_MODEL_ID_LENGTH || hasControlChars(model)) {
      log.warn(`${FALLBACK} invalid Codex subscription model candidate`);
      return undefined;
    }
    return model;
  }
  if (isTier(model)) {
    // An unknown vendor falls back in silence; a known one without tiers, such as 'ollama', gets
    // the warning below.
    if (!isLLMVendor(vendor)) return undefined;
    const mapped = MODEL_COMPLEXITY_MAP[vendor]?.[model];
    if (!mapped) log.warn(`${FALLBACK} vendor '%s' has no '%s' tier in MODEL_COMPLEXITY_MAP`, vendor, model);
    return mapped;
  }
  // `extraModelIds` counts too: 'listed' is accepted for 'ollama' when the caller passes it there.
  if (isModelAvailableForVendor(vendor, model, extraModelIds)) return model;
  log.warn(`${FALLBACK} model '%s' is not a selectable option for vendor '%s'`, model, vendor);
  return undefined;
}
