import type { ConversationSurface, BrowserSessionActor } from '../contracts.ts';
import {
  BrowserControlChange,
  type BrowserControlLease,
  type BrowserControlMode,
  type BrowserGuest,
  type BrowserTabRecord,
} from '../contracts.ts';

/** Every table by tabs of windows has this key. */
export const windowTabKey = (windowId: number, rendererTabId: string): string => `${windowId}\0${rendererTabId}`;

/** What ties a page or terminal of a window to conversations. It outlives the tab's pages, and the program. */
export interface WorkspaceTabBinding {
  readonly windowId: number;
  readonly surface: ConversationSurface;
  owner: BrowserSessionActor | null;
  paneSessionId?: string;
  /** The window does not show it any more, and its chat still has it. */
  closed?: true;
}

export interface NewTab {
  readonly handle: string;
  readonly windowId: number;
  readonly guest: BrowserGuest | null;
  /** Of a tab in the window's document. */
  readonly binding?: WorkspaceTabBinding;
  /** Of a popup. */
  readonly opener?: { readonly tabId: string; readonly owner: BrowserSessionActor | null };
}

export class TabRecord implements BrowserTabRecord {
  readonly handle: string;
  readonly windowId: number;
  readonly rendererTabId: string | null;
  readonly openerTabId: string | null;
  guest: BrowserGuest | null;
  opener: 'user' | 'agent' = 'user';
  documentId = 1;
  agentOrigin: string | null = null;
  controlMode: BrowserControlMode;
  controlGeneration = 1;
  lease: BrowserControlLease | null = null;
  actions = new AbortController();
  readonly binding: WorkspaceTabBinding | undefined;
  readonly #ties: Pick<WorkspaceTabBinding, 'owner'>;

  constructor({ handle, windowId, guest, binding, opener }: NewTab) {
    this.handle = handle;
    this.windowId = windowId;
    this.guest = guest;
    this.rendererTabId = binding?.surface.tabId ?? null;
    this.openerTabId = opener?.tabId ?? null;
    this.binding = binding;
    this.#ties = binding ?? { owner: opener?.owner ?? null };
    // The agent of a restored tab asks before it goes on.
    this.controlMode = binding?.owner ? 'human-paused' : 'human';
  }

  get targetKind(): 'embedded' | 'popup' {
    return this.rendererTabId === null ? 'popup' : 'embedded';
  }

  /** Kept with the window's layout, so that the tab is still the conversation's after a restart. */
  get owner(): BrowserSessionActor | null {
    return this.#ties.owner;
  }

  set owner(owner: BrowserSessionActor | null) {
    this.#ties.owner = owner;
  }

  get key(): string | undefined {
    return this.rendererTabId === null ? undefined : windowTabKey(this.windowId, this.rendererTabId);
  }

  get isLive(): boolean {
    return this.guest !== null && !this.guest.destroyed;
  }

  /** Ends what agents do here. While the user has the tab, nothing new begins either. */
  renewActions(reason: string): void {
    this.actions.abort(new BrowserControlChange(reason));
    if (this.controlMode !== 'human-paused') this.actions = new AbortController();
  }
}
