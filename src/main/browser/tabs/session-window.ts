// In which window a conversation acts: its own, or for a sub-agent that of the nearest conversation above it.
const MAX_CHAIN = 9;

export interface SessionLookups {
  /** The conversation that a sub-agent at work was started by. */
  liveOriginSessionId(sessionId: string): string | undefined;
  windowIdForHostedSession(sessionId: string): number | undefined;
}

export interface SessionWindow {
  readonly windowId: number;
  /** The conversation of the chain that the window shows. */
  readonly hostSessionId: string;
}

/** From a conversation up to the one that the user began; incomplete when that was not reached. */
export function walkLiveOrigins(
  sessionId: string,
  originOf: SessionLookups['liveOriginSessionId'],
): { chain: string[]; complete: boolean } {
  const chain: string[] = [];
  let next: string | undefined = sessionId;
  while (next !== undefined && chain.length < MAX_CHAIN) {
    if (chain.includes(next)) return { chain, complete: false };
    chain.push(next);
    next = originOf(next);
  }
  return { chain, complete: next === undefined };
}

export function resolveSessionWindow(sessionId: string | undefined, lookups: SessionLookups): SessionWindow | null {
  if (sessionId === undefined) return null;
  for (const hostSessionId of walkLiveOrigins(sessionId, (id) => lookups.liveOriginSessionId(id)).chain) {
    const windowId = lookups.windowIdForHostedSession(hostSessionId);
    if (windowId !== undefined) return { windowId, hostSessionId };
  }
  return null;
}
