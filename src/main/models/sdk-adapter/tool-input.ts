import { isRecord } from '../../../shared/is-record.ts';
import type { InvalidToolInput } from '../provider.ts';

const RAW_CHARS = 500;

/** What a model sent as arguments. A call whose arguments were unusable must not run with empty ones instead. */
export function parseToolCallInput(value: unknown): {
  input: Record<string, unknown>;
  invalidInput?: InvalidToolInput;
} {
  if (isRecord(value)) return { input: value };
  if (value === null || value === undefined || (typeof value === 'string' && value.trim() === '')) return { input: {} };
  if (typeof value !== 'string') return unusable(JSON.stringify(value) ?? '', 'non-object');
  try {
    const parsed: unknown = JSON.parse(value);
    return isRecord(parsed) ? { input: parsed } : unusable(value, 'non-object');
  } catch {
    return unusable(value, 'unparsable-json');
  }
}

const unusable = (raw: string, reason: InvalidToolInput['reason']) => ({
  input: {},
  invalidInput: { raw: raw.slice(0, RAW_CHARS), reason, rawChars: raw.length },
});
