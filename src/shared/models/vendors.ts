// Every model vendor that Qor can route to, and what the rest of the program asks about one.
// The order of the table is the order in which vendors are offered.

interface VendorFacts {
  label: string;
  /** Providers of the model catalogue that describe this vendor's models, best first. */
  catalog: readonly string[];
  /** Speaks the OpenAI chat protocol at a known address, see vendor-presets.ts. */
  preset?: true;
  /** Part of the settings of a new installation. */
  fresh?: true;
  /** A server of the user's own: it may work without a key. */
  keyless?: true;
}

const VENDOR_TABLE = {
  claude: { label: 'Anthropic Claude', catalog: ['anthropic'], fresh: true },
  openai: { label: 'OpenAI', catalog: ['openai'], fresh: true },
  gemini: { label: 'Google Gemini', catalog: ['google'], fresh: true },
  'azure-foundry': { label: 'Azure AI Foundry', catalog: ['azure'] },
  'vertex-ai': { label: 'Google Vertex AI', catalog: ['google-vertex', 'google-vertex-anthropic'] },
  'openai-compatible': { label: 'OpenAI-compatible', catalog: [], fresh: true, keyless: true },
  openrouter: { label: 'OpenRouter', catalog: ['openrouter'], preset: true, fresh: true },
  deepseek: { label: 'DeepSeek', catalog: ['deepseek'], preset: true },
  xai: { label: 'xAI', catalog: ['xai'], preset: true },
  together: { label: 'Together AI', catalog: ['togetherai'], preset: true },
  fireworks: { label: 'Fireworks AI', catalog: ['fireworks-ai'], preset: true },
  groq: { label: 'Groq', catalog: ['groq'], preset: true },
  poolside: { label: 'Poolside', catalog: ['poolside'], preset: true },
  cerebras: { label: 'Cerebras', catalog: ['cerebras'], preset: true },
  sambanova: { label: 'SambaNova', catalog: [], preset: true },
  nebius: { label: 'Nebius', catalog: ['nebius'], preset: true },
  baseten: { label: 'Baseten', catalog: ['baseten'], preset: true },
  requesty: { label: 'Requesty', catalog: ['requesty'], preset: true },
  litellm: { label: 'LiteLLM', catalog: [], preset: true, keyless: true },
  huggingface: { label: 'Hugging Face', catalog: ['huggingface'], preset: true },
  'vercel-ai-gateway': { label: 'Vercel AI Gateway', catalog: ['vercel'], preset: true },
  'vercel-v0': { label: 'Vercel v0', catalog: [], preset: true },
  aihubmix: { label: 'AIHubMix', catalog: ['aihubmix'], preset: true },
  hicap: { label: 'Hicap', catalog: [], preset: true },
  'nous-research': { label: 'Nous Research', catalog: [], preset: true },
  'huawei-cloud-maas': { label: 'Huawei Cloud MaaS', catalog: [], preset: true },
  wandb: { label: 'Weights & Biases', catalog: ['wandb'], preset: true },
  xiaomi: { label: 'Xiaomi', catalog: ['xiaomi'], preset: true },
  kilo: { label: 'Kilo', catalog: ['kilo'], preset: true },
  zai: { label: 'Z.ai', catalog: ['zai'], preset: true },
  'zai-coding-plan': { label: 'Z.ai Coding Plan', catalog: ['zai-coding-plan'], preset: true },
  qwen: { label: 'Qwen', catalog: ['alibaba-cn'], preset: true },
  'qwen-code': { label: 'Qwen Code', catalog: ['alibaba-cn'], preset: true },
  doubao: { label: 'Doubao', catalog: ['volcengine'], preset: true },
  mistral: { label: 'Mistral', catalog: ['mistral'], preset: true },
  moonshot: { label: 'Moonshot', catalog: ['moonshotai'], preset: true },
  asksage: { label: 'Ask Sage', catalog: [], preset: true },
  ollama: { label: 'Ollama', catalog: [], preset: true, keyless: true },
  lmstudio: { label: 'LM Studio', catalog: [], preset: true, keyless: true },
  oca: { label: 'Oracle Code Assist', catalog: [], preset: true },
} as const satisfies Record<string, VendorFacts>;

type VendorTable = typeof VENDOR_TABLE;
export type LLMVendor = keyof VendorTable;
export type PresetVendor = { [V in LLMVendor]: VendorTable[V] extends { preset: true } ? V : never }[LLMVendor];

const FACTS: Record<LLMVendor, VendorFacts> = VENDOR_TABLE;

export const LLM_VENDORS = Object.freeze(Object.keys(VENDOR_TABLE) as LLMVendor[]);
export const DEFAULT_LLM_VENDOR: LLMVendor = 'openai';

/** Vendors that Qor once served. Settings may still name one; chat then waits for another choice. */
export const RETIRED_LLM_VENDORS: readonly string[] = ['copilot'];

function factsOf(value: unknown): VendorFacts | undefined {
  return isLLMVendor(value) ? FACTS[value] : undefined;
}

export function isLLMVendor(value: unknown): value is LLMVendor {
  return typeof value === 'string' && Object.hasOwn(VENDOR_TABLE, value);
}

export function isOpenAICompatiblePresetVendor(value: unknown): value is PresetVendor {
  return factsOf(value)?.preset === true;
}

export function isOpenAICompatibleVendor(value: unknown): value is PresetVendor | 'openai-compatible' {
  return value === 'openai-compatible' || isOpenAICompatiblePresetVendor(value);
}

export function isApiKeyOptionalLlmVendor(value: unknown): boolean {
  return factsOf(value)?.keyless === true;
}

/** Servers that people run themselves: they cut a reply at the output limit and can go on with it. */
export const isSelfHostedVllmVendor = isApiKeyOptionalLlmVendor;

/** Servers whose address may lie in the user's own network. */
export const isSelfHostedTrustedNetworkVendor = isApiKeyOptionalLlmVendor;

/** Vendors that a marketplace provider preset may be bound to. */
export function isMarketplaceEligibleLLMVendor(value: unknown): boolean {
  const facts = factsOf(value);
  return facts !== undefined && !facts.fresh;
}

export function isRetiredLLMVendor(value: unknown): boolean {
  return typeof value === 'string' && RETIRED_LLM_VENDORS.includes(value);
}

export function freshLlmVendors(): LLMVendor[] {
  return LLM_VENDORS.filter((vendor) => FACTS[vendor].fresh);
}

export function llmVendorLabel(vendor: LLMVendor): string {
  return FACTS[vendor].label;
}

export function llmVendorSecretKey(vendor: string): string {
  return `llm.apiKey.${vendor}`;
}

export function vendorCatalogProviders(vendor: unknown): readonly string[] {
  return factsOf(vendor)?.catalog ?? [];
}

export function vendorHasCatalogProvider(vendor: unknown): boolean {
  return vendorCatalogProviders(vendor).length > 0;
}

/** All providers that the catalogue has to hold for the vendors above. */
export function catalogProviderIds(): string[] {
  return [...new Set(LLM_VENDORS.flatMap((vendor) => FACTS[vendor].catalog))].toSorted();
}

/** Tokens per minute that the vendor grants a model, where that is known to be tight. */
export function hostTpmDefault(vendor: unknown, model: string): number | undefined {
  if (vendor !== 'openai' && vendor !== 'azure-foundry') return undefined;
  return /^gpt-5\.4-(mini|nano)/i.test(model) ? 200_000 : undefined;
}
