import type { ActiveWorkspaceSurface } from '../../../../shared/browser-surface.ts';
import type { WindowServices } from '../../shell/window-services.ts';

type Services = Pick<WindowServices, 'paneLayout' | 'mainSurfaces' | 'sidePanels'>;

// An agent that names no tab means the page or terminal that the user looks at. Of several in view that is the one where
// the user is, else the one that came last, such as a tab that an agent has just shown.
export class ActiveSurface {
  readonly #services: Services;
  readonly #tell: (shown: ActiveWorkspaceSurface | null) => void;
  #inView: readonly ActiveWorkspaceSurface[] = [];
  /** Before the first look the host may still know of an earlier document. */
  #shown: ActiveWorkspaceSurface | null | undefined;

  constructor(services: Services, tell: (shown: ActiveWorkspaceSurface | null) => void) {
    this.#services = services;
    this.#tell = tell;
    const { paneLayout, mainSurfaces, sidePanels } = services;
    paneLayout.subscribe(this.#look);
    mainSurfaces.subscribe(this.#look);
    const followed = new WeakSet<object>();
    const followPanels = () => {
      for (const { id } of paneLayout.getSnapshot().groups) {
        const panel = sidePanels.get(id);
        if (!panel || followed.has(panel)) continue;
        followed.add(panel);
        panel.subscribe(this.#look);
      }
      this.#look();
    };
    sidePanels.subscribe(followPanels);
    followPanels();
  }

  readonly #look = (): void => {
    const { focusedId, panes } = this.#services.paneLayout.getSnapshot();
    const inView = panes.flatMap(({ id, hidden }) => (hidden ? [] : this.#inPane(id)));
    const isIn = (list: readonly ActiveWorkspaceSurface[], { tabId }: ActiveWorkspaceSurface) =>
      list.some((other) => other.tabId === tabId);
    const focused = this.#ofPane(focusedId);
    const came = inView.find((surface) => !isIn(this.#inView, surface));
    const stays = this.#shown && isIn(inView, this.#shown) ? this.#shown : undefined;
    const shown = focused ?? came ?? stays ?? inView[0] ?? null;
    this.#inView = inView;
    if (this.#shown !== undefined && shown?.tabId === this.#shown?.tabId) return;
    this.#shown = shown;
    this.#tell(shown);
  };

  #inPane(paneId: string): ActiveWorkspaceSurface[] {
    const own = this.#ofPane(paneId);
    if (own) return [own];
    const { panelVisible, tabs = [], activeTabId } = this.#services.sidePanels.get(paneId)?.getSnapshot() ?? {};
    const tab = panelVisible && tabs.find(({ id }) => id === activeTabId);
    return tab && (tab.kind === 'browser' || tab.kind === 'terminal') ? [{ kind: tab.kind, tabId: tab.id }] : [];
  }

  #ofPane(paneId: string): ActiveWorkspaceSurface | undefined {
    const { surface: tabId = '' } = this.#services.paneLayout.contentOf(paneId);
    const kind = this.#services.mainSurfaces.get(tabId)?.kind;
    return kind === 'browser' || kind === 'terminal' ? { kind, tabId } : undefined;
  }
}
