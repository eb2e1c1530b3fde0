import { join } from 'node:path';
import { qorHome } from '../home/qor-home.ts';

// Where the operator wants the traces of this host, in one variable: "off", "otlp:<url>" or "file:<path>".

export type TelemetryConfig =
  | { kind: 'off' }
  | { kind: 'otlp'; url: string }
  /** `legacyLocal`: a developer asked for the usual file, whose folder may not be there yet. */
  | { kind: 'file'; path: string; legacyLocal: boolean }
  | { error: string };

export function parseTelemetryEnv(value: string | undefined, traceFlag?: string): TelemetryConfig {
  const text = value?.trim() ?? '';
  if (text === '' && traceFlag === '1') {
    return { kind: 'file', path: join(qorHome(), 'traces', 'spans', 'trace-spans.jsonl'), legacyLocal: true };
  }
  if (text === '' || text === 'off') return { kind: 'off' };

  const colon = text.indexOf(':');
  if (colon < 1) {
    return { error: `QOR_TELEMETRY must be "off", "otlp:<url>" or "file:<path>", got "${withoutSecrets(text)}"` };
  }
  const sink = text.slice(0, colon);
  const target = text.slice(colon + 1).trim();
  if (target === '') return { error: `QOR_TELEMETRY "${sink}" needs a target, got "${text}"` };
  switch (sink) {
    case 'file':
      return { kind: 'file', path: target, legacyLocal: false };
    case 'otlp': {
      const url = URL.parse(target);
      if (!url) return { error: `QOR_TELEMETRY otlp target is not a URL: "${withoutSecrets(target)}"` };
      const isWeb = url.protocol === 'http:' || url.protocol === 'https:';
      return isWeb
        ? { kind: 'otlp', url: url.href }
        : { error: `QOR_TELEMETRY otlp target must be http(s), got "${url.protocol}"` };
    }
    default:
      return { error: `QOR_TELEMETRY sink must be "otlp" or "file", got "${withoutSecrets(sink)}"` };
  }
}

/** The address of a collector may carry a name and a password in front of the host, or a key behind it. */
const withoutSecrets = (text: string): string => text.slice(text.lastIndexOf('@') + 1).replace(/[?#].*/s, '');
