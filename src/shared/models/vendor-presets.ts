import { isLLMVendor, isOpenAICompatiblePresetVendor, type LLMVendor, type PresetVendor } from './vendors.ts';

// Where the vendors that speak the OpenAI chat protocol answer. Servers that people run themselves
// have the address that they listen on when nobody changes it.

export interface VendorPreset {
  baseUrl: string;
  /** Serves models of many makers, so its list says nothing about whether a maker retired one. */
  gateway: boolean;
  /** For vendors that the catalogue does not describe. Empty: the models come from the endpoint. */
  modelOptions?: readonly string[];
}

const direct = (baseUrl: string): VendorPreset => ({ baseUrl, gateway: false });
const gateway = (baseUrl: string): VendorPreset => ({ baseUrl, gateway: true });
const fromEndpoint = (preset: VendorPreset): VendorPreset => ({ ...preset, modelOptions: [] });

export const VENDOR_PRESETS: Record<PresetVendor, VendorPreset> = {
  openrouter: gateway('https://openrouter.ai/api/v1'),
  deepseek: direct('https://api.deepseek.com/v1'),
  xai: direct('https://api.x.ai/v1'),
  together: direct('https://api.together.xyz/v1'),
  fireworks: direct('https://api.fireworks.ai/inference/v1'),
  groq: direct('https://api.groq.com/openai/v1'),
  poolside: direct('https://inference.poolside.ai/v1'),
  cerebras: direct('https://api.cerebras.ai/v1'),
  sambanova: fromEndpoint(direct('https://api.sambanova.ai/v1')),
  nebius: direct('https://api.tokenfactory.nebius.com/v1'),
  baseten: direct('https://inference.baseten.co/v1'),
  requesty: gateway('https://router.requesty.ai/v1'),
  litellm: fromEndpoint(gateway('http://127.0.0.1:4000/v1')),
  huggingface: gateway('https://router.huggingface.co/v1'),
  'vercel-ai-gateway': gateway('https://ai-gateway.vercel.sh/v1'),
  'vercel-v0': fromEndpoint(direct('https://api.v0.dev/v1')),
  aihubmix: gateway('https://aihubmix.com/v1'),
  hicap: fromEndpoint(gateway('https://api.hicap.ai/v2/openai')),
  'nous-research': fromEndpoint(direct('https://inference-api.nousresearch.com/v1')),
  'huawei-cloud-maas': fromEndpoint(direct('https://api.modelarts-maas.com/v1')),
  wandb: direct('https://api.inference.wandb.ai/v1'),
  xiaomi: direct('https://api.xiaomimimo.com/v1'),
  kilo: gateway('https://api.kilo.ai/api/gateway'),
  zai: direct('https://api.z.ai/api/paas/v4'),
  'zai-coding-plan': direct('https://api.z.ai/api/coding/paas/v4'),
  qwen: direct('https://dashscope.aliyuncs.com/compatible-mode/v1'),
  'qwen-code': direct('https://portal.qwen.ai/v1'),
  doubao: direct('https://ark.cn-beijing.volces.com/api/v3'),
  mistral: direct('https://api.mistral.ai/v1'),
  moonshot: direct('https://api.moonshot.ai/v1'),
  asksage: fromEndpoint(gateway('https://api.asksage.ai/server/openai/v1')),
  ollama: fromEndpoint(direct('http://127.0.0.1:11434/v1')),
  lmstudio: fromEndpoint(direct('http://127.0.0.1:1234/v1')),
  oca: fromEndpoint(gateway('https://code.aiservice.us-chicago-1.oci.oraclecloud.com/20250206/app/litellm')),
};

/** Of the vendors with protocols of their own: where their calls go when nobody says otherwise. */
const OWN_BASE_URLS: Partial<Record<LLMVendor, string>> = {
  openai: 'https://api.openai.com/v1',
  claude: 'https://api.anthropic.com/v1',
  gemini: 'https://generativelanguage.googleapis.com/v1beta',
};

export function officialBaseUrl(vendor: string): string | undefined {
  if (isOpenAICompatiblePresetVendor(vendor)) return VENDOR_PRESETS[vendor].baseUrl;
  return isLLMVendor(vendor) ? OWN_BASE_URLS[vendor] : undefined;
}
