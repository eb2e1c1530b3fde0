import { scrubDiagnosticSecrets } from '../../shared/dlp/diagnostics.ts';
import { isRecord } from '../../shared/is-record.ts';
import { t } from '../../i18n/runtime.ts';
import { isContextOverflowError } from '../conversation/history/context-overflow.ts';

// When a model call fails, the engine asks three things: try again or not, what to tell the user, and what may be
// logged. Vendors answer in every shape, so whatever can be read is read, and no text leaves here unmasked.
export type ProviderErrorCategory = 'api-key' | 'rate-limit' | 'context-length' | 'model' | 'network' | 'unknown';

export interface RateLimitDiagnostics {
  kind: 'tokens-per-minute' | 'requests-per-minute' | 'unknown';
  limit?: number;
  used?: number;
  requested?: number;
  retryAfterSeconds?: number;
}

export interface ProviderErrorDiagnostics {
  origin: 'provider' | 'unknown';
  providerType?: string;
  providerCode?: string;
  statusCode?: number;
  isRetryable?: boolean;
  urlHost?: string;
  urlPath?: string;
  messagePreview: string;
  rateLimit?: RateLimitDiagnostics;
  classification?: string;
}

export interface ProviderErrorClassification {
  category: ProviderErrorCategory;
  userMessage: string;
  rawError: string;
}

type Fields = Record<string, unknown>;
const CALL_RECORD_FIELDS = ['statusCode', 'responseHeaders', 'responseBody', 'isRetryable', 'url'];

export function extractProviderErrorDiagnostics(
  failure: unknown,
  secrets: readonly string[] = [],
): ProviderErrorDiagnostics {
  const call = isRecord(failure) && CALL_RECORD_FIELDS.some((field) => field in failure) ? failure : undefined;
  const nested = nestedError(failure);
  const body = bodyError(call?.responseBody) ?? nested;
  const message = text(body?.message) ?? text(call?.message) ?? generalMessage(failure);
  const headers = isRecord(call?.responseHeaders) ? call.responseHeaders : undefined;

  const found: Omit<ProviderErrorDiagnostics, 'origin' | 'messagePreview'> = {
    providerType: text(body?.type) ?? text(nested?.type),
    providerCode: text(body?.code) ?? text(nested?.code),
    statusCode: Number.isFinite(call?.statusCode) ? (call!.statusCode as number) : undefined,
    isRetryable: typeof call?.isRetryable === 'boolean' ? call.isRetryable : undefined,
    ...urlParts(call?.url),
    rateLimit: parseRateLimitDiagnostics(message, headers),
  };
  return {
    origin: call || body ? 'provider' : 'unknown',
    ...withoutAbsent(found),
    messagePreview: sanitizeMessage(message, secrets),
  };
}

export function withProviderErrorClassification(
  diagnostics: ProviderErrorDiagnostics,
  classification: string,
): ProviderErrorDiagnostics {
  return { ...diagnostics, classification };
}

export function providerErrorMessage(failure: unknown): string {
  const { responseBody, statusCode } = isRecord(failure) ? failure : {};
  const said = text(nestedError(failure)?.message) ?? text(bodyError(responseBody)?.message) ?? generalMessage(failure);
  return said === '' && typeof statusCode === 'number' ? `HTTP ${statusCode}` : said;
}

function nestedError(failure: unknown): Fields | undefined {
  if (!isRecord(failure)) return undefined;
  if (isRecord(failure.error)) return failure.error;
  return text(failure.type) && (text(failure.code) || text(failure.message)) ? failure : undefined;
}

function bodyError(responseBody: unknown): Fields | undefined {
  if (!text(responseBody)) return undefined;
  try {
    const body: unknown = JSON.parse(responseBody as string);
    if (!isRecord(body)) return undefined;
    if (isRecord(body.error)) return body.error;
    // Servers that people run themselves often leave out the record that the vendors put around their words.
    return { ...body, message: text(body.message) ?? text(body.error) ?? text(body.detail) };
  } catch {
    return undefined; // an HTML page of a proxy, most of the time
  }
}

function urlParts(url: unknown): { urlHost?: string; urlPath?: string } {
  const parsed = typeof url === 'string' ? URL.parse(url) : null;
  return parsed ? { urlHost: parsed.host, urlPath: parsed.pathname } : {}; // a query may hold a key
}

const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);

function generalMessage(failure: unknown): string {
  if (failure instanceof Error) return failure.message;
  if (typeof failure === 'string') return failure;
  if (isRecord(failure) && typeof failure.message === 'string') return failure.message;
  try {
    return JSON.stringify(failure) ?? String(failure);
  } catch {
    return String(failure);
  }
}

const withoutAbsent = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;

const RATE_LIMIT_WORDS = /rate[_ -]?limit|too many requests|tokens per min|\btpm\b|requests per minute|\brpm\b/i;

