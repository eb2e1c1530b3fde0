import { useState } from 'react';
import { isRecord } from '../../../shared/is-record.ts';

/** Whether the user is signed in to what a plugin works with. */
export type PluginAuthStatus =
  | { kind: 'loading' }
  | { kind: 'authed'; account?: string }
  | { kind: 'unauthed' }
  | { kind: 'error'; message: string };

/** Reads what the plugin's own method answered. */
export function authStatusOf(answer: unknown): PluginAuthStatus {
  if (!isRecord(answer) || answer.authenticated !== true) return { kind: 'unauthed' };
  const { account } = answer;
  return typeof account === 'string' && account !== '' ? { kind: 'authed', account } : { kind: 'authed' };
}

/** Who is signed in; nothing while that is not known. */
function identityOf(status: PluginAuthStatus | undefined): string | undefined {
  if (status?.kind === 'authed') return JSON.stringify([status.account ?? null]);
  return status?.kind === 'unauthed' ? '[]' : undefined;
}

/**
 * Rises when another user is signed in than before, or none. A view of the plugin takes it as its key and begins anew
 * then; a question that failed in between changes nothing.
 */
export function useSignInGeneration(status: PluginAuthStatus | undefined): number {
  const [seen, setSeen] = useState<{ identity?: string; generation: number }>({ generation: 0 });
  const identity = identityOf(status);
  if (identity !== undefined && identity !== seen.identity) {
    setSeen({ identity, generation: seen.identity === undefined ? seen.generation : seen.generation + 1 });
  }
  return seen.generation;
}
