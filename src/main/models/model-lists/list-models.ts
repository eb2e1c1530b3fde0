import { CodedError } from '../../../shared/coded-error.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import type { ModelListEntry } from '../../../shared/models/model-list.ts';
import type { InstalledProviderPreset } from '../../../shared/models/provider-preset.ts';
import type { LLMVendor } from '../../../shared/models/vendors.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { FetchTargetError, type FetchFunction } from '../../permissions/network/safe-fetch.ts';
import { sanitizeMessage } from '../errors.ts';
import { buildProviderFetch, guardedFetch } from '../fetch.ts';
import { modelListPayloadIsComplete, parseStandardModelListEntries } from './list-entries.ts';
import { modelListProtocol } from './list-protocol.ts';
import { modelListSource, type ModelListRequest, type ModelListSource } from './list-source.ts';

// Asks an endpoint which models it has.

const PAGE_LIMIT = 20;
const ENTRY_LIMIT = 2_000;
const RESPONSE_CAP = 16_777_216;

export interface ModelListSettings {
  get(section: 'llm'): LlmSettings;
  get(section: 'marketplace'): { installedProviderPresets: readonly InstalledProviderPreset[] };
  getSecret(key: string): Promise<string | undefined>;
}

export interface ModelListOptions {
  fetchImpl?: FetchFunction;
  /** For all pages together. */
  timeoutMs?: number;
  maxResponseBytes?: number;
}

export interface ModelListing {
  ok: true;
  vendor: LLMVendor;
  endpoint: string;
  models: string[];
  modelEntries: ModelListEntry[];
  complete?: true;
  fetchedAt: string;
}

export interface ModelListFailure {
  ok: false;
  error: string;
  message: string;
  endpoint?: string;
  status?: number;
}

class HttpStatusError extends CodedError {
  readonly status: number;

  constructor(status: number) {
    super('model-list-fetch-failed', `Model list request failed with HTTP ${status}.`);
    this.status = status;
  }
}

export async function listLlmModelsFromSettings(
  settingsService: ModelListSettings,
  request: ModelListRequest,
  options: ModelListOptions = {},
): Promise<ModelListing | ModelListFailure> {
  let endpoint: string | undefined;
  let key: string | undefined;
  try {
    const { installedProviderPresets } = settingsService.get('marketplace');
    const source = modelListSource(request, settingsService.get('llm'), installedProviderPresets);
    endpoint = source.endpoint;
    key = source.secretKey && (await settingsService.getSecret(source.secretKey));
    return await list(source, key, options);
  } catch (error) {
    const failure = failureOf(error, endpoint);
    return { ...failure, message: sanitizeMessage(failure.message, key ? [key] : []) };
  }
}

async function list(
  source: ModelListSource,
  key: string | undefined,
  {
    fetchImpl,
    timeoutMs = TOOL_TIMEOUT_POLICY.networkFetchDefaultMs,
    maxResponseBytes = RESPONSE_CAP,
  }: ModelListOptions,
): Promise<ModelListing> {
  const { vendor, endpoint } = source;
  if (key && !source.isSelfHosted && !endpoint.startsWith('https:')) {
    throw new CodedError('invalid-model-list-endpoint', 'Credentialed model list endpoints must use https.');
  }
  const protocol = modelListProtocol(vendor, source.wire);
  const fetchPage = fetchFor(source, key, fetchImpl);
  const signal = AbortSignal.timeout(timeoutMs);
  const headers = { accept: 'application/json', ...(key && protocol.headers(key)) };

  const found: unknown[] = [];
  let cursor: string | undefined;
  let isComplete = false;
  for (let page = 0; page < PAGE_LIMIT && found.length < ENTRY_LIMIT; page++) {
    const response = await fetchPage(protocol.pageUrl(endpoint, cursor), { headers, signal });
    if (!response.ok) {
      await response.body?.cancel();
      throw new HttpStatusError(response.status);
    }
    const payload = parseJson(await readCappedText(response, maxResponseBytes, signal));
    found.push(...protocol.entries(payload));
    cursor = protocol.nextCursor(payload);
    if (cursor === undefined) {
      isComplete = modelListPayloadIsComplete(payload, found.length);
      break;
    }
  }

  const modelEntries = parseStandardModelListEntries(found.slice(0, ENTRY_LIMIT));
  return {
    ok: true,
    vendor,
    endpoint,
    models: modelEntries.map(({ id }) => id),
    modelEntries,
    ...(isComplete && found.length < ENTRY_LIMIT && { complete: true }),
    fetchedAt: new Date().toISOString(),
  };
}

/** Public addresses alone, but for a server of the user's own and for the keyless preset in use. */
function fetchFor(
  source: ModelListSource,
  key: string | undefined,
  fetchImpl: FetchFunction | undefined,
): FetchFunction {
  const { vendor, baseUrl, keylessPreset } = source;
  if (source.isSelfHosted) return buildProviderFetch({ vendor, baseUrl, networkFetch: fetchImpl });
  if (keylessPreset && !key) {
    return buildProviderFetch({ vendor, baseUrl, providerMetadata: keylessPreset, networkFetch: fetchImpl });
  }
  return guardedFetch(baseUrl, {}, false, fetchImpl);
}

async function readCappedText(response: Response, maxBytes: number, signal: AbortSignal): Promise<string> {
  const tooLarge = () => new CodedError('model-list-response-too-large', 'model list response is too large');
  if (Number(response.headers.get('content-length') ?? 0) > maxBytes) {
    await response.body?.cancel();
    throw tooLarge();
  }
  const pieces: Uint8Array[] = [];
  let total = 0;
  const reader = response.body?.getReader();
  const cancel = () => void reader?.cancel(signal.reason).catch(() => {});
  signal.addEventListener('abort', cancel, { once: true });
  try {
    for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
      total += piece.value.byteLength;
      if (total > maxBytes) {
        cancel();
        throw tooLarge();
      }
      pieces.push(piece.value);
    }
    signal.throwIfAborted();
  } finally {
    signal.removeEventListener('abort', cancel);
  }
  return Buffer.concat(pieces).toString('utf8');
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new CodedError('invalid-model-list-response', 'model list response must be valid JSON');
  }
}

function failureOf(error: unknown, endpoint: string | undefined): ModelListFailure {
  const at = endpoint && { endpoint };
  if (error instanceof HttpStatusError) {
    return { ok: false, error: error.code, message: error.message, ...at, status: error.status };
  }
  if (error instanceof CodedError) return { ok: false, error: error.code, message: error.message, ...at };
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  if (error instanceof FetchTargetError) return { ok: false, error: 'invalid-model-list-endpoint', message, ...at };
  const isAbort = name === 'AbortError' || name === 'TimeoutError';
  return {
    ok: false,
    error: 'model-list-fetch-failed',
    message: isAbort ? 'Model list request timed out.' : message,
    ...at,
  };
}
