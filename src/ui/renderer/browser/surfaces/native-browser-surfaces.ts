/*
 * Asks the main process for native pages of agent tabs and keeps the tab registry in step with
 * them. Opening a tab claims it, sends the create request and at once returns navigate and park,
 * whose effects wait for the answer if it is still on its way. The claims connect this with the
 * subscriptions in follow: changes are stored only for claimed tabs, and a pruned tab loses its
 * claim and has its page closed. A created page is entered in the placements, and parking takes it
 * out again.
 */
import type {
  BrowserNativeSurfaceRequest,
  BrowserNativeSurfaceState,
} from '../../../../shared/browser-native-surface.ts';
import type { QorApi } from '../../qor-api.ts';
import type { BrowserTabRegistry, WebSurfaceEntry } from '../tabs/browser-tab-registry.ts';
import type { NativePlacement, SurfacePlacements } from './surface-placements.ts';

type SurfaceApi = Pick<QorApi['browserTabs'], 'nativeSurface' | 'onNativeSurfaceChanged'>;

interface NativeSurfaceNeeds {
  api: SurfaceApi;
  registry: BrowserTabRegistry;
  placements: Pick<SurfacePlacements, 'natives'>;
}

/** True when it was done. */
export const requestNativeSurface = (api: SurfaceApi, request: BrowserNativeSurfaceRequest): Promise<boolean> =>
  api.nativeSurface(request).then(
    ({ ok }) => ok,
    () => false,
  );

export interface OpenNativeSurface {
  navigate(url: string): void;
  /** Hides the page, which goes on working until its tab is closed. */
  park(): void;
}

// The pages that the main process makes for tabs of agents. The window asks for them, says where they lie, and closes them
// with their tabs.
export class NativeBrowserSurfaces {
  readonly #needs: NativeSurfaceNeeds;
  /** By tab: whoever asked last for its page decides about it. */
  readonly #claims = new Map<string, object>();

  constructor(needs: NativeSurfaceNeeds) {
    this.#needs = needs;
  }

  follow = (): (() => void) => {
    const { api, registry } = this.#needs;
    const stops = [
      api.onNativeSurfaceChanged(({ tabId, surface }) => {
        // Without this check a late message could put back the handle of a tab that was already
        // pruned.
        if (this.#claims.has(tabId)) this.#store(tabId, surface);
      }),
      registry.onPruned((tabId) => {
        // delete returns false for a tab that was not claimed, which is then left alone. The
        // handle is read before it is dropped, because closing needs its state.
        if (!this.#claims.delete(tabId)) return;
        const handle = registry.handle(tabId);
        if (handle?.kind !== 'native') return;
        registry.dropHandle(tabId);
        this.#close(handle.state);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
      this.#claims.clear();
    };
  };

  open({ tabId, url: firstUrl, bindRequestId }: WebSurfaceEntry): OpenNativeSurface {
    const { api, registry, placements } = this.#needs;
    // An empty object used for its identity. A later open of the same tab replaces it in the map,
    // and the earlier call can tell that it no longer decides.
    const claim = {};
    const request = (wanted: BrowserNativeSurfaceRequest) => requestNativeSurface(api, wanted);
    // Sent without bounds, which is how a parked page is hidden.
    const present = ({ webContentsId, epoch }: BrowserNativeSurfaceState, sequence: number) =>
      void request({ action: 'present', tabId, webContentsId, epoch, sequence, bounds: null });
    let wantedUrl = firstUrl;
    let shownUrl = firstUrl;
    let placement: NativePlacement | undefined;
    let isParked = false;

    // wantedUrl is the address last asked for and shownUrl the one last sent. Before there is a
    // placement a call sends nothing, and create calls this again once the page exists.
    const navigate = () => {
      if (!placement || wantedUrl === shownUrl) return;
      shownUrl = wantedUrl;
      const { webContentsId } = placement.surface;
      void request({ action: 'navigate', tabId, webContentsId, url: wantedUrl });
    };
    const create = async () => {
      const answer = await api.nativeSurface({
        action: 'create',
        tabId,
        ...(bindRequestId && { requestId: bindRequestId }),
      });
      const surface = answer.ok ? answer.surface : null;
      if (!answer.ok || !surface) return this.#release(tabId, claim);
      // Looked up after the wait, since the tab may have been closed or given another host in the
      // meantime.
      const isWanted = registry.getSurfaces().some((entry) => entry.tabId === tabId && entry.host === 'native');
      // A page that is no longer wanted is closed unless a newer claim exists. A missing claim
      // counts as this call's own: pruning removed it before there was a handle to close, so the
      // page has to be closed here.
      if (this.#claims.get(tabId) === claim && isWanted) this.#store(tabId, surface);
      else if (!isWanted && (this.#claims.get(tabId) ?? claim) === claim) {
        this.#claims.delete(tabId);
        this.#close(surface);
        return undefined;
      }
      // park was called before the answer came. No placement is entered, and the page is hidden
      // with number 1, the one after a new placement's 0.
      if (isParked) return present(surface, 1);
      placement = { surface, sequence: 0, requestedKey: '', request };
      placements.natives.set(tabId, placement);
      // Both addresses start equal, so nothing would be sent. Taking over the page's own address,
      // perhaps about:blank, makes the next call send the wanted one.
      if (answer.initialNavigation && !bindRequestId) shownUrl = surface.url;
      navigate();
      return registry.scheduleSurfaceSync();
    };

    this.#claims.set(tabId, claim);
    // A rejected request is not caught inside create, so the claim is given up here just as after
    // a refusal.
    create().catch((error: unknown) => {
      this.#release(tabId, claim);
      console.warn('Native browser creation failed.', error);
    });
    return {
      navigate(url) {
        wantedUrl = url;
        navigate();
      },
      park() {
        // Set before the check below, so that a create still under way sees it.
        isParked = true;
        if (!placement) return;
        // A later open may have entered its own placement for this tab, and that one must stay.
        if (placements.natives.get(tabId) === placement) placements.natives.delete(tabId);
        registry.scheduleSurfaceSync();
        present(placement.surface, placement.sequence + 1);
      },
    };
  }

  /**
   * Gives up the claim only while it is still the caller's, so a late failure does not take the
   * tab from a newer opener.
   */
  #release(tabId: string, claim: object): void {
    if (this.#claims.get(tabId) === claim) this.#claims.delete(tabId);
  }

  /**
   * States come from create answers and from change messages, which may overtake each other. With
   * revision 5 known, a state of revision 4 is dropped, while an equal one is stored again. A null
   * state removes the handle.
   */
  #store(tabId: string, state: BrowserNativeSurfaceState | null): void {
    const { registry } = this.#needs;
    if (!state) return registry.dropHandle(tabId);
    const known = registry.handle(tabId);
    if (known?.kind === 'native' && known.state.revision > state.revision) return;
    registry.setHandle(tabId, { kind: 'native', state });
    registry.describePage(tabId, {
      url: state.url === 'about:blank' ? undefined : state.url, // a new page, on its way to the first address
      title: state.title || undefined,
      faviconDataUrl: state.favicon ?? undefined,
    });
  }

  #close({ tabId, webContentsId }: BrowserNativeSurfaceState): void {
    void requestNativeSurface(this.#needs.api, { action: 'close', tabId, webContentsId });
  }
}
