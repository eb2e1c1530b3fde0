/*
 * Keeps the list of surfaces in the main area, numbers them and remembers the latest closed ones.
 * Changes to the list go through `#replace`, which swaps in a new array, tells the page registry
 * which pages are held here, and then fires the emitter that `useMainSurfaces` listens to. A
 * surface leaves through `release` when it moves elsewhere, or through `close`, which also keeps
 * what is needed to open it again.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import type { BrowserTabRegistry } from './browser-tab-registry.ts';
import { allocateTabId, type TerminalNumbers, terminalNumbers } from './tab-ids.ts';
import { useWindowService } from '../window-services.ts';

export type MainSurfaceKind = 'browser' | 'terminal' | 'folder';

export interface FolderLocation {
  path: string;
  selection: string | null;
}

export interface MainSurface {
  tabId: string;
  kind: MainSurfaceKind;
  /** The number behind the name of its kind: "Terminal 2". */
  ordinal: number;
  url: string | null;
  cwd: string | null;
  projectRoot: string;
  folder?: FolderLocation;
  /** The agent's request that loaded the page into a blank surface. */
  agentRequestId?: string;
}

/**
 * Has no tab id, ordinal or folder location, so reopening makes a new surface with a new id.
 */
export type ClosedSurface = Pick<MainSurface, 'kind' | 'url' | 'cwd' | 'projectRoot'>;

interface Places {
  url?: string | null;
  cwd?: string | null;
  projectRoot: string;
}

const MAX_CLOSED = 10;

declare module '../window-services.ts' {
  interface WindowServices {
    mainSurfaces: MainSurfaces;
  }
}

// The terminals, web pages and folders that are open in the main area. Those in the side panel of a chat belong to it.
export class MainSurfaces {
  readonly #changed = new Emitter<void>();
  readonly #pages: BrowserTabRegistry | undefined;
  /**
   * Terminal numbers come from a numberer that is shared by default, whereas pages and folders are
   * counted in this instance.
   */
  readonly #terminals: Pick<TerminalNumbers, 'numberOf'>;
  readonly #nextOrdinal = { browser: 1, folder: 1 };
  #surfaces: readonly MainSurface[] = [];
  #closed: readonly ClosedSurface[] = [];
  /**
   * The joined ids of the pages last reported, so that changes to terminals, folders or addresses
   * do not call the registry again.
   */
  #heldPages = '';

  readonly subscribe = this.#changed.event;

  constructor(pages?: BrowserTabRegistry, terminals: Pick<TerminalNumbers, 'numberOf'> = terminalNumbers) {
    this.#pages = pages;
    this.#terminals = terminals;
  }

  readonly getSnapshot = (): readonly MainSurface[] => this.#surfaces;

  get = (tabId: string): MainSurface | undefined => this.#surfaces.find((surface) => surface.tabId === tabId);

  create = (kind: MainSurfaceKind, { url = null, cwd = null, projectRoot }: Places): MainSurface => {
    const tabId = allocateTabId(kind);
    const ordinal = kind === 'terminal' ? this.#terminals.numberOf(tabId) : this.#nextOrdinal[kind]++;
    const surface = { tabId, kind, ordinal, url, cwd, projectRoot };
    this.#replace([...this.#surfaces, surface]);
    return surface;
  };

  /** Takes in a surface that was open elsewhere, or in an earlier run. */
  adopt = (surface: MainSurface): void => {
    const { tabId, kind, ordinal } = surface;
    // A known id is ignored, so adopting twice neither doubles the surface nor overwrites its
    // state.
    if (this.get(tabId)) return;
    if (kind === 'terminal') {
      this.#replace([...this.#surfaces, { ...surface, ordinal: this.#terminals.numberOf(tabId, ordinal) }]);
      return;
    }
    // The counter only moves up: with 3 as the next number, adopting 7 makes it 8, while adopting
    // 2 leaves it at 3.
    this.#nextOrdinal[kind] = Math.max(this.#nextOrdinal[kind], ordinal + 1);
    this.#replace([...this.#surfaces, surface]);
  };

