import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  classifyProviderError,
  extractProviderErrorDiagnostics,
  isDeterministicProviderRequestRejection,
  parseRateLimitDiagnostics,
  sanitizeMessage,
} from './errors.ts';

for (const [raw, category] of [
  ['401 invalid x-api-key', 'api-key'],
  ['401 while 429 was said too', 'api-key'],
  ['429 Rate limit reached', 'rate-limit'],
  [
    "400 This model's maximum context length is 128000 tokens, your messages resulted in 140153 tokens",
    'context-length',
  ],
  ['prompt is too long: 240132 tokens > 200000 maximum', 'context-length'],
  ['maximum context length is 131072 tokens', 'context-length'],
  ['404 model: claude-x', 'model'],
  ['connect ECONNREFUSED 127.0.0.1:9', 'network'],
  ['The stream ran into a timeout', 'network'],
  ['Cannot connect to API: read ECONNRESET', 'network'],
  ['target host did not resolve: nas.local', 'network'],
  ['cannot read httpMessage of 140153 things', 'unknown'],
] as const) {
  test(`"${raw}" means ${category}`, () => assert.equal(classifyProviderError(raw).category, category));
}

test('what a failure says of itself is collected, without the query of its address', () => {
  const failure = {
    message: 'Bad Request',
    statusCode: 429,
    isRetryable: true,
    url: 'https://api.example/v1/chat?key=abc',
    responseHeaders: { 'Retry-After': '20' },
    responseBody: JSON.stringify({
      error: {
        type: 'tokens',
        code: 'rate_limit_exceeded',
        message:
          'Rate limit reached for org-abc1: Limit 30,000, Used 29,500, Requested 1,200. Please try again in 1.5s.',
      },
    }),
  };
  assert.deepEqual(extractProviderErrorDiagnostics(failure), {
    origin: 'provider',
    providerType: 'tokens',
    providerCode: 'rate_limit_exceeded',
    statusCode: 429,
    isRetryable: true,
    urlHost: 'api.example',
    urlPath: '/v1/chat',
    rateLimit: { kind: 'unknown', limit: 30_000, used: 29_500, requested: 1_200, retryAfterSeconds: 20 },
    messagePreview:
      'Rate limit reached for org-***: Limit 30,000, Used 29,500, Requested 1,200. Please try again in 1.5s.',
  });
  const page = { ...failure, responseBody: '<html>', error: { type: 'proxy', message: 'gone' } };
  const { providerType, messagePreview } = extractProviderErrorDiagnostics(page);
  assert.deepEqual([providerType, messagePreview], ['proxy', 'gone']);
  assert.equal(parseRateLimitDiagnostics('too many requests, try again in 1.5s')?.retryAfterSeconds, 1.5);
  assert.deepEqual(extractProviderErrorDiagnostics(undefined).origin, 'unknown');
});

test('no secret is left in what is shown, whatever its length', () => {
  const key = 'short-key-1';
  const raw = `refused ${key}, org-9_x, ${'t'.repeat(48)} at https://me:pass@a.example/v1?key=AIzaXY, max_tokens: 9000 > 8192
"Authorization: Bearer abcdefgh12"`;
  const shown = `refused [redacted-token], org-***, [redacted-token] at https://[REDACTED:CREDENTIALS]@a.example/v1?key=[redacted-token] max_tokens: 9000 > 8192
"Authorization: [REDACTED:TOKEN]`;
  assert.equal(sanitizeMessage(raw, [key]), shown);
  const { rawError, userMessage } = classifyProviderError(raw, [key]);
  assert.equal(rawError, shown);
  assert.ok(userMessage.includes(shown), userMessage);
});

test('a refusal that will repeat itself is told from one that may pass', () => {
  assert.ok(isDeterministicProviderRequestRejection('400 Invalid schema for function "x"'));
  assert.ok(isDeterministicProviderRequestRejection('invalid_function_parameters'));
  assert.ok(!isDeterministicProviderRequestRejection('503 overloaded'));
});
