import { validateExternalUrl } from '../../../shared/external-url.ts';
import type { ToolExecutionContext } from '../../tool-execution/contracts.ts';
import type { BrowserActionContext, BrowserControlLease, BrowserTabRecord } from '../contracts.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';

// A page of the agent leads on: to another site, which wants the user's consent, or into a window of its own, which
// becomes one more tab. Both hold only as long as the call that began it has the tab.

export interface SiteAccess {
  readonly tab: BrowserTabRecord;
  readonly lease: BrowserControlLease;
  readonly context: ToolExecutionContext;
  readonly signal: AbortSignal;
  /** Throws when the tab could not open. */
  readonly openTab: (url: string, assertAuthority: () => void) => Promise<void>;
}

export function siteAccessOf({
  tab,
  lease,
  context,
  signal,
  openTab,
}: SiteAccess): Required<Pick<BrowserActionContext, 'authorizeSite' | 'openSitePopup'>> {
  const { guest } = tab;
  const isUnchanged = () =>
    guest !== null &&
    tab.guest === guest &&
    !guest.destroyed &&
    tab.lease?.id === lease.id &&
    tab.controlMode !== 'human-paused' &&
    !signal.aborted;
  const assertAuthority = (message: string) => {
    if (!isUnchanged()) throw new Error(message);
  };
  return {
    async authorizeSite(url, ownSignal) {
      if (!context.authorizeBrowserSite) throw new Error('Missing browser site authority');
      await context.authorizeBrowserSite(url, ownSignal ? AbortSignal.any([signal, ownSignal]) : signal);
      assertAuthority('Browser site authority changed');
      tab.agentOrigin = browserOrigin(url);
    },
    async openSitePopup(url) {
      const destination = validateExternalUrl(url);
      if (!destination.ok) throw new Error('Invalid browser popup destination');
      const assertPopup = () => assertAuthority('Browser popup authority changed');
      assertPopup();
      await openTab(destination.url, assertPopup);
    },
  };
}
