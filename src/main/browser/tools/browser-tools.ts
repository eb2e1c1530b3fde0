/*
 * Puts together the list of browser tools that an agent can call. Each declaration pairs an input
 * schema with a scope, which decides under what the call is approved, and an execute function that
 * does the work. declareTool turns these into tool records, so refusals thrown by either function
 * reach the agent as fenced answers. The page tools are built elsewhere and sit between opening
 * and closing a tab, which fixes their place in the order.
 */
import { z } from 'zod';
import type { ToolRecord } from '../../tool-execution/contracts.ts';
import { BROWSER_TOOLS } from '../tabs/tool-names.ts';
import { type BrowserToolNeeds, callerOfTool, fenced, withPreview } from './browser-call.ts';
import { closeTab, scopeOfClosableTab } from './close-tab.ts';
import { declareTool, described, tabHandle, webAddress } from './declare-tool.ts';
import { listTabs } from './list-tabs.ts';
import { openAgentTab } from './open-tab.ts';
import { pageTools } from './page-tools.ts';
import { AGENT_TABS } from './tab-scope.ts';

/**
 * The rule across fields hits includeDirectChildren: false as well, since just undefined passes
 * without conversation scope. Its path puts the field's name before the message, as in
 * "includeDirectChildren requires conversation scope".
 */
const tabsInput = () =>
  z
    .strictObject({
      scope: described(z.enum(['window', 'conversation'], 'must be window or conversation').optional(), 'scope'),
      includeDirectChildren: described(z.boolean('must be a boolean').optional(), 'includeDirectChildren'),
      select: described(tabHandle().optional(), 'select'),
    })
    .refine(({ scope, includeDirectChildren }) => includeDirectChildren === undefined || scope === 'conversation', {
      path: ['includeDirectChildren'],
      message: 'requires conversation scope',
    });

/** The tools through which an agent uses the browser beside the chat, in the order in which a model is offered them. */
export const createBrowserTools = (needs: BrowserToolNeeds): ToolRecord[] => [
  declareTool(needs, {
    name: BROWSER_TOOLS.tabs,
    input: tabsInput(),
    onlyLooks: true,
    scope: () => AGENT_TABS,
    execute: (input, context) => listTabs(needs, input, context),
  }),
  declareTool(needs, {
    name: BROWSER_TOOLS.tabNew,
    input: z.strictObject({ url: described(webAddress(), 'url') }),
    // Does not depend on the address, unlike the scope of closing, which is worked out from the
    // tab.
    scope: () => AGENT_TABS,
    async execute({ url }, context) {
      const { abortSignal: signal } = context;
      const { tab, navigation } = await openAgentTab(needs, callerOfTool(needs, context), url, { context, signal });
      // The answer is complete before the preview is tried, so a failed picture leaves it as it
      // is.
      const opened = fenced({ tabId: tab.handle, ...navigation, openedBy: 'agent' });
      return withPreview(needs, tab, signal, opened);
    },
  }),
  ...pageTools(needs),
  declareTool(needs, {
    name: BROWSER_TOOLS.tabClose,
    input: z.strictObject({ tabId: described(tabHandle().optional(), 'tabId') }),
    // Throws for a tab that may not be closed, which ends the call before the user is asked.
    scope: (caller, { tabId }) => scopeOfClosableTab(needs, caller, tabId),
    // The input is not used again: closeTab takes the tab from the approved context.
    execute: (_input, context) => closeTab(needs, context),
  }),
];
