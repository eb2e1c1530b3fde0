// A conversation may start others that work for it. What the user allows in it holds for them too, and ends with it; some
// of them run without that authority.
const roots = new Map<string, string>();
const withheld = new Set<string>();

export function noteChildSession(sessionId: string, parentSessionId: string): void {
  const root = rootSessionOf(parentSessionId);
  if (root !== sessionId) roots.set(sessionId, root);
}

/** The one that a user or a routine began. It is its own root. */
export const rootSessionOf = (sessionId: string): string => roots.get(sessionId) ?? sessionId;

/** Tells which sessions end together with this one: all of a root's, and otherwise it alone. */
export function endsWith(endedSessionId: string): (sessionId: string) => boolean {
  const isRoot = rootSessionOf(endedSessionId) === endedSessionId;
  return (sessionId) => sessionId === endedSessionId || (isRoot && rootSessionOf(sessionId) === endedSessionId);
}

/** What the user allowed for the whole conversation doesn't hold for this child. */
export const withholdSessionAuthority = (sessionId: string): void => void withheld.add(sessionId);

export const isSessionGrantSuspended = (sessionId: string, root: string = rootSessionOf(sessionId)): boolean =>
  withheld.has(sessionId) || withheld.has(root);

export function forgetSessionFamily(sessionId: string): void {
  for (const id of [sessionId, ...roots.keys()].filter(endsWith(sessionId))) {
    withheld.delete(id);
    roots.delete(id);
  }
}
