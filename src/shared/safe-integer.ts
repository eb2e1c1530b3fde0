/**
 * Tests for whole numbers that a double holds exactly, up to 2 ** 53 - 1; other types fail without
 * conversion, and requirePositiveInteger throws instead of answering false.
 */
export function isPositiveSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0;
}

export function isNonNegativeSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function requirePositiveInteger(value: unknown, message: string): number {
  if (!isPositiveSafeInteger(value)) throw new RangeError(message);
  return value;
}
