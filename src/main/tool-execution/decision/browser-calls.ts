import type { BrowserOriginScope } from '../../../shared/approval.ts';
import type { ApprovalRequest } from '../../permissions/contracts.ts';
import type { ApprovalMemory, ToolRecord } from '../contracts.ts';

// Calls in browser tabs are decided about by whose tab it is. Only the host's own browser tools count: another tool with
// such a name or such a scope is a tool like any other.
const browserTools = new WeakSet<ToolRecord>();

export const noteBrowserTool = (tool: ToolRecord): ToolRecord => {
  browserTools.add(tool);
  return tool;
};

const scopeOf = (tool: ToolRecord, approvalMemory: ApprovalMemory) =>
  browserTools.has(tool) && approvalMemory.kind === 'key' ? approvalMemory.scope : undefined;

/** The page, when the call acts in a tab of the user. */
export function userOwnedBrowserScopeOf(tool: ToolRecord, memory: ApprovalMemory): BrowserOriginScope | undefined {
  const scope = scopeOf(tool, memory);
  return scope?.kind === 'browser-origin' && scope.tabOpener === 'user' ? scope : undefined;
}

/** Whether the call stays in tabs that the agent itself has opened. An upload takes files of the user wherever it is. */
export function isForAgentTabs(tool: ToolRecord, memory: ApprovalMemory): boolean {
  const scope = scopeOf(tool, memory);
  if (tool.name === 'browser_upload') return false;
  return scope?.kind === 'browser-agent-tabs' || (scope?.kind === 'browser-origin' && scope.tabOpener === 'agent');
}

/** What is allowed on a page now says nothing about what it shows next. */
export function browserApprovalCardFacts(tool: ToolRecord, memory: ApprovalMemory): Partial<ApprovalRequest> {
  const { kind } = scopeOf(tool, memory) ?? {};
  if (kind !== 'browser-origin' && kind !== 'browser-agent-tabs') return {};
  return { allowedChoices: ['allow-once', 'deny-once'], durableApprovalRecordAllowed: false };
}
