import type { GoogleVertexProviderSettings } from '@ai-sdk/google-vertex';
import type { LanguageModel } from 'ai';
import type { CustomProviderWire } from '../../../shared/models/llm-settings.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';

// One place that knows which package of the SDK speaks for a protocol. Each is loaded when a route first needs it, and
// each is told its address and key outright: left to themselves they would take them from environment variables.
export interface AdapterExtras {
  vertexProject?: string;
  vertexLocation?: string;
  openaiWire?: 'responses';
  wire?: CustomProviderWire;
  /** Signs in to Google's cloud in another way than its library does by itself. */
  googleAuthOptions?: GoogleVertexProviderSettings['googleAuthOptions'];
}

export interface SdkModelRoute {
  apiKey: string;
  baseUrl?: string;
  fetch: FetchFunction;
  extras: AdapterExtras;
}

/** The name under which request options reach any OpenAI-compatible endpoint. */
export const COMPATIBLE_OPTIONS = 'endpoint';

export async function claudeModel({ apiKey, baseUrl, fetch }: SdkModelRoute, model: string): Promise<LanguageModel> {
  const { createAnthropic } = await import('@ai-sdk/anthropic');
  return createAnthropic({ apiKey, baseURL: baseUrl ?? 'https://api.anthropic.com/v1', fetch })(model);
}

export async function geminiModel({ apiKey, baseUrl, fetch }: SdkModelRoute, model: string): Promise<LanguageModel> {
  const { createGoogle } = await import('@ai-sdk/google');
  return createGoogle({ apiKey, baseURL: baseUrl, fetch })(model);
}

export async function openAiModel(
  { apiKey, baseUrl, fetch }: SdkModelRoute,
  model: string,
  useResponses: boolean,
): Promise<LanguageModel> {
  const { createOpenAI } = await import('@ai-sdk/openai');
  const openai = createOpenAI({ apiKey, baseURL: baseUrl ?? 'https://api.openai.com/v1', fetch });
  return useResponses ? openai.responses(model) : openai.chat(model);
}

export async function compatibleModel(
  { apiKey, fetch }: SdkModelRoute,
  baseURL: string,
  model: string,
): Promise<LanguageModel> {
  const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
  return createOpenAICompatible({ name: COMPATIBLE_OPTIONS, baseURL, apiKey, includeUsage: true, fetch })(model);
}

export async function azureModel(
  { apiKey, fetch }: SdkModelRoute,
  baseUrl: string,
  model: string,
): Promise<LanguageModel> {
  const { createAzure } = await import('@ai-sdk/azure');
  return createAzure({ apiKey, baseURL: azureBaseUrl(baseUrl), fetch }).responses(model);
}

/** People copy this address from several places of the portal, some without the path that the API lies under. */
function azureBaseUrl(baseUrl: string): string {
  const url = new URL(baseUrl.trim());
  const path = url.pathname.replace(/\/+$/, '');
  const isAzure = /\.(openai|services\.ai|cognitiveservices)\.azure\.com$/.test(url.hostname);
  return `${url.origin}${isAzure && (path === '' || path === '/openai') ? '/openai/v1' : path}`;
}

export async function vertexModel(
  { fetch, extras }: SdkModelRoute,
  model: string,
  isClaude: boolean,
): Promise<LanguageModel> {
  const project = extras.vertexProject || process.env.GOOGLE_CLOUD_PROJECT || process.env.GCLOUD_PROJECT;
  if (!project) {
    throw new Error('project is required (set settings.llm.vertexProject or GOOGLE_CLOUD_PROJECT env)');
  }
  const { googleAuthOptions } = extras;
  const options = { project, location: extras.vertexLocation || 'us-central1', fetch, googleAuthOptions };
  if (isClaude) {
    const { createVertexAnthropic } = await import('@ai-sdk/google-vertex/anthropic');
    return createVertexAnthropic(options)(model);
  }
  const { createGoogleVertex } = await import('@ai-sdk/google-vertex');
  return createGoogleVertex({ ...options, apiKey: '' })(model);
}
