import { type BrowserSiteRule, browserWorkspaceUrl } from '../../../shared/browser-workspace.ts';
import type { BrowserGuest } from '../contracts.ts';
import { BrowserSitePermissionPolicy, type SitePermissionNeeds } from './site-permissions.ts';

export interface SiteAccessNeeds extends SitePermissionNeeds {
  readonly guests: ReadonlySet<BrowserGuest>;
  readonly forgetNotifications: (origin: string) => Promise<void>;
  readonly onError: (error: unknown) => void;
}

/** Sees to it that pages also lose what the user does not allow them any more: the browser goes on granting it. */
export class SiteAccess {
  readonly #needs: SiteAccessNeeds;
  readonly #policy: BrowserSitePermissionPolicy;
  readonly #notifying = new Set<string>();
  readonly #recording = new Set<BrowserGuest>();

  constructor(needs: SiteAccessNeeds) {
    this.#needs = needs;
    this.#policy = new BrowserSitePermissionPolicy(needs);
  }

  async request(guest: BrowserGuest, permission: string, url: string): Promise<boolean> {
    const isAllowed = await this.#policy.request(guest.id, permission, url);
    if (isAllowed && permission === 'notifications') this.#notifying.add(new URL(url).origin);
    if (isAllowed && permission === 'media') this.#recording.add(guest);
    return isAllowed;
  }

  ruleChanged({ origin, permission, decision }: BrowserSiteRule): void {
    this.#silenceSites();
    if (decision !== 'block' || (permission !== 'camera' && permission !== 'microphone')) return;
    // What a page records already it goes on recording, until it begins anew.
    for (const guest of this.#recording) if (siteOf(guest) === origin) guest.reload();
  }

  mayAskAgain(guest: BrowserGuest): void {
    this.#policy.mayAskAgain(guest.id);
  }

  documentGone(guest: BrowserGuest): void {
    this.#recording.delete(guest);
    this.#policy.invalidateGuest(guest.id);
    this.#silenceSites();
  }

  // A site may notify from all its pages, while the user allowed it to one document.
  #silenceSites(): void {
    const { guests, forgetNotifications, onError } = this.#needs;
    for (const origin of this.#notifying) {
      const mayNotify = (guest: BrowserGuest) =>
        siteOf(guest) === origin && this.#policy.check(guest.id, 'notifications', guest.url());
      if ([...guests].some(mayNotify)) continue;
      this.#notifying.delete(origin);
      forgetNotifications(origin).catch(onError);
    }
  }
}

export function siteOf(guest: BrowserGuest): string | undefined {
  const url = browserWorkspaceUrl(guest.url());
  return url === null ? undefined : new URL(url).origin;
}
