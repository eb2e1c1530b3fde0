/*
 * Carries out what the main process asks of the browser tabs and publishes who controls them.
 * Views register as hosts, and each request goes to the first host that fits, or to the registry
 * for waking and sleeping. Listening to the main process begins with the first host and ends with
 * the last. A request that cannot be performed is refused, so that the main process gets an
 * answer.
 */
import type { BrowserTabControlState, BrowserTabOpRequest } from '../../../../shared/browser-surface.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { QorApi } from '../../qor-api.ts';
import type { BrowserTabRegistry } from './browser-tab-registry.ts';
import { isElementVisible } from './element-visibility.ts';
import { RecentFocus } from './recent-focus.ts';

/** A view that has tabs of its own. */
export interface BrowserTabHost {
  hasTab: (tabId: string) => boolean;
  selectTab: (tabId: string) => void;
  closeTab: (tabId: string) => void;
  /** The conversation beside which it shows its tabs. */
  sessionId: () => string | undefined;
  openAgentTab?: (url: string, requestId: string, active: boolean, ownerSessionId: string) => void;
  /** For the user, who has opened a link of the page in another tab. */
  openBeside?: (besideTabId: string, url: string, active: boolean) => void;
  /** True when the page is on its way into a tab that is there. */
  loadAgentTab?: (inTabId: string, url: string, requestId: string) => boolean;
}

export interface BrowserControl {
  readonly state: BrowserTabControlState;
  /** The main process did not say who controls the tabs. */
  readonly isUnavailable: boolean;
}

type TabsApi = Pick<QorApi['browserTabs'], 'onTabOp' | 'onControl' | 'getState' | 'refuseTabOp'>;

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    browserTabHosts: BrowserTabHosts;
  }
}

const NO_CONTROL: BrowserControl = Object.freeze({ state: { revision: 0, tabs: [] }, isUnavailable: false });

// What the main process asks of the tabs of this window, and who controls them: agents open, choose and close tabs by way of
// the views that show them.
export class BrowserTabHosts {
  readonly #api: TabsApi;
  readonly #registry: BrowserTabRegistry;
  readonly #changed = new Emitter<void>();
  #hosts: readonly BrowserTabHost[] = [];
  /**
   * Present exactly while at least one host is registered.
   */
  #installed: { recentFocus: RecentFocus; end: () => void } | undefined;
  #control = NO_CONTROL;

  readonly subscribe = this.#changed.event;
  readonly getControl = (): BrowserControl => this.#control;

  constructor(api: TabsApi, registry: BrowserTabRegistry) {
    this.#api = api;
    this.#registry = registry;
  }

  registerBrowserTabHost = (host: BrowserTabHost): (() => void) => {
    this.#hosts = [...this.#hosts, host];
    this.#installed ??= this.#install();
    return () => {
      this.#hosts = this.#hosts.filter((other) => other !== host);
      // Other hosts still need the listeners. The second check makes a repeated call of this
      // function harmless once all has ended.
      if (this.#hosts.length > 0 || !this.#installed) return;
      this.#installed.end();
      this.#installed = undefined;
      // Back to revision 0, so that a later installation is not held to the revision that this one
      // had reached.
      this.#setControl(NO_CONTROL);
    };
  };

  #install() {
    const recentFocus = new RecentFocus();
    let isCurrent = true;
    const take = (state: BrowserTabControlState) => {
      // The pushed states and the answer to getState can arrive in either order. If revision 4 was
      // pushed first, an answer with revision 3 is dropped; an equal revision is taken and clears
      // isUnavailable.
      if (isCurrent && state.revision >= this.#control.state.revision)
        this.#setControl({ state, isUnavailable: false });
    };
    const stops = [this.#api.onTabOp(this.handleBrowserTabOp), this.#api.onControl(take), recentFocus.attach()];
    this.#api.getState().then(take, (error: unknown) => {
      if (!isCurrent) return;
      console.warn('[qor] it is not known who controls the browser tabs:', error);
      // Keeps the last known state and only marks it; the next state that is taken removes the
      // mark.
      this.#setControl({ ...this.#control, isUnavailable: true });
    });
    const end = () => {
      // The promise of getState cannot be cancelled, so this flag makes its late result count for
      // nothing.
      isCurrent = false;
      for (const stop of stops) stop();
    };
    return { recentFocus, end };
  }

  handleBrowserTabOp = (request: BrowserTabOpRequest): void => {
    if (this.#perform(request)) return; // the main process learns of it by its effect
    this.#api.refuseTabOp(request.requestId).catch((error: unknown) => {
      console.warn('[qor] a browser tab could not be answered for:', error);
    });
  };

  /** False when it was refused. */
  #perform(request: BrowserTabOpRequest): boolean {
    switch (request.op) {
      case 'new':
        return this.#open(request);
      case 'select':
        // Without a host for the tab nothing happens, yet the request counts as performed and no
        // refusal is sent.
        this.#hostOf(request.tabId)?.selectTab(request.tabId);
        return true;
      case 'close':
        this.#hostOf(request.tabId)?.closeTab(request.tabId);
        return true;
      case 'wake':
      case 'sleep':
        this.#registry.setAwake(request.tabId, request.op === 'wake');
        return true;
      case 'restore-focus':
        this.#restoreFocus(request.tabId);
        return true;
    }
  }

  #open(request: BrowserTabOpRequest & { op: 'new' }): boolean {
    const { url, requestId, active, sessionId, ownerSessionId, inTabId, besideTabId } = request;
    // Comes first because such a request is the user's own: it needs neither a conversation nor an
    // answer under its request id.
    if (besideTabId !== undefined) {
      this.#hostOf(besideTabId)?.openBeside?.(besideTabId, url, active);
      return true;
    }
    if (inTabId !== undefined) {
      const host = this.#hosts.find((other) => other.loadAgentTab && other.hasTab(inTabId));
      // Anything but true, including no host with that tab, leads to a refusal.
      return host?.loadAgentTab?.(inTabId, url, requestId) === true;
    }
    // Checked only here, since the two cases above do not use the owner.
    if (ownerSessionId === undefined)
      throw new Error(`browser-tab-op-unowned: new tab ${requestId} names no conversation`);
    // The host is chosen by sessionId, the conversation it shows; ownerSessionId is merely passed
    // on and may differ.
    const host = this.#hosts.find((other) => other.openAgentTab && other.sessionId() === sessionId);
    host?.openAgentTab?.(url, requestId, active, ownerSessionId);
    return true;
  }

  #restoreFocus(tabId: string): void {
    const guest = this.#registry.guest(tabId);
    const slot = this.#registry.slot(tabId);
    // The focus counts as back only if the page has it and its slot can be seen. The slot is what
    // is checked, since the page itself lies in a separate layer.
    const isBack = guest !== undefined && document.activeElement === guest && slot && isElementVisible(slot);
    if (!isBack) this.#installed?.recentFocus.restore(guest);
  }

  /**
   * If several hosts have the tab, the one registered first is taken.
   */
  #hostOf = (tabId: string) => this.#hosts.find((host) => host.hasTab(tabId));

  #setControl(control: BrowserControl): void {
    // Stored before the event fires, so that listeners who call getControl read the new value.
    this.#control = control;
    this.#changed.fire();
  }
}
