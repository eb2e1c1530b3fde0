/*
 * Keeps one side panel store for each pane of the window's layout. Each layout change is compared
 * with the stores at hand: those of vanished panes are unregistered and dropped, new panes get
 * one, and then all learn whether their panel is open. Subscribers are told only when the set of
 * stores changes; changes inside a store come from that store.
 */
import { Emitter } from '../../../shared/event.ts';
import type { SidePanels } from '../chat/pane/documents/side-panel-of-pane.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { SidePanelStore } from './side-panel-store.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    sidePanels: PaneSidePanels;
    /** Opens a side chat beside the conversation that it belongs to. */
    sideChats: { open: (originSessionId: string, sessionId: string) => void };
  }
}

type Needs = Pick<
  WindowServices,
  'paneLayout' | 'sideTabSinks' | 'layoutKeeper' | 'chatGroups' | 'conversationActions'
>;

interface Panel {
  store: SidePanelStore;
  unregister: () => void;
}

/** The panels of all panes. One goes with its pane, whose id a later pane may get. */
export class PaneSidePanels implements SidePanels {
  readonly #needs: Needs;
  readonly #panels = new Map<string, Panel>();
  readonly #changed = new Emitter<void>();

  readonly subscribe = this.#changed.event;
  readonly get = (paneId: string): SidePanelStore | undefined => this.#panels.get(paneId)?.store;

  constructor(needs: Needs) {
    this.#needs = needs;
    // Needs #needs to be set. Only panes present at this first pass get their saved tabs back; a
    // pane added later starts empty, even under an id used before.
    this.#follow(true);
    needs.paneLayout.subscribe(() => this.#follow(false));
  }

  openSideChat = async (originSessionId: string, sessionId: string): Promise<void> => {
    const { chatGroups, conversationActions, paneLayout } = this.#needs;
    // A function, because the conversation may gain a tile during the await below and has to be
    // looked up again.
    const holder = () => chatGroups.readTiles().find((tile) => tile.sessionId === originSessionId)?.chatGroupId;
    if (!holder() && !(await conversationActions.open(originSessionId))) return;
    // If the opened conversation still has no tile, the focused pane takes the side chat.
    const paneId = holder() ?? paneLayout.getSnapshot().focusedId;
    paneLayout.focus(paneId);
    this.get(paneId)?.openSideChat(sessionId);
  };

  #follow(isStart: boolean): void {
    const { paneLayout, sideTabSinks, layoutKeeper } = this.#needs;
    const { groups, panelOpenIds } = paneLayout.getSnapshot();
    const ids = groups.map(({ id }) => id);
    const gone = [...this.#panels.keys()].filter((id) => !ids.includes(id));
    for (const id of gone) {
      this.#panels.get(id)!.unregister();
      this.#panels.delete(id);
    }
    const added = ids.filter((id) => !this.#panels.has(id));
    for (const id of added) {
      const store = new SidePanelStore({
        // The request goes to the layout, and the result returns through panelOpenIds and
        // noteOpen, so the layout decides what counts as open.
        setOpen: (open) => paneLayout.setPanelOpen(id, open),
        onTabsChanged: sideTabSinks.changed,
        ...(isStart && { restored: layoutKeeper.sideTabsOf(id) }),
      });
      this.#panels.set(id, { store, unregister: sideTabSinks.register(id, store.sink) });
    }
    // Runs on each layout change; noteOpen ignores a value that it already has.
    for (const [id, { store }] of this.#panels) store.noteOpen(panelOpenIds.has(id));
    if (gone.length + added.length > 0) this.#changed.fire();
    if (gone.length > 0) sideTabSinks.changed(); // their terminals end
  }
}
