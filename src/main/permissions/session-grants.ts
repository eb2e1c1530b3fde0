import type { CodedReason, StoredPermissionRule } from './contracts.ts';
import { isCurrentShellRuleVersion } from './rules/stored-rule.ts';
import { endsWith, isSessionGrantSuspended, rootSessionOf } from './session-families.ts';
import { BrowserSitePermissions, UserOwnedSurfaceStore } from './surface-stores.ts';

/** What was allowed for one conversation. Nothing of it is written down, and it ends with the conversation. */
export class SessionGrants {
  readonly rules = new Map<string, StoredPermissionRule[]>();
  readonly floorGrants = new Set<string>();
  readonly browserSites = new BrowserSitePermissions();
  readonly surfaceChoices = new UserOwnedSurfaceStore();

  /** A child acts under what its root was allowed, unless that was withheld from it. */
  rulesFor(sessionId: string | undefined): readonly StoredPermissionRule[] {
    return this.#sessionsOf(sessionId).flatMap((id) => this.rules.get(id) ?? []);
  }

  hasFloorGrant(sessionId: string | undefined): boolean {
    return this.#sessionsOf(sessionId).some((id) => this.floorGrants.has(id));
  }

  addFloorGrant(sessionId: string, floor: CodedReason): void {
    if (!sessionId) throw new Error('A floor session grant requires its conversation session');
    if (floor.code !== 'sandbox-unavailable') {
      throw new Error('A floor session grant answers only the sandbox-unavailable floor');
    }
    this.floorGrants.add(sessionId);
  }

  addRule(sessionId: string, rule: StoredPermissionRule): void {
    const rules = this.rules.get(sessionId) ?? [];
    const existing = rules.find(({ pattern }) => pattern === rule.pattern);
    if (existing && isCurrentShellRuleVersion(existing)) return;
    this.rules.set(sessionId, [...rules.filter((stored) => stored !== existing), rule]);
  }

  /** What was allowed for commands rested on a consent that has changed. */
  dropShellGrants(): void {
    for (const [sessionId, rules] of this.rules) {
      const kept = rules.filter(({ pattern }) => pattern.startsWith('Network('));
      if (kept.length > 0) this.rules.set(sessionId, kept);
      else this.rules.delete(sessionId);
    }
    this.floorGrants.clear();
  }

  /** Whether decisions depended on what went, and whether anything went at all. */
  end(sessionId: string): { changesPolicy: boolean; hasEnded: boolean } {
    const isEnded = endsWith(sessionId);
    const drop = (ids: Iterable<string>, remove: (id: string) => void) => {
      const ended = [...ids].filter(isEnded);
      for (const id of ended) remove(id);
      return ended.length > 0;
    };
    const rules = drop(this.rules.keys(), (id) => this.rules.delete(id));
    const floors = drop(this.floorGrants, (id) => this.floorGrants.delete(id));
    const sites = this.browserSites.clearMatching(isEnded);
    const choices = this.surfaceChoices.clearMatching(isEnded);
    return { changesPolicy: rules || floors, hasEnded: rules || floors || sites || choices };
  }

  #sessionsOf(sessionId: string | undefined): string[] {
    if (!sessionId || isSessionGrantSuspended(sessionId)) return [];
    return [...new Set([sessionId, rootSessionOf(sessionId)])];
  }
}
