/*
 * Accepts a token limit only if it is a positive safe integer, and otherwise falls back to the
 * default. One function returns the bare number, another also tells who chose it.
 */
import { isPositiveSafeInteger } from '../safe-integer.ts';
import type { LlmVendorSettings } from './llm-settings.ts';

// How long an answer may get: what the user asked for, else what Qor asks for.

export const DEFAULT_OUTPUT_TOKEN_LIMIT = 32_000;

export interface RequestedOutputTokenLimit {
  value: number;
  source: 'user' | 'host-default';
}

export function explicitLlmOutputTokenLimit(value: unknown): number | undefined {
  return isPositiveSafeInteger(value) ? value : undefined;
}

export const normalizeLlmContextWindow = explicitLlmOutputTokenLimit;

export function normalizeLlmOutputTokenLimit(value: unknown): number {
  return explicitLlmOutputTokenLimit(value) ?? DEFAULT_OUTPUT_TOKEN_LIMIT;
}

export function requestedLlmOutputTokenLimit(
  block: Pick<LlmVendorSettings, 'outputTokenLimit'>,
): RequestedOutputTokenLimit {
  const explicit = explicitLlmOutputTokenLimit(block.outputTokenLimit);
  // A user who sets exactly 32,000 still counts as 'user', because validity decides the source,
  // not the number.
  return explicit === undefined
    ? { value: DEFAULT_OUTPUT_TOKEN_LIMIT, source: 'host-default' }
    : { value: explicit, source: 'user' };
}
