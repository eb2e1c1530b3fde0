import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseTelemetryEnv, type TelemetryConfig } from './telemetry-config.ts';

const MUST_BE = 'QOR_TELEMETRY must be "off", "otlp:<url>" or "file:<path>", got';

for (const [value, expected] of [
  [undefined, { kind: 'off' }],
  ['  ', { kind: 'off' }],
  [' off ', { kind: 'off' }],
  ['otlp: http://localhost:4318/v1/traces', { kind: 'otlp', url: 'http://localhost:4318/v1/traces' }],
  ['file:C:\\spans.jsonl', { kind: 'file', path: 'C:\\spans.jsonl', legacyLocal: false }],
  ['on', { error: `${MUST_BE} "on"` }],
  [':x', { error: `${MUST_BE} ":x"` }],
  ['otlp:', { error: 'QOR_TELEMETRY "otlp" needs a target, got "otlp:"' }],
  ['otlp:ftp://host', { error: 'QOR_TELEMETRY otlp target must be http(s), got "ftp:"' }],
  ['otlp:http://me:secret@host name?key=1', { error: 'QOR_TELEMETRY otlp target is not a URL: "host name"' }],
  ['zip:x', { error: 'QOR_TELEMETRY sink must be "otlp" or "file", got "zip"' }],
] as const satisfies readonly (readonly [string | undefined, TelemetryConfig])[]) {
  test(`traces go where ${JSON.stringify(value)} says`, () =>
    assert.deepEqual(parseTelemetryEnv(value, 'true'), expected));
}

test('a developer gets the usual file with exactly "1"', () => {
  const config = parseTelemetryEnv('', '1');
  assert.ok('kind' in config && config.kind === 'file' && config.legacyLocal);
  assert.match(config.path, /traces.spans.trace-spans\.jsonl$/);
});
