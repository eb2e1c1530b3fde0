// Conversations with a child that outlives the turn that started it. What such a child changes cannot be told from what
// the conversation itself does meanwhile, so nobody can take back a turn of it until the child has settled.
const holds = new Map<string, number>();

export const childAliveSessions = {
  has: (sessionId: string): boolean => holds.has(sessionId),

  /** The answer lets go, once. */
  hold(sessionId: string): () => void {
    holds.set(sessionId, (holds.get(sessionId) ?? 0) + 1);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      const left = holds.get(sessionId)! - 1;
      if (left > 0) holds.set(sessionId, left);
      else holds.delete(sessionId);
    };
  },
};
