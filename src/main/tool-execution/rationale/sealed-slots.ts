import { computeLineHmac, verifyLineHmac } from '../../permissions/audit/hmac-chain.ts';

// What proves the newest state of a file lies elsewhere, in two places that are written in turn: a crash in the middle of
// one write leaves the other.

export type Slot = 'a' | 'b';

export const slotOf = (generation: number): Slot => (generation % 2 === 0 ? 'a' : 'b');

export function newestSlot<C extends { readonly generation: number }>(
  read: (slot: Slot) => C | null,
  conflict: string,
): C | null {
  const a = read('a');
  const b = read('b');
  if (a && b && a.generation === b.generation) throw new Error(conflict);
  return a && (!b || a.generation > b.generation) ? a : b;
}

export type Sealed<R extends object> = R & { readonly seal: string };

/** `write` fixes the order of the members. */
export const withSeal = <R extends object>(key: string, record: R, write: (record: R) => string): Sealed<R> => ({
  ...record,
  seal: computeLineHmac(key, write(record)),
});

export function hasOwnSeal<R extends object>(
  key: string,
  sealed: Sealed<R>,
  write: (record: object) => string,
): boolean {
  const { seal, ...record } = sealed;
  return verifyLineHmac(key, write(record), seal);
}
