/*
 * Closes a tab of an agent and refuses to close one of the user's. scopeOfClosableTab runs while
 * the call is being decided about, and closeTab runs afterwards on the tab that was approved.
 * Ownership can change between the two, so the close request can still come back with the tab
 * retained, and that gives the same refusal.
 */
import type { BrowserOriginScope } from '../../../shared/approval.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { observeAgentBrowserCommand } from '../observation/observe-command.ts';
import {
  BrowserRefusal,
  type BrowserToolNeeds,
  type Caller,
  callerOfTool,
  fenced,
  unknownTab,
} from './browser-call.ts';
import { approvedTab, scopeOfTab } from './tab-scope.ts';

const staysOpen = (handle: string) => new BrowserRefusal(`${handle} is the user's own tab and stays open`);

/** Nobody is asked about a tab that no agent may close. */
export function scopeOfClosableTab(
  needs: BrowserToolNeeds,
  caller: Caller,
  given: string | undefined,
): BrowserOriginScope {
  const scope = scopeOfTab(needs, caller, given);
  // A tab that is no longer live has no owner either and ends in the same refusal.
  if (!needs.tabs.liveTabInWindow(scope.tabId, caller.windowId)?.owner) throw staysOpen(scope.tabId);
  return scope;
}

export async function closeTab(needs: BrowserToolNeeds, context: ToolExecutionContext): Promise<ToolExecutionResult> {
  const { abortSignal: signal } = context;
  const { windowId, actor } = callerOfTool(needs, context);
  const { tab } = approvedTab(needs, { windowId }, context);
  const { handle } = tab;
  await observeAgentBrowserCommand({ tab, action: 'tab-close', signal }, async () => {
    const closed = await needs.tabs.requestTabOp(windowId, { op: 'close', tabId: handle, actor }, { signal });
    // Success with retained means that the tab was let go of but not closed, so the agent must not
    // be told that it is closed.
    if (closed.ok && closed.retained) throw staysOpen(handle);
    if (closed.ok) return;
    // Thrown inside the observed command, so the observer sees the failure too.
    throw closed.error === 'no-such-tab'
      ? unknownTab(handle)
      : new BrowserRefusal(`could not close the tab (${closed.error})`);
  });
  return fenced({ tabId: handle, closed: true });
}