export function parseRateLimitDiagnostics(message: string, headers?: Fields): RateLimitDiagnostics | undefined {
  if (!RATE_LIMIT_WORDS.test(message)) return undefined;
  const kind = /tokens per min|\btpm\b/i.test(message)
    ? 'tokens-per-minute'
    : /requests per minute|\brpm\b/i.test(message)
      ? 'requests-per-minute'
      : 'unknown';
  const after = (word: string) => {
    const digits = new RegExp(`\\b${word}\\b[\\s:]*(\\d[\\d,]*)`, 'i').exec(message)?.[1];
    return digits ? Number(digits.replaceAll(',', '')) : undefined;
  };
  return {
    kind,
    ...withoutAbsent({
      limit: after('Limit'),
      used: after('Used'),
      requested: after('Requested'),
      retryAfterSeconds: retryAfter(headers) ?? seconds(/try again in\s+([\d.]+)\s*s\b/i.exec(message)?.[1]),
    }),
  };
}

function retryAfter(headers: Fields = {}): number | undefined {
  const name = Object.keys(headers).find((header) => header.toLowerCase() === 'retry-after');
  return name === undefined ? undefined : seconds(headers[name]);
}

function seconds(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : NaN;
  return Number.isFinite(number) && number >= 0 ? number : undefined;
}

const SHORTEST_SECRET = 6;

// "max_tokens: 9000" is a count, and tells the user what to change. A joiner inside the word keeps it from being taken for
// the name of a secret.
const TOKEN_COUNT = /(?<=t)(?=okens["']?\s*[:=]\s*\d{1,9}\b)/gi;
const JOINER = '\u2060';

/** An endpoint may repeat what it was sent, so the route's own key goes first, whatever its length. */
export function sanitizeMessage(message: string, secrets: readonly string[] = []): string {
  let masked = message;
  for (const secret of secrets) {
    if (secret.length >= SHORTEST_SECRET) masked = masked.replaceAll(secret, '[redacted-token]');
  }
  return scrubDiagnosticSecrets(masked.replace(TOKEN_COUNT, JOINER))
    .replaceAll(JOINER, '')
    .replace(/([?&]key=)[^&\s"']+/gi, '$1[redacted-token]')
    .replace(/\borg-[\w-]+/g, 'org-***')
    .replace(/\b[\w-]{48,}\b/g, '[redacted-token]')
    .slice(0, 500);
}

const MESSAGE_KEYS: Record<ProviderErrorCategory, string> = {
  'api-key': 'be_errorClassifier.invalidApiKey',
  'rate-limit': 'be_errorClassifier.rateLimitExceeded',
  'context-length': 'be_errorClassifier.contextLengthExceeded',
  model: 'be_errorClassifier.modelNotFound',
  network: 'be_errorClassifier.networkError',
  unknown: 'be_errorClassifier.unknownError',
};

// Numbers and short words count only as words: "128401 tokens" is no refused key and "httpMessage" no rate limit.
const CATEGORY_SIGNS: [ProviderErrorCategory, RegExp][] = [
  ['api-key', /api_key|authentication|\b401\b|\b403\b|unauthorized/],
  [
    'rate-limit',
    /rate_limit|\b429\b|too many requests|requests per minute|tokens per minute|\btpm\b|\brpm\b|request too large|too large for/,
  ],
  ['context-length', /context_length|too many tokens|\b413\b|context window/],
  ['model', /model_not_found|\b404\b|invalid_model/],
  [
    'network',
    /fetch|econnrefused|enotfound|timeout|econnreset|etimedout|eai_again|unreach|did not resolve|other side closed|socket (?:hang up|disconnected)/,
  ],
];

export function classifyProviderError(raw: string, secrets: readonly string[] = []): ProviderErrorClassification {
  const category = categoryOf(raw);
  const rawError = sanitizeMessage(raw, secrets);
  return { category, userMessage: t(MESSAGE_KEYS[category], { raw: rawError }), rawError };
}

/** What the user reads of a failure whose category is known already, with the provider's own words where they tell more. */
export function providerFailureText(category: ProviderErrorCategory, said: string, isFromProvider: boolean): string {
  const text = t(MESSAGE_KEYS[category], { raw: said });
  const tellsMore = isFromProvider && (category === 'api-key' || category === 'rate-limit' || category === 'model');
  return tellsMore && said.trim() !== '' ? `${text}\n${said}` : text;
}

function categoryOf(raw: string): ProviderErrorCategory {
  // Vendors put token counts beside this one, and a count may hold any number.
  if (isContextOverflowError(raw)) return 'context-length';
  const lower = raw.toLowerCase();
  return CATEGORY_SIGNS.find(([, sign]) => sign.test(lower))?.[0] ?? 'unknown';
}

/** The endpoint cannot build what was asked for; it will not be able to next time either. */
export function isDeterministicProviderRequestRejection(message: string): boolean {
  return /failed to parse grammar|failed to initialize samplers|grammar error|json schema conversion failed|invalid[ _]+function[ _]+parameters|invalid schema for (?:function|tool)/i.test(
    message,
  );
}
