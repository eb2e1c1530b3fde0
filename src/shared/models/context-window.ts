import { isPositiveSafeInteger } from '../safe-integer.ts';

// How much of a model's window a conversation may fill. The rest is kept for the answer and for Qor's own text.

const RESERVED: Readonly<Record<number, number>> = { 64_000: 27_000, 128_000: 30_000, 200_000: 40_000 };
const RESERVED_ELSEWHERE = 40_000;

/** Compaction starts here, before the usable part is full. */
const PREFLIGHT_SHARE = 0.8;

export function reservedUsableContext(contextWindow: number): number {
  const reserved = RESERVED[contextWindow];
  return reserved === undefined
    ? Math.max(contextWindow - RESERVED_ELSEWHERE, Math.floor(contextWindow * 0.8))
    : contextWindow - reserved;
}

export function getUsableContext(contextWindow: number, promptCap?: number): number {
  if (!Number.isFinite(contextWindow) || contextWindow <= 0) return 0;
  const usable = reservedUsableContext(contextWindow);
  return isPositiveSafeInteger(promptCap) ? Math.min(usable, promptCap) : usable;
}

export function getPreflightThreshold(contextWindow: number, promptCap?: number): number {
  return Math.floor(getUsableContext(contextWindow, promptCap) * PREFLIGHT_SHARE);
}
