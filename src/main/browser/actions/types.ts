// What an agent can do in a page. Each call works under the context that its caller was given: the tab, the lease and what
// was approved. It throws a BrowserActionError that speaks to the agent.
import type { BrowserScreenshotOptions } from '../../../shared/browser-capture.ts';
import type { BrowserCaptureMetadata } from '../../../shared/browser-workspace.ts';
import type { BrowserActionContext, BrowserTabRecord } from '../contracts.ts';

/** The element of an action, as the user is shown it. */
export interface ActionElement {
  ref: string;
  role: string;
  /** Empty when it could give away what somebody typed. */
  name: string;
  redacted: boolean;
}

/** Told right before the input is sent. `expectedUrl` is where a link leads, which may be a download. */
export type ObserveElement = (element: ActionElement, expectedUrl?: string) => void;

export interface BrowserNavigation {
  url: string;
  title: string;
  /** Who checks here that the visitor is human. Only the user can go on. */
  challenge?: string;
}

export interface BrowserSnapshot {
  url: string;
  title: string;
  text: string;
  truncated: boolean;
  /** Elements that have a name for other actions. */
  refCount: number;
  /** The text holds only what has changed since the last snapshot of the same kind. */
  delta: boolean;
}

export type BrowserPicture = BrowserCaptureMetadata & { data: string; mimeType: 'image/png' };

export type BrowserUploadResult =
  | { status: 'selected'; files: readonly { name: string; bytes: number }[]; count: number; bytes: number }
  | { status: 'cancelled'; files: readonly []; count: 0; bytes: 0 };

export type ScrollDirection = 'up' | 'down' | 'left' | 'right';

export interface BrowserActions {
  /** Makes a fresh tab answer, so that nothing is approved for a page that cannot be driven. */
  prepare(tab: BrowserTabRecord, signal: AbortSignal): Promise<void>;
  /** `approvedOrigin` is that of the address. A page that leads elsewhere is not followed. */
  navigate(context: BrowserActionContext, url: string, approvedOrigin: string): Promise<BrowserNavigation>;
  snapshot(
    context: BrowserActionContext,
    options?: { interactive?: boolean; delta?: boolean; maxChars?: number },
  ): Promise<BrowserSnapshot>;
  readText(context: BrowserActionContext): Promise<{ text: string; truncated: boolean }>;
  screenshot(context: BrowserActionContext, options: BrowserScreenshotOptions): Promise<BrowserPicture>;
  wait(
    context: BrowserActionContext,
    options: { text?: string; timeMs?: number },
  ): Promise<{ found: boolean; waitedMs: number }>;
  click(context: BrowserActionContext, ref: string, observe?: ObserveElement): Promise<void>;
  /** Replaces what the field holds. */
  type(
    context: BrowserActionContext,
    input: { ref: string; text: string; submit?: boolean },
    observe?: ObserveElement,
  ): Promise<void>;
  pressKey(context: BrowserActionContext, key: string, ref?: string): Promise<void>;
  hover(context: BrowserActionContext, ref: string): Promise<void>;
  drag(context: BrowserActionContext, sourceRef: string, targetRef: string): Promise<void>;
  scroll(context: BrowserActionContext, ref: string, direction: ScrollDirection, pixels: number): Promise<void>;
  select(context: BrowserActionContext, ref: string, value: string): Promise<void>;
  /** The user picks the files: no agent names one. */
  upload(context: BrowserActionContext, ref: string): Promise<BrowserUploadResult>;
}
