import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { CustomProviderWire } from '../../../shared/models/llm-settings.ts';
import type { LLMVendor } from '../../../shared/models/vendors.ts';
import { parseStandardModelListResponse } from './list-entries.ts';

// How a vendor is asked for its models: the page's address, the key's header, where the entries are, what comes next.

export interface ModelListProtocol {
  pageUrl(endpoint: string, cursor: string | undefined): string;
  headers(key: string): Record<string, string>;
  entries(payload: unknown): unknown[];
  nextCursor(payload: unknown): string | undefined;
}

const PAGE_SIZE = '1000';

function withQuery(endpoint: string, query: Record<string, string | undefined>): string {
  const url = new URL(endpoint);
  for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, value);
  return url.href;
}

const cursorText = (value: unknown) => (typeof value === 'string' && value.trim() !== '' ? value : undefined);

const standard: ModelListProtocol = {
  pageUrl: (endpoint) => endpoint,
  headers: (key) => ({ authorization: `Bearer ${key}` }),
  entries: parseStandardModelListResponse,
  nextCursor: () => undefined,
};

const azure: ModelListProtocol = { ...standard, headers: (key) => ({ 'api-key': key }) };

const claude: ModelListProtocol = {
  pageUrl: (endpoint, cursor) => withQuery(endpoint, { limit: PAGE_SIZE, after_id: cursor }),
  headers: (key) => ({ 'x-api-key': key, 'anthropic-version': '2023-06-01' }),
  entries: (payload) =>
    parseStandardModelListResponse(payload).filter((entry) => !isRecord(entry) || entry.lifecycle !== 'retired'),
  nextCursor(payload) {
    if (!isRecord(payload) || payload.has_more !== true) return undefined;
    const cursor = cursorText(payload.last_id);
    if (cursor) return cursor;
    throw new CodedError('invalid-model-list-response', 'model list says has_more without a last_id');
  },
};

const gemini: ModelListProtocol = {
  pageUrl: (endpoint, cursor) => withQuery(endpoint, { pageSize: PAGE_SIZE, pageToken: cursor }),
  headers: (key) => ({ 'x-goog-api-key': key }),
  entries: (payload) =>
    parseStandardModelListResponse(payload).flatMap((entry) => {
      if (!isRecord(entry) || typeof entry.name !== 'string') return [];
      const methods = entry.supportedGenerationMethods;
      if (!Array.isArray(methods) || !methods.includes('generateContent')) return [];
      return {
        ...entry,
        name: undefined, // it is the id again; "displayName" is the name
        id: entry.name.replace(/^models\//, ''),
        context_length: entry.inputTokenLimit,
        max_output_tokens: entry.outputTokenLimit,
      };
    }),
  nextCursor: (payload) => (isRecord(payload) ? cursorText(payload.nextPageToken) : undefined),
};

export function modelListProtocol(vendor: LLMVendor, wire: CustomProviderWire | undefined): ModelListProtocol {
  if (vendor === 'claude' || wire === 'anthropic-messages') return claude;
  if (vendor === 'gemini' || wire === 'google-gemini') return gemini;
  return vendor === 'azure-foundry' ? azure : standard;
}
