// What a window is told of the agent's work in browser tabs, and how it asks for a live picture of one.
import { observationSessionId, observationTargetId } from './observation.ts';
import { oneOf, type Parser, recordOf, when } from './record-parser.ts';
import { isNonNegativeSafeInteger } from './safe-integer.ts';

export type BrowserActionName =
  | 'navigate'
  | 'click'
  | 'type'
  | 'press-key'
  | 'hover'
  | 'drag'
  | 'select'
  | 'scroll'
  | 'upload'
  | 'snapshot'
  | 'screenshot'
  | 'wait'
  | 'tab-open'
  | 'tab-close'
  | 'tab-switch'
  | 'download';

export type ObservedDownloadState = 'started' | 'completed' | 'cancelled' | 'interrupted';

/** One action, as an event of the source "browser" carries it. */
export interface BrowserActionRecord {
  readonly action: BrowserActionName;
  readonly tabId: string;
  /** The window's own name of the tab. */
  readonly rendererTabId: string | null;
  readonly url: string;
  readonly title: string;
  /** The name is empty when it could give away what somebody typed. */
  readonly element?: { readonly ref: string; readonly role: string; readonly name: string; readonly redacted: boolean };
  readonly download?: { readonly state: ObservedDownloadState };
}

export interface BrowserObservationPreviewRequest {
  readonly action: 'start' | 'stop' | 'rendered';
  readonly targetId: string;
  readonly sessionId: string;
  readonly tabId: string;
  /** The frame that the window has painted; 0 for anything else. */
  readonly frame: number;
}

interface PreviewOf {
  readonly targetId: string;
  readonly sessionId: string;
  readonly tabId: string;
}
export interface BrowserPreviewFrame extends PreviewOf {
  readonly kind: 'frame';
  readonly mimeType: 'image/jpeg';
  readonly frame: number;
  readonly data: string;
  readonly width: number;
  readonly height: number;
  readonly ts: number;
}
export interface BrowserPreviewState extends PreviewOf {
  readonly kind: 'state';
  readonly state: 'updating' | 'stopped' | 'error';
}
export type BrowserObservationPreviewMessage = BrowserPreviewFrame | BrowserPreviewState;

const tabHandle: Parser<string> = (value) => (typeof value === 'string' && /^tab-\d+$/.test(value) ? value : undefined);

const parsePreviewFields = recordOf<BrowserObservationPreviewRequest>({
  action: oneOf('start', 'stop', 'rendered'),
  targetId: observationTargetId,
  sessionId: observationSessionId,
  tabId: tabHandle,
  frame: when(isNonNegativeSafeInteger),
});

export function parseBrowserObservationPreviewRequest(value: unknown): BrowserObservationPreviewRequest | undefined {
  const request = parsePreviewFields(value);
  return request && (request.action === 'rendered' || request.frame === 0) ? request : undefined;
}
