/*
 * Answers with the tabs of a window or of one conversation, fenced as page data, plus a note when
 * a new tab would be refused or would load into the chat's own page, or when there are none. A
 * requested switch is awaited first, so the list is taken after it, and a failed switch throws
 * instead of giving a list.
 */
import { t } from '../../../i18n/runtime.ts';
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
import { newTabPlace } from './open-tab.ts';

interface TabsInput {
  readonly scope?: 'window' | 'conversation' | undefined;
  readonly includeDirectChildren?: boolean | undefined;
  /** Shown to the user before the tabs are listed. */
  readonly select?: string | undefined;
}

export async function listTabs(
  needs: BrowserToolNeeds,
  { scope, includeDirectChildren = false, select }: TabsInput,
  context: ToolExecutionContext,
): Promise<ToolExecutionResult> {
  const caller = callerOfTool(needs, context);
  const { windowId, actor } = caller;
  if (select !== undefined) await showTab(needs, caller, select, context.abortSignal);
  const tabs =
    scope === 'conversation'
      ? needs.tabs.listSessionTabs(windowId, actor, includeDirectChildren)
      : needs.tabs.listTabs(windowId);
  const place = newTabPlace(needs, caller);
  // A refusal goes before the empty page, and that before the empty list, so a chat with an empty
  // page gets its hint even when no tabs are listed.
  const note =
    place.refusal ??
    (place.inTabId !== undefined
      ? "This chat's page is empty; browser_tab_new loads a URL into it."
      : tabs.length === 0
        ? t('be_browserTools.noTabs')
        : undefined);
  return fenced({ tabs, ...(note !== undefined && { note }) });
}

async function showTab(
  { tabs }: BrowserToolNeeds,
  { windowId, actor }: Caller,
  handle: string,
  signal: AbortSignal,
): Promise<void> {
  // Looked up within the caller's window, so a handle that is not live there is refused before any
  // command is observed.
  const tab = tabs.liveTabInWindow(handle, windowId);
  if (!tab) throw unknownTab(handle);
  await observeAgentBrowserCommand({ tab, action: 'tab-switch', signal }, async () => {
    const shown = await tabs.requestTabOp(windowId, { op: 'select', tabId: handle, actor }, { signal });
    if (shown.ok) return;
    // The tab can close between the lookup and the request; that gives the same error as a handle
    // that was unknown from the start.
    throw shown.error === 'no-such-tab'
      ? unknownTab(handle)
      : new BrowserRefusal(`could not show the tab (${shown.error})`);
  });
}
