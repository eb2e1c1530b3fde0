import { errorMessageOf } from '../../../shared/error-message.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { toolSessionId } from '../../tool-execution/registry/tool-record.ts';
import type { BrowserActions } from '../actions/types.ts';
import {
  BrowserActionError,
  type BrowserSessionActor,
  type BrowserTabAuthority,
  type BrowserTabRecord,
} from '../contracts.ts';
import type { SessionWindow } from '../tabs/session-window.ts';
import { fenceBrowserContent } from './fence.ts';

export interface BrowserToolNeeds {
  readonly tabs: BrowserTabAuthority;
  /** What drives pages is loaded with the first call that needs it. */
  readonly loadActions: () => Promise<BrowserActions>;
  readonly windowOf: (sessionId: string) => SessionWindow | null;
  readonly liveOriginSessionId: (sessionId: string) => string | undefined;
  /** For the user's eyes, beside the call in the chat. */
  readonly capturePreview?: (tab: BrowserTabRecord, signal: AbortSignal) => Promise<BrowserPreview | undefined>;
}

export interface BrowserPreview {
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
}

/** Whose agent acts, and in which window. */
export interface Caller extends SessionWindow {
  readonly actor: BrowserSessionActor;
}

/** An answer for the agent, who can act on it. */
export class BrowserRefusal extends Error {
  override name = 'BrowserRefusal';
}

export function callerOf(needs: BrowserToolNeeds, sessionId: string | undefined): Caller {
  if (sessionId === undefined) throw new Error('Missing browser session identity');
  const window = needs.windowOf(sessionId);
  if (!window) {
    throw new BrowserRefusal(
      'the browser tools are available only to a conversation in an app window (or its sub-agents); this session has no browser',
    );
  }
  const directParentSessionId = needs.liveOriginSessionId(sessionId);
  return { ...window, actor: { sessionId, ...(directParentSessionId !== undefined && { directParentSessionId }) } };
}

export const callerOfTool = (needs: BrowserToolNeeds, context: ToolExecutionContext): Caller =>
  callerOf(needs, toolSessionId(context));

export const unknownTab = (handle: string): BrowserRefusal =>
  new BrowserRefusal(`no browser tab ${JSON.stringify(handle)}; call browser_tabs to list this window's tabs`);

export const fenced = (value: object, text?: string): ToolExecutionResult => ({
  output: fenceBrowserContent(value, text),
  isError: false,
});

/** Errors can quote the page as well, so they reach the agent behind the same fence. */
export function failure(error: unknown): ToolExecutionResult {
  const mayHaveActed = error instanceof BrowserActionError && error.mayHaveActed;
  const value = { error: errorMessageOf(error), ...(mayHaveActed && { mayHaveActed }) };
  return { output: fenceBrowserContent(value), isError: true };
}

/** Nothing is lost when there is no picture. */
export async function withPreview(
  { capturePreview }: BrowserToolNeeds,
  tab: BrowserTabRecord,
  signal: AbortSignal,
  result: ToolExecutionResult,
): Promise<ToolExecutionResult> {
  const browserPreview = await capturePreview?.(tab, signal).catch(() => undefined);
  return browserPreview ? { ...result, metadata: { ...result.metadata, browserPreview } } : result;
}
