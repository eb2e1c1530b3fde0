/*
 * Lets a component follow the system's preference for reduced motion and render again when it
 * changes; without `matchMedia` the answer is false.
 */
import { useSyncExternalStore } from 'react';

const query = () => globalThis.matchMedia?.('(prefers-reduced-motion: reduce)');

function prefersReducedMotion(): boolean {
  return query()?.matches ?? false;
}

function subscribe(onChange: () => void): () => void {
  // Kept, because the listener must be removed from the object it was added to.
  const preference = query();
  preference?.addEventListener('change', onChange);
  return () => preference?.removeEventListener('change', onChange);
}

export function useReducedMotion(): boolean {
  return useSyncExternalStore(subscribe, prefersReducedMotion);
}
