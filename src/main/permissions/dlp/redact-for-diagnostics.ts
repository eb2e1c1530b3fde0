import { isCredentialKey } from '../../../shared/dlp/credential-keys.ts';
import { scrubDiagnosticSecrets } from '../../../shared/dlp/diagnostics.ts';
import { escapeRegExp } from '../../../shared/escape-regexp.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { redactHomePathsInText } from './home-paths.ts';

/** What leaves the machine for a report holds neither secrets nor the user's name. */
export const redactForDiagnostics = (text: string): string => redactHomePathsInText(scrubDiagnosticSecrets(text));

const REDACTED = '[REDACTED]';
/** Shorter ones are words of any text. */
const MIN_SECRET_CHARS = 6;

/** A key need not look like one: those that are stored here are known, and taken out by their very text. */
export class DiagnosticsRedactor {
  readonly #known: RegExp | undefined;

  constructor(secrets: readonly string[] = []) {
    const known = secrets
      .flatMap((secret) => [secret, ...partsOf(secret)])
      .filter((secret) => secret.length >= MIN_SECRET_CHARS)
      .flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)])
      .toSorted((a, b) => b.length - a.length); // a secret may begin with another
    if (known.length > 0) this.#known = new RegExp([...new Set(known)].map(escapeRegExp).join('|'), 'g');
  }

  text(text: string): string {
    return redactForDiagnostics(this.#known ? text.replace(this.#known, REDACTED) : text);
  }

  /** Text by text, so that it stays what it is: a pattern could end in the middle of the next member. */
  value(value: unknown): unknown {
    if (typeof value === 'string') return this.text(value);
    if (Array.isArray(value)) return value.map((item) => this.value(item));
    if (!isRecord(value)) return value;
    const members = Object.entries(value).map(([key, member]) => [
      key,
      typeof member === 'string' && member !== '' && isCredentialKey(key) ? REDACTED : this.value(member),
    ]);
    return Object.fromEntries(members);
  }

  /** A line of a log, structured or not. */
  line(line: string): string {
    const record = line.startsWith('{') ? parseRecord(line) : undefined;
    return record ? JSON.stringify(this.value(record)) : this.text(line);
  }
}

/** Some are stored as records: a name and a password. */
const partsOf = (secret: string): string[] =>
  Object.values(parseRecord(secret) ?? {}).filter((part) => typeof part === 'string');

function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
