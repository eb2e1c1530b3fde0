import { randomBytes } from 'node:crypto';
import type { WindowContents } from './chat-context.ts';

const GRANT_MS = 60_000;

interface Grant {
  contentsId: number;
  sessionId: string;
  expiresAt: number;
}

// The click that made a branch also lets the agent answer the message that the branch ends with: once, in that branch, for
// the window in which the user clicked.
export class BranchGrants {
  readonly #grants = new Map<string, Grant>();

  issue({ id }: WindowContents, sessionId: string): string {
    const now = Date.now();
    for (const [token, { expiresAt }] of this.#grants) if (expiresAt <= now) this.#grants.delete(token);
    const token = randomBytes(32).toString('base64url');
    this.#grants.set(token, { contentsId: id, sessionId, expiresAt: now + GRANT_MS });
    return token;
  }

  spend(token: unknown, { id }: WindowContents, sessionId: string): boolean {
    if (typeof token !== 'string') return false;
    const grant = this.#grants.get(token);
    this.#grants.delete(token);
    return grant?.contentsId === id && grant.sessionId === sessionId && grant.expiresAt > Date.now();
  }
}
