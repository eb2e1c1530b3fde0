import type { SubscriptionRuntimeSelection } from '../subscription-runtimes.ts';
import type { ModelListCache } from './model-list.ts';
import type { PricingOverride } from './pricing-overrides.ts';
import type { LLMVendor } from './vendors.ts';

// The `llm` section of the settings, as the settings store keeps it.

export const CUSTOM_PROVIDER_WIRES = [
  'openai-chat',
  'openai-responses',
  'anthropic-messages',
  'google-gemini',
] as const;
export type CustomProviderWire = (typeof CUSTOM_PROVIDER_WIRES)[number];

/** One vendor's block. What it stores besides these members passes through unchanged. */
export interface LlmVendorSettings {
  model: string;
  baseUrl?: string;
  /** Of "openai-compatible" alone. */
  wire?: CustomProviderWire;
  enableThinking: boolean;
  thinkingBudgetTokens: number;
  /** The model of each installed provider preset, of "openai-compatible" alone. */
  presetModels?: Record<string, string>;
  outputTokenLimit?: number;
  outputTokenLimitSetByUser?: true;
  contextWindow?: number;
  /** The catalogue entry, "provider/model", that describes what this endpoint serves. */
  catalogModel?: string;
  /** Whether a model takes images, by `llmImageInputKey`. */
  imageInput?: Record<string, boolean>;
  vertexProject?: string;
  vertexLocation?: string;
}

export type LlmVendorBlocks = Record<string, LlmVendorSettings>;

/** One endpoint of a vendor, see provider-route.ts. */
export interface ProviderRoute {
  vendor: LLMVendor;
  baseUrl: string;
  /** The name of the secret that holds the route's key. */
  credentialScope: string;
  marketplaceProviderPresetId?: string;
  vertexProject?: string;
  vertexLocation?: string;
  wire?: CustomProviderWire;
}

export interface SystemSubagentModelRef {
  vendor: LLMVendor;
  model: string;
  route?: ProviderRoute;
}

export type ActiveChatRuntime = { readonly kind: 'api' } | SubscriptionRuntimeSelection;

export interface LlmSettings {
  activeChatRuntime: ActiveChatRuntime;
  provider: LLMVendor;
  marketplaceProviderPresetId?: string;
  vendors: LlmVendorBlocks;
  streamSmoothing: string;
  fallbackChain: { provider: LLMVendor; model: string }[];
  compactionModelSelection?: SystemSubagentModelRef | null;
  /** The older form of the choice; it stays only while it names a model that no longer resolves. */
  compactionModel: string;
  compactionModelRoute: string;
  modelListCache: ModelListCache;
  pricingOverrides: PricingOverride[];
  pinnedModels: unknown[];
  modelCatalogRefresh: 'auto' | 'off';
  subscriptionReasoningSpeed: 'instant' | 'medium' | 'high';
  /** A vendor that is no longer served; chat is off until the user chooses another. */
  retiredProvider?: string;
}

/** A model provider setting that cannot be used. `field` is its path in the settings. */
export class LlmProviderSettingsError extends Error {
  readonly field: string;

  constructor(field: string, message: string) {
    super(message);
    this.name = 'LlmProviderSettingsError';
    this.field = field;
  }
}
