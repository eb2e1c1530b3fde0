import { hash, timingSafeEqual } from 'node:crypto';

export const SHA256_HEX_PATTERN = /^[0-9a-f]{64}$/;

export function sha256Hex(data: string | Uint8Array): string {
  return hash('sha256', data, 'hex');
}

/** Refuses any other spelling of a digest instead of normalising it. */
export function timingSafeEqualHexDigest(a: unknown, b: unknown): boolean {
  if (typeof a !== 'string' || typeof b !== 'string') return false;
  if (!SHA256_HEX_PATTERN.test(a) || !SHA256_HEX_PATTERN.test(b)) return false;
  return timingSafeEqual(Buffer.from(a, 'hex'), Buffer.from(b, 'hex'));
}
