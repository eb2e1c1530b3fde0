import { browserSiteOf } from '../../shared/browser-site.ts';
import {
  type BrowserSiteChoice,
  isUserOwnedSurface,
  isUserOwnedSurfaceChoice,
  type UserOwnedSurface,
  type UserOwnedSurfaceChoice,
} from '../../shared/permission-vocabulary.ts';

// What the user answered for the rest of a conversation: which sites the agent may open, and how it may act on what is
// the user's own. It is never written down.

abstract class SessionStore<T> {
  protected readonly sessions = new Map<string, T>();

  clear(sessionId: string): boolean {
    return this.sessions.delete(sessionId);
  }

  clearMatching(isEnded: (sessionId: string) => boolean): boolean {
    const ended = [...this.sessions.keys()].filter(isEnded);
    for (const sessionId of ended) this.sessions.delete(sessionId);
    return ended.length > 0;
  }
}

const ANY_SITE = '*';

export class BrowserSitePermissions extends SessionStore<Set<string>> {
  allows(sessionId: string, url: string): boolean {
    const site = browserSiteOf(url);
    const sites = this.sessions.get(sessionId);
    return site !== undefined && (sites?.has(ANY_SITE) || sites?.has(site)) === true;
  }

  allow(sessionId: string, url: string, choice: BrowserSiteChoice): void {
    const site = browserSiteOf(url);
    if (sessionId === '' || site === undefined) throw new Error('Invalid browser site grant');
    const sites = this.sessions.get(sessionId) ?? new Set();
    this.sessions.set(sessionId, sites.add(choice === 'any-site' ? ANY_SITE : site));
  }
}

/** A choice holds for the surface that the user was asked about, and for no other. */
export class UserOwnedSurfaceStore extends SessionStore<Map<UserOwnedSurface, UserOwnedSurfaceChoice>> {
  get(sessionId: string, surface: UserOwnedSurface): UserOwnedSurfaceChoice {
    if (!isUserOwnedSurface(surface)) throw invalidChoice();
    return this.sessions.get(sessionId)?.get(surface) ?? 'ask';
  }

  set(sessionId: string, surface: UserOwnedSurface, choice: UserOwnedSurfaceChoice): void {
    if (!sessionId.trim() || !isUserOwnedSurface(surface) || !isUserOwnedSurfaceChoice(choice)) throw invalidChoice();
    const choices = this.sessions.get(sessionId) ?? new Map<UserOwnedSurface, UserOwnedSurfaceChoice>();
    this.sessions.set(sessionId, choices.set(surface, choice));
  }
}

const invalidChoice = () => new Error('Invalid user-owned surface choice');
