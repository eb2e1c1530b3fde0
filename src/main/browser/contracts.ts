// What the parts of the web browser know of each other. The tab authority decides whose a tab is and who acts in it; all
// others ask it, and none keeps a state of tabs of its own.
import type { PageContents } from '../../desktop/types.ts';
import type { BrowserNativeSurfaceResult } from '../../shared/browser-native-surface.ts';
import type {
  ActiveWorkspaceSurface,
  BrowserBindRequest,
  BrowserBindResult,
  BrowserControlLease,
  BrowserControlMode,
  BrowserSessionActor,
  BrowserTabControlState,
  BrowserTabOpRequest,
  SessionTabBindingsState,
} from '../../shared/browser-surface.ts';
import { CodedError } from '../../shared/coded-error.ts';
import type { MainLayout } from '../../shared/main-layout.ts';

export type { BrowserControlLease, BrowserControlMode, BrowserSessionActor };

/** The pages that the main process lays over windows, as requests reach them. What windows send is checked there. */
export interface BrowserNativeSurfaces {
  request(windowId: number, request: unknown): Promise<BrowserNativeSurfaceResult>;
  input(windowId: number, input: unknown): boolean;
}

/** What ends an action of an agent on a page. The message speaks to the agent. */
export class BrowserActionError extends CodedError {
  /** It may have taken effect all the same: the agent must look before it tries again. */
  readonly mayHaveActed: boolean;

  constructor(code: string, message: string, mayHaveActed = false) {
    super(code, message);
    this.name = 'BrowserActionError';
    this.mayHaveActed = mayHaveActed;
  }
}

/** Why a tab's action signal was aborted when its control has changed: what still holds its lease may go on. */
export class BrowserControlChange extends Error {
  override name = 'BrowserControlChange';
}

export const assertBrowserSignal = (signal: AbortSignal): void => signal.throwIfAborted();

/** A page in a tab: an element of the window's document, a page that the main process laid over it, or a popup. */
export type BrowserGuest = PageContents;

/** One tab. Others read it while they hold it: only the authority changes it, but for `agentOrigin`. */
export interface BrowserTabRecord {
  readonly handle: string;
  readonly windowId: number;
  /** The window's own name of the tab. A popup has none. */
  readonly rendererTabId: string | null;
  readonly guest: BrowserGuest | null;
  /** Who opened what the tab shows now. */
  readonly opener: 'user' | 'agent';
  /** Rises whenever the tab shows another page or document: what was approved for the last one does not hold any more. */
  readonly documentId: number;
  /** The origin that the agent was allowed to load here. */
  agentOrigin: string | null;
  readonly controlMode: BrowserControlMode;
  /** Rises whenever the user gives the tab back. */
  readonly controlGeneration: number;
  readonly targetKind: 'embedded' | 'popup';
  readonly openerTabId: string | null;
  readonly owner: BrowserSessionActor | null;
  readonly lease: BrowserControlLease | null;
  /** Aborted when control changes, and replaced unless the user has the tab. */
  readonly actions: AbortController;
}

/** How the authority shows and closes the popup of a page. */
export interface NativeTabHandle {
  /** True when it is shown and has the focus. */
  select(): Promise<boolean>;
  close(): void;
  title?(): string;
}

/** The way to the windows' documents. */
export interface BrowserTabLink {
  /** False when there is no document that could have received it. */
  sendTabOp(windowId: number, operation: BrowserTabOpRequest): boolean;
  sendControl(windowId: number, state: BrowserTabControlState): void;
  sendBindings(windowId: number, state: SessionTabBindingsState): void;
  isWindowFocused?(windowId: number): boolean;
}

export type BrowserTabOpError =
  | 'aborted'
  | 'no-such-tab'
  | 'not-authorized'
  | 'control-paused'
  | 'timeout'
  | 'native-operation-failed'
  | 'no-window-renderer'
  | 'refused';
/** `retained`: the agent let go of a tab that is the user's, and it stays open. */
export type BrowserTabOpResult = { ok: true; tabId: string; retained?: true } | { ok: false; error: BrowserTabOpError };

export type BrowserTabOp = { actor?: BrowserSessionActor } & (
  | { op: 'new'; url: string; active?: boolean; sessionId?: string; inTabId?: string }
  | { op: 'select' | 'close'; tabId: string }
);

export interface BrowserTabListing {
  tabId: string;
  url: string;
  title: string;
  openedBy: 'user' | 'agent';
  mode: BrowserControlMode;
  kind: 'embedded' | 'popup';
  /** What the user looks at. */
  active: boolean;
  /** Of the conversation that the tab belongs to, if any. */
  ownerSessionId?: string;
}

/** What the user or a rule has allowed: this document of this tab, under this control. */
export interface BrowserApproval {
  readonly tabId: string;
  readonly origin: string;
  readonly documentId: number;
  readonly controlGeneration: number;
}

/** Under what an action of an agent runs. */
export interface BrowserActionContext {
  readonly tab: BrowserTabRecord;
  /** The tab's action signal when the action began. */
  readonly signal: AbortSignal;
  readonly leaseId?: string;
  /** Of the tool's call. */
  readonly callerSignal?: AbortSignal;
  readonly approval?: BrowserApproval;
  /** Only in tabs that the agent opened: asks for the user's consent to a site, and throws without it. */
  readonly authorizeSite?: (url: string, signal?: AbortSignal) => Promise<void>;
  /** Opens as a tab what a page of the agent wanted to open in a window. */
  readonly openSitePopup?: (url: string) => Promise<void>;
}

