/*
 * Runs one piece of work in the approved tab under a control lease and a lifecycle signal that the
 * work, its popups and the preview share. Cleanup is registered on a disposable stack as soon as
 * there is something to undo, so it happens on success and on a throw alike. The result is the
 * work's own answer or else the state of the tab afterwards.
 */
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import type { BrowserActions, ObserveElement } from '../actions/types.ts';
import type { BrowserActionContext, BrowserTabRecord } from '../contracts.ts';
import { type BrowserActionName, observeAgentBrowserCommand } from '../observation/observe-command.ts';
import { browserControlLifecycle } from '../tabs/control-lifecycle.ts';
import { type BrowserToolNeeds, callerOfTool, fenced, unknownTab, withPreview } from './browser-call.ts';
import { openAgentTab } from './open-tab.ts';
import { siteAccessOf } from './site-access.ts';
import { approvedTab } from './tab-scope.ts';

/** A page while the agent has it. */
export interface DrivenPage {
  readonly actions: BrowserActions;
  readonly context: BrowserActionContext;
  readonly observe: ObserveElement;
  readonly signal: AbortSignal;
}

export interface PageWork<Input> {
  readonly action: BrowserActionName;
  /** Leaves the page as it is. */
  readonly onlyLooks?: boolean;
  /** Without an answer, the agent is told what the tab shows now. */
  readonly run: (page: DrivenPage, input: Input) => Promise<ToolExecutionResult | void>;
}

/** One piece of work in the tab that the call was approved for. Nobody else's agent acts there meanwhile. */
export async function workOnPage<Input>(
  needs: BrowserToolNeeds,
  { action, onlyLooks, run }: PageWork<Input>,
  input: Input,
  context: ToolExecutionContext,
): Promise<ToolExecutionResult> {
  const { tabs } = needs;
  const { abortSignal: callerSignal } = context;
  const caller = callerOfTool(needs, context);
  const { tab, approval } = approvedTab(needs, caller, context);
  const actions = await needs.loadActions();
  const { guest } = tab;
  // Tested before the lease is taken, so there is nothing to give back yet.
  if (!guest) throw unknownTab(tab.handle);
  const lease = tabs.acquireControl(tab, caller.actor);
  using lifetime = new DisposableStack();
  // Registered before the lifecycle is created, so the lease is released even if that throws. The
  // stack unwinds in reverse: the lifecycle is cancelled first, then the tab is let go.
  lifetime.defer(() => tabs.releaseControl(tab.handle, lease.id));
  const control = { tab, signal: tab.actions.signal, callerSignal, leaseId: lease.id, approval };
  const lifecycle = browserControlLifecycle(control, guest, (listener) => guest.on('destroyed', listener));
  lifetime.defer(() => lifecycle.cancel());
  const { signal } = lifecycle;

  const openedTabs: string[] = [];
  const openTab = async (url: string, assertAuthority: () => void) => {
    const opened = await openAgentTab(needs, caller, url, { context, signal, assertAuthority });
    // Filled only once a tab has opened, so a refused or failed popup leaves no handle behind.
    openedTabs.push(opened.tab.handle);
  };
  const page: BrowserActionContext = {
    ...control,
    ...(tab.opener === 'agent' && siteAccessOf({ tab, lease, context, signal, openTab })),
  };
  const answer = await observeAgentBrowserCommand({ tab, action, signal }, (observe = () => undefined) =>
    run({ actions, context: page, observe, signal }, input),
  );
  // siteAccessOf accepts a popup only while this lease is on the tab, so pending ones are awaited
  // before the stack unwinds.
  await tabs.awaitBrowserPopups(guest.id, lease.id);
  if (answer && onlyLooks) return answer;
  // A click that opened two tabs thus reports both handles in openedTabs; with none, the field is
  // absent.
  const result = answer ?? fenced({ ...stateOf(tab), ...(openedTabs.length > 0 && { openedTabs }) });
  return await withPreview(needs, tab, signal, result); // before the tab is let go
}

/** The title comes with the page, after its address. */
function stateOf({ handle, guest }: BrowserTabRecord): object {
  const url = guest?.url() ?? '';
  // While the page loads, loading: true stands in for the title, which could still be missing or
  // belong to the page before. With no guest, the address and title are empty.
  return { tabId: handle, url, ...(guest?.loading() ? { loading: true } : { title: guest?.title() ?? '' }) };
}
