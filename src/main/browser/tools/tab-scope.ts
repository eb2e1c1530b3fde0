import type { ApprovalMemoryScope, BrowserOriginScope } from '../../../shared/approval.ts';
import { issueUserOwnedBrowserScope } from '../../permissions/users-browser-scope.ts';
import type { ToolExecutionContext } from '../../tool-execution/contracts.ts';
import type { BrowserApproval, BrowserTabRecord } from '../contracts.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import { BrowserRefusal, type BrowserToolNeeds, type Caller, unknownTab } from './browser-call.ts';

// A call in a tab is decided about for the page that the tab shows at that moment. Which tab that is, the call says or the
// conversation has one; it acts in that very tab, whatever the user turns to meanwhile.

export const AGENT_TABS: ApprovalMemoryScope = Object.freeze({ kind: 'browser-agent-tabs' });

/** Refuses at once what could not run anyway, so that the user is not asked for nothing. */
export function scopeOfTab(needs: BrowserToolNeeds, caller: Caller, given: string | undefined): BrowserOriginScope {
  const { tabs } = needs;
  const { windowId, hostSessionId, actor } = caller;
  const found =
    given === undefined
      ? tabs.defaultBrowserTab(windowId, hostSessionId, actor.sessionId)
      : { ok: true as const, handle: given };
  if (!found.ok) throw new BrowserRefusal(found.error);
  const tab = tabs.liveTabInWindow(found.handle, windowId);
  if (!tab) throw unknownTab(found.handle);
  tabs.assertActorAccess(tab, actor);
  if (tab.controlMode === 'human-paused') {
    throw new BrowserRefusal('browser control is paused; ask the user to resume this tab');
  }
  const scope = scopeNow(tab);
  const isCurrent = () => tabs.isLive(tab) && isSamePage(tab, scope);
  return tab.opener === 'user' ? issueUserOwnedBrowserScope(scope, isCurrent) : scope;
}

const scopeNow = (tab: BrowserTabRecord): BrowserOriginScope => ({
  kind: 'browser-origin',
  origin: originOf(tab),
  tabOpener: tab.opener,
  tabId: tab.handle,
  documentId: tab.documentId,
  controlGeneration: tab.controlGeneration,
});

/** An empty tab has none, and is no site. */
const originOf = ({ guest }: BrowserTabRecord): string => browserOrigin(guest?.url() ?? '') ?? 'about:blank';

const isSamePage = (tab: BrowserTabRecord, scope: BrowserOriginScope): boolean =>
  tab.documentId === scope.documentId &&
  tab.controlGeneration === scope.controlGeneration &&
  tab.opener === scope.tabOpener &&
  originOf(tab) === scope.origin;

export function approvedTab(
  { tabs }: BrowserToolNeeds,
  { windowId }: Pick<Caller, 'windowId'>,
  { metadata }: ToolExecutionContext,
): { tab: BrowserTabRecord; approval: BrowserApproval } {
  const scope = metadata.approvalMemoryScope;
  if (scope?.kind !== 'browser-origin') throw new Error('Missing browser approval identity');
  const tab = tabs.liveTabInWindow(scope.tabId, windowId);
  if (!tab) throw unknownTab(scope.tabId);
  if (!isSamePage(tab, scope)) {
    throw new BrowserRefusal(
      `the page in ${scope.tabId} changed before the call could run; nothing was done. Call again.`,
    );
  }
  const { tabId, origin, documentId, controlGeneration } = scope;
  return { tab, approval: { tabId, origin, documentId, controlGeneration } };
}
