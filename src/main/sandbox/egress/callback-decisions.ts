import { mask } from './deny-lines.ts';

// Whoever decides about a connection writes down the decision. The refusal that the proxy logs a moment later is the same
// event, and must not be counted again.

export const CALLBACK_DECISION_TTL_MS = 60_000;

const decisions = new Map<string, { count: number; at: number }>();

const keyOf = (token: string | undefined, host: string, port: number | null): string =>
  [token ?? '', mask(host).toLowerCase(), port ?? ''].join('\n');

export function noteCallbackDecision(token: string | undefined, host: string, port: number | null): void {
  dropOld();
  const key = keyOf(token, host, port);
  decisions.set(key, { count: (decisions.get(key)?.count ?? 0) + 1, at: performance.now() });
}

/** Takes one of them back. */
export function consumeCallbackDecision(token: string | undefined, host: string, port: number | null): boolean {
  dropOld();
  const key = keyOf(token, host, port);
  const noted = decisions.get(key);
  if (!noted) return false;
  noted.count -= 1;
  if (noted.count === 0) decisions.delete(key);
  return true;
}

function dropOld(): void {
  const oldest = performance.now() - CALLBACK_DECISION_TTL_MS;
  for (const [key, { at }] of decisions) if (at < oldest) decisions.delete(key);
}