/** Input that a page has reported, in the words of the desktop layer. */
export interface BrowserGuestInput {
  readonly type: string;
  readonly x: number;
  readonly y: number;
  readonly button?: number | undefined;
  readonly key?: string | undefined;
  readonly fromAgent: boolean;
}

/** `elsewhere` counts what other pages of the window received meanwhile. */
export interface MouseDelivery {
  readonly pressed: boolean;
  readonly released: boolean;
  readonly elsewhere: number;
}
export interface WheelDelivery {
  readonly started: boolean;
  readonly ended: boolean;
  readonly elsewhere: number;
}
export interface DeliveryWatch<Delivery> {
  readonly delivery: () => Delivery;
  readonly stop: () => void;
}

export interface ConversationSurface {
  readonly kind: 'browser' | 'terminal';
  readonly tabId: string;
}

/** The one authority over all tabs. Tabs are named by their handle, pages by the id of their contents. */
export interface BrowserTabAuthority {
  // Pages and tabs
  /** `independent`: the main process made the page, and no element of the window's document shows it. */
  guestAttached(guest: BrowserGuest, windowId: number, independent?: boolean): void;
  bindTab(windowId: number, request: BrowserBindRequest): BrowserBindResult;
  guestDestroyed(guestId: number): void;
  documentChanged(guestId: number): void;
  navigationStarted(guestId: number, url: string): void;
  metadataChanged(guestId: number): void;
  /** The handle of the new tab, or nothing when the popup has to go. */
  registerPopup(openerGuestId: number, popup: BrowserGuest, native: NativeTabHandle): string | null;
  isLive(tab: BrowserTabRecord): boolean;
  liveTabInWindow(handle: string, windowId: number): BrowserTabRecord | undefined;
  liveRendererTab(windowId: number, rendererTabId: string): BrowserTabRecord | undefined;
  tabOfGuest(guestId: number): BrowserTabRecord | undefined;
  controlState(windowId: number): BrowserTabControlState;
  setActiveSurface(windowId: number, surface: ActiveWorkspaceSurface | null): void;
  releaseWindow(windowId: number): void;

  // Who may act
  /** Throws what to tell the agent. */
  assertActorAccess(tab: BrowserTabRecord, actor: BrowserSessionActor): void;
  acquireControl(tab: BrowserTabRecord, actor: BrowserSessionActor): BrowserControlLease;
  releaseControl(handle: string, leaseId: string): void;
  endTurnControl(sessionId: string, turnId: string, releaseOwnedTabs?: boolean): void;
  /** `handToUser`: what the tab shows is the user's from now on. */
  pauseRecord(tab: BrowserTabRecord, handToUser: boolean): true;
  resumeRecord(tab: BrowserTabRecord | undefined): boolean;
  pausePopup(windowId: number, handle: string): boolean;
  resumePopup(windowId: number, handle: string): boolean;
  /** Asks the window. It never throws. */
  requestTabOp(
    windowId: number,
    request: BrowserTabOp,
    options?: { signal?: AbortSignal | undefined; timeoutMs?: number },
  ): Promise<BrowserTabOpResult>;
  refuseTabOp(windowId: number, requestId: string): void;
  /** The user has opened a link elsewhere: his new tab lies beside that of the page. False when no document heard of it. */
  openBeside(guestId: number, url: string, active: boolean): boolean;
  defaultBrowserTab(
    windowId: number,
    sessionId: string,
    ownerSessionId?: string,
  ): { ok: true; handle: string } | { ok: false; error: string };
  /** Whether the window was told: a page that sleeps draws nothing. */
  setAgentTabAwake(guestId: number, awake: boolean): boolean;
  listTabs(windowId: number): BrowserTabListing[];
  listSessionTabs(windowId: number, actor: BrowserSessionActor, includeDirectChildren?: boolean): BrowserTabListing[];
  grantBrowserPopupAuthority(context: BrowserActionContext): void;
  /** True when the page's agent takes the request: its own window must not open then. */
  offerPopup(guestId: number, url: string, hasBody: boolean): boolean;
  /** Throws when a popup of the page could not open. */
  awaitBrowserPopups(guestId: number, leaseId: string): Promise<void>;

  // Input
  /** Without an event: the user has done something there. Pauses the agent unless the input was its own. */
  userInput(guestId: number, event?: BrowserGuestInput): void;
  watchMouse(guestId: number): DeliveryWatch<MouseDelivery>;
  watchWheel(guestId: number): DeliveryWatch<WheelDelivery>;
  /** Announces the press or release that the agent's debug session sends next. Touches are not told from the user's. */
  armMouse(guestId: number, type: 'mouseDown' | 'mouseUp'): void;
  allowsNativeContextMenu(guestId: number): boolean;

  // Tabs of conversations
  /** The layout as it is to be stored: whose its tabs are says the authority, not the window. */
  prepareLayoutBindings(windowId: number, layout: MainLayout): MainLayout;
  bindingState(windowId: number): SessionTabBindingsState;
  authorizeNativeSurface(windowId: number, rendererTabId: string, requestId?: string): boolean;
  bindConversationSurface(
    sessionId: string,
    target: { windowId: number; surface: ConversationSurface },
  ): { ok: true } | { ok: false; error: 'pane-chat-ended' };
  /** `retire`: the chat has ended for good. Answers the conversation that the tab had. */
  releasePaneConversation(windowId: number, rendererTabId: string, retire?: boolean): string | undefined;
  conversationSurface(windowId: number, sessionId: string): ConversationSurface | undefined;
  paneConversation(windowId: number, rendererTabId: string): string | undefined;
  trackBindingWrite(write: Promise<unknown>): void;
  flushBindingWrites(): Promise<void>;
}
