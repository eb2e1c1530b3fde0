import { hasControlChars } from './display-safe-text.ts';
import { utf8Length } from './utf8-length.ts';

const MAX_TOOL_USE_ID_BYTES = 256;

/** The id ties a model's tool call to its result, wherever the two cross a boundary. */
export function isValidToolUseId(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= MAX_TOOL_USE_ID_BYTES &&
    utf8Length(value) <= MAX_TOOL_USE_ID_BYTES &&
    !hasControlChars(value)
  );
}

export function assertValidToolUseId(value: unknown, label = 'tool use ID'): asserts value is string {
  if (!isValidToolUseId(value)) throw new TypeError(`${label} is invalid`);
}
