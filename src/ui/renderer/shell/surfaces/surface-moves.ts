/*
 * Hands a running terminal or web page from one owner to another under the same tab id: the main
 * area's surfaces on one side, the side-panel sink of a pane on the other. Both directions do
 * their release and adoption inside one `#holding` call and touch the layout only when that call
 * reports a move. `paneToSide` merely looks up which tab a pane shows and then takes the
 * `tabToSide` path. Nothing about the tabs is stored here, so each call reads the current state
 * from the objects it was given.
 */
import type { BrowserTabRegistry } from './browser-tab-registry.ts';
import type { MainSurfaceKind, MainSurfaces } from './main-surfaces.ts';
import type { PaneContent, PaneLayout } from '../panes/pane-layout.ts';
import type { PaneTarget } from '../panes/pane-tree.ts';
import type { SideTabSink, SideTabSinks } from './side-tab-sinks.ts';

// Terminals and web pages move between the main area and the side panels of the chats, alive.

export const surfaceView = (kind: MainSurfaceKind): string => (kind === 'browser' ? 'web' : kind);

const isMovable = (kind: string): kind is 'terminal' | 'browser' => kind === 'terminal' || kind === 'browser';

/**
 * Both callers run this before they release anything, so a refused kind stays with its present
 * owner.
 */
function requireMovable(kind: string): asserts kind is 'terminal' | 'browser' {
  if (!isMovable(kind)) throw new Error(`surface-not-movable:${kind}`);
}

/**
 * Where a tab is dropped: `target` is either 'center', which replaces the content of `paneId`, or
 * one of its edges.
 */
export interface Placement {
  paneId: string;
  target: PaneTarget;
}

interface SurfaceMovesNeeds {
  surfaces: MainSurfaces;
  layout: PaneLayout;
  sinks: Pick<SideTabSinks, 'get'>;
  pages: BrowserTabRegistry | undefined;
  /** The project of the conversation that the pane shows. */
  projectRootOf: (paneId: string) => string | undefined;
  /** The tab belongs to a conversation without an open project, and stays where it is. */
  onProjectNotOpen: () => void;
}

export class SurfaceMoves {
  readonly #needs: SurfaceMovesNeeds;

  constructor(needs: SurfaceMovesNeeds) {
    this.#needs = needs;
  }

  tabToSide = (tabId: string, paneId: string): void => {
    const { surfaces, layout } = this.#needs;
    const sink = this.#sinkOf(paneId);
    // When the panel can activate the tab itself, focusing the pane is enough, and no owner
    // changes.
    if (sink.activate(tabId)) {
      layout.focus(paneId);
      return;
    }
    // Undefined here means that the main area does not have the tab; the search then goes on in
    // the other panels.
    const surface = surfaces.get(tabId);
    if (surface) requireMovable(surface.kind);
    const moved = this.#holding(tabId, () => {
      const released = surface ? surfaces.release(tabId) : this.#releaseFromOtherPanel(tabId, paneId);
      if (!released) return false;
      const { kind, ordinal } = released;
      // The address is read after the release, which works because the hold on the page is still
      // in force.
      sink.adopt({ id: tabId, kind, ordinal }, this.#addressOf(tabId, kind));
      return true;
    });
    if (!moved) return;
    // Runs only after the panel has adopted the tab; a failed move leaves the layout as it was.
    layout.leaveSurface(tabId);
    sink.open();
    layout.focus(paneId);
  };

  tabToMain = (paneId: string, tabId: string, placement?: Placement): void => {
    const { surfaces, projectRootOf, onProjectNotOpen } = this.#needs;
    const sink = this.#sinkOf(paneId);
    const tab = sink.snapshot().find((other) => other.tabId === tabId);
    if (!tab) return;
    const { kind } = tab;
    requireMovable(kind);
    // Checked before the release, so that without a project the tab is still in its panel.
    const projectRoot = projectRootOf(paneId);
    if (!projectRoot) {
      onProjectNotOpen();
      return;
    }
    const moved = this.#holding(tabId, () => {
      const released = sink.release(tabId);
      if (!released) return false;
      const { ordinal } = released;
      surfaces.adopt({ tabId, kind, ordinal, url: this.#addressOf(tabId, kind), cwd: tab.cwd, projectRoot });
      return true;
    });
    if (moved) this.#show(paneId, { view: surfaceView(kind), surface: tabId }, placement);
  };

  /**
   * A surface that cannot move ends this quietly instead of throwing. A tab id that the main area
   * does not know is still passed on, since another panel may have it.
   */
  paneToSide = (paneId: string, targetPaneId = paneId): void => {
    const { surfaces, layout } = this.#needs;
    const { surface: tabId } = layout.contentOf(paneId);
    const surface = tabId === undefined ? undefined : surfaces.get(tabId);
    if (tabId === undefined || (surface && !isMovable(surface.kind))) return;
    this.tabToSide(tabId, targetPaneId);
  };

  #show(paneId: string, content: PaneContent, placement: Placement | undefined): void {
    const { layout } = this.#needs;
    if (!placement) {
      const beside = layout.getSnapshot().canSplit && layout.splitFits(paneId, 'row');
      // Without a drop target the tab opens to the right of the pane if a split is possible and
      // fits; otherwise it takes the pane over.
      if (!beside || !layout.placeOnEdge(paneId, 'right', content)) layout.setPaneContent(paneId, content);
      return;
    }
    const { target } = placement;
    // An edge that refuses the content falls back to replacing the content of the same pane.
    if (target !== 'center' && layout.placeOnEdge(placement.paneId, target, content)) return;
    layout.setPaneContent(placement.paneId, content);
    layout.focus(placement.paneId);
  }

  #sinkOf(paneId: string): SideTabSink {
    const sink = this.#needs.sinks.get(paneId);
    if (!sink) throw new Error(`side-tabs-sink-missing:${paneId}`);
    return sink;
  }

  #releaseFromOtherPanel(tabId: string, paneId: string) {
    const { layout, sinks } = this.#needs;
    const others = layout.getSnapshot().groups.filter(({ id }) => id !== paneId);
    const owner = others
      .map(({ id }) => sinks.get(id))
      .find((sink) => sink?.snapshot().some((tab) => tab.tabId === tabId));
    return owner?.release(tabId);
  }

  #addressOf(tabId: string, kind: string): string | null {
    return kind === 'browser' ? (this.#needs.pages?.currentUrl(tabId) ?? null) : null;
  }

  // Between the two owners nobody would hold the page, and it would be closed.
  #holding<T>(tabId: string, move: () => T): T {
    const { pages } = this.#needs;
    // A new object for each move keeps the holds of overlapping moves apart.
    const owner = {};
    // Only ids of the form 'browser:…' name pages; for a terminal the list of held tabs is empty.
    pages?.holdTabs(owner, tabId.startsWith('browser:') ? [tabId] : []);
    try {
      return move();
    } finally {
      // Also runs when the move throws, so that a page is not held for good.
      pages?.releaseOwner(owner);
    }
  }
}
