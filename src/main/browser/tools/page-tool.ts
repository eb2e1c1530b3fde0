/*
 * Runs one piece of work in the approved tab while holding its control lease, and turns the
 * outcome into a tool result. The approval fixes which tab it is, the lease spans the work, its
 * popups and the preview, and the finally block gives it back however the work ends. Tabs opened
 * on the way are collected and reported when the work has no answer of its own.
 */
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import type { BrowserActions, ObserveElement } from '../actions/types.ts';
import type { BrowserActionContext } from '../contracts.ts';
import { type BrowserActionName, observeAgentBrowserCommand } from '../observation/observe-command.ts';
import { type BrowserToolNeeds, type Caller, callerOfTool, fenced, withPreview } from './browser-call.ts';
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
  // The tab comes from the approval in the context, not from the input, and a page that changed
  // since then is refused here.
  const { tab, approval } = approvedTab(needs, caller, context);
  const actions = await needs.loadActions();
  const lease = tabs.acquireControl(tab, caller.actor);
  try {
    // Both are taken before the work starts, so the later wait for popups concerns the guest that
    // the work began with, even if tab.guest changes.
    const { signal, guest } = { signal: tab.actions.signal, guest: tab.guest };
    const openedTabs: string[] = [];
    // For a tab the user opened, the spread is of false and adds nothing, so authorizeSite and
    // openSitePopup are left out.
    const page: BrowserActionContext = {
      ...{ tab, signal, callerSignal, leaseId: lease.id, approval },
      ...(tab.opener === 'agent' &&
        siteAccessOf({
          ...{ tab, lease, context, signal: callerSignal },
          // The handle is pushed only after the opening succeeded; a failed one rejects and is not
          // reported.
          openTab: async (url, assertAuthority) =>
            void openedTabs.push(await openFromPage(needs, caller, url, context, assertAuthority)),
        })),
    };
    const work = (observe: ObserveElement = () => undefined) =>
      run({ actions, context: page, observe, signal: callerSignal }, input);
    const answer = await observeAgentBrowserCommand({ tab, action, signal }, work);
    if (guest) await tabs.awaitBrowserPopups(guest.id, lease.id);
    // A look that has an answer returns without a preview. Answers of acting work, and looks
    // without an answer, go on.
    if (answer && onlyLooks) return answer;
    // Reads tab.guest afresh, so the address and title are those after the work; without a guest
    // both are empty.
    const state = { tabId: tab.handle, url: tab.guest?.url() ?? '', title: tab.guest?.title() ?? '' };
    const result = answer ?? fenced({ ...state, ...(openedTabs.length > 0 && { openedTabs }) });
    // The await keeps the finally block from releasing the tab before the preview is done.
    return await withPreview(needs, tab, callerSignal, result);
  } finally {
    tabs.releaseControl(tab.handle, lease.id);
  }
}

async function openFromPage(
  needs: BrowserToolNeeds,
  caller: Caller,
  url: string,
  context: ToolExecutionContext,
  assertAuthority: () => void,
): Promise<string> {
  const { tab } = await openAgentTab(needs, caller, url, { context, signal: context.abortSignal, assertAuthority });
  return tab.handle;
}
