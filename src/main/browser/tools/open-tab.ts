/*
 * Opens a tab for the agent and loads the address in it under a control lease of its own. The
 * order matters: placement and consent come before the tab exists, preparation comes before the
 * lease, and the page is compared once more right before navigation. Popups of the new page come
 * back through the same function, and the lease is held until they are settled.
 */
import type { ToolExecutionContext } from '../../tool-execution/contracts.ts';
import type { BrowserNavigation } from '../actions/types.ts';
import type { BrowserTabRecord } from '../contracts.ts';
import { observeAgentBrowserCommand } from '../observation/observe-command.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import { browserControlLifecycle } from '../tabs/control-lifecycle.ts';
import { BrowserRefusal, type BrowserToolNeeds, type Caller } from './browser-call.ts';
import { siteAccessOf } from './site-access.ts';

export interface OpenedTab {
  readonly tab: BrowserTabRecord;
  readonly navigation: BrowserNavigation;
}

interface Opening {
  readonly context: ToolExecutionContext;
  readonly signal: AbortSignal;
  /** Of the page that wants the tab: throws when its agent has no say there any more. */
  readonly assertAuthority?: () => void;
}

/** Opens an address in a new tab of the agent, behind what the user looks at. */
export async function openAgentTab(
  needs: BrowserToolNeeds,
  caller: Caller,
  url: string,
  { context, signal, assertAuthority }: Opening,
): Promise<OpenedTab> {
  const { tabs } = needs;
  const { windowId, hostSessionId, actor } = caller;
  const place = newTabPlace(needs, caller);
  // Thrown before the user is asked, so nobody consents to a tab that cannot open.
  if (place.refusal !== undefined) throw new BrowserRefusal(place.refusal);
  if (!context.authorizeBrowserSite) throw new Error('Missing browser site authorization');
  await context.authorizeBrowserSite(url, signal);
  // Consent can take a while. The call may have been cancelled meanwhile, or the page that wanted
  // the tab may have lost its lease, so both are tested again before anything opens.
  signal.throwIfAborted();
  assertAuthority?.();

  const { inTabId } = place;
  // With inTabId the request names the chat's existing page, otherwise the field is absent;
  // active: false keeps the user's current tab in front.
  const opened = await tabs.requestTabOp(
    windowId,
    { op: 'new', url, sessionId: hostSessionId, ...(inTabId !== undefined && { inTabId }), actor, active: false },
    { signal },
  );
  if (!opened.ok) throw new BrowserRefusal(`could not open the tab (${opened.error})`);
  const tab = tabs.liveTabInWindow(opened.tabId, windowId);
  if (!tab) throw new BrowserRefusal(`the tab ${opened.tabId} closed as it opened`);
  const actions = await needs.loadActions();
  await actions.prepare(tab, signal);
  signal.throwIfAborted();

  // Read after prepare, as the baseline that load compares with; a document that replaces this one
  // later counts as a change.
  const { documentId } = tab;
  const lease = tabs.acquireControl(tab, actor);
  try {
    const { guest } = tab;
    if (!guest) throw new Error('Browser tab unavailable');
    const control = { tab, signal: tab.actions.signal, leaseId: lease.id, callerSignal: signal };
    const lifecycle = browserControlLifecycle(control, guest, (listener) => guest.on('destroyed', listener));
    try {
      const load = async (): Promise<BrowserNavigation> => {
        // Runs only when the observer calls load, by which time the handle may lead to another
        // tab, the guest may be replaced or the document may differ. One mismatch refuses before
        // navigate is called.
        const isSame =
          tabs.liveTabInWindow(tab.handle, windowId) === tab &&
          !lifecycle.signal.aborted &&
          tab.guest === guest &&
          tab.documentId === documentId &&
          tab.opener === 'agent';
        if (!isSame) throw new BrowserRefusal('the new tab changed before navigation; nothing was done. Call again.');
        // A popup asks for consent and takes a lease like its parent, but under the parent's
        // lifecycle signal. Its handle is not passed up, so the caller learns only of the first
        // tab.
        const openTab = async (address: string, assertPopup: () => void) => {
          const popup = { context, signal: lifecycle.signal, assertAuthority: assertPopup };
          await openAgentTab(needs, caller, address, popup);
        };
        const access = siteAccessOf({ tab, lease, context, signal: lifecycle.signal, openTab });
        return actions.navigate({ ...control, ...access }, url, browserOrigin(url) ?? '');
      };
      const navigation = await observeAgentBrowserCommand({ tab, action: 'tab-open', signal, expectedUrl: url }, load);
      // Popups must settle while the lease is still held, because the authority check in
      // siteAccessOf compares tab.lease with it.
      await tabs.awaitBrowserPopups(guest.id, lease.id);
      return { tab, navigation };
    } finally {
      // Cancelled before the outer finally releases the lease, so work tied to this signal ends
      // while the tab is still held.
      lifecycle.cancel();
    }
  } finally {
    tabs.releaseControl(tab.handle, lease.id);
  }
}

/** A chat that belongs to a page still without one loads it there. */
export function newTabPlace(
  { tabs }: BrowserToolNeeds,
  { windowId, actor }: Caller,
): { refusal?: string; inTabId?: string } {
  const surface = tabs.conversationSurface(windowId, actor.sessionId);
  if (!surface) return {};
  if (surface.kind === 'terminal') {
    return { refusal: 'this chat is bound to a terminal, not a page; pass a tabId from browser_tabs to act on a page' };
  }
  // A bound page that is live with a guest needs nothing special, so a separate tab opens; one
  // without a guest is itself the place to load into.
  return tabs.liveRendererTab(windowId, surface.tabId)?.guest ? {} : { inTabId: surface.tabId };
}