  /** Lets a surface go that moves elsewhere. */
  release = (tabId: string): MainSurface | undefined => {
    const surface = this.get(tabId);
    if (surface) this.#replace(this.#surfaces.filter((other) => other !== surface));
    return surface;
  };

  close = (tabId: string): MainSurface | undefined => {
    const address = this.#pages?.currentUrl(tabId); // known only while the page is held
    const surface = this.release(tabId);
    if (!surface) return undefined;
    const { kind, url, cwd, projectRoot } = surface;
    // For a page the live address wins, and the stored one is used when the registry has none.
    const last = { kind, url: kind === 'browser' ? (address ?? url) : url, cwd, projectRoot };
    // The newest stands first, so cutting at the limit drops the oldest.
    this.#closed = [last, ...this.#closed].slice(0, MAX_CLOSED);
    return surface;
  };

  takeLastClosed = (): ClosedSurface | undefined => {
    // On an empty list `last` is undefined and the list stays empty.
    const [last, ...rest] = this.#closed;
    this.#closed = rest;
    return last;
  };

  setUrl = (tabId: string, url: string | null): void => this.#update(tabId, { url });
  setCwd = (tabId: string, cwd: string | null): void => this.#update(tabId, { cwd });

  /** An agent may load a page only where the user has none. */
  loadAgent = (tabId: string, url: string, agentRequestId: string): boolean => {
    const surface = this.get(tabId);
    // An unknown id fails the first check too, as its kind is undefined. A successful load sets
    // the address, so a second one is refused.
    if (surface?.kind !== 'browser' || surface.url !== null) return false;
    this.#update(tabId, { url, agentRequestId });
    return true;
  };

  setProjectRoot = (tabId: string, projectRoot: string): void => {
    // Throws for an unknown id, whereas `setUrl` and `setCwd` pass over it in silence.
    if (!this.get(tabId)) throw new Error(`surface-unknown: ${tabId} is not in the main area`);
    this.#update(tabId, { projectRoot });
  };

  setFolderLocation = (tabId: string, { path, selection }: FolderLocation): void => {
    const surface = this.get(tabId);
    if (surface?.kind !== 'folder') return;
    // `#update` compares with `===`, and the new folder object built below would never be equal,
    // so the fields are compared here.
    if (surface.folder?.path === path && surface.folder.selection === selection) return;
    this.#update(tabId, { folder: { path, selection } });
  };

  #update(tabId: string, change: Partial<MainSurface>): void {
    const surface = this.get(tabId);
    if (!surface) return;
    // When nothing differs the array keeps its identity and nobody is notified, which spares a
    // render.
    if (Object.entries(change).every(([key, value]) => surface[key as keyof MainSurface] === value)) return;
    this.#replace(this.#surfaces.map((other) => (other === surface ? { ...surface, ...change } : other)));
  }

  #replace(surfaces: readonly MainSurface[]): void {
    // Set before the registry and the listeners are called, so that either of them would read the
    // new list.
    this.#surfaces = surfaces;
    const pages = surfaces.filter(({ kind }) => kind === 'browser').map(({ tabId }) => tabId);
    if (pages.join() !== this.#heldPages) {
      this.#heldPages = pages.join();
      // Passes the whole list of pages, not the difference. `this` is the owner, and disposing
      // must use the same one to let the pages go.
      this.#pages?.holdTabs(this, pages);
    }
    this.#changed.fire();
  }

  [Symbol.dispose](): void {
    this.#pages?.releaseOwner(this);
  }
}

export function useMainSurfaces(): readonly MainSurface[] {
  const surfaces = useWindowService('mainSurfaces');
  return useSyncExternalStore(surfaces.subscribe, surfaces.getSnapshot);
}
