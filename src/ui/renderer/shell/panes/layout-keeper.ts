/*
 * Turns the saved arrangement of the window into pane contents and surfaces at the start, and
 * gathers the live state back into one record to be saved. The keeper listens to the pane layout,
 * the surfaces, the side tabs and page navigation, and an event from them only arms a timer. When
 * it fires, the whole arrangement is collected anew, compared as text with the last one written,
 * checked by the parser and handed to `save`.
 */
import { MAIN_CHAT_GROUP_ID, MAX_PANES } from '../../../../contract/app-contract.ts';
import {
  type MainLayout,
  type MainSurfaceRecord,
  parseMainLayout,
  type SideTabRecord,
} from '../../../../shared/main-layout.ts';
import { isSurfaceViewKey, parseViewKey, pluginViewKey } from '../../../../shared/view-key.ts';
import type { MainSurface, MainSurfaces } from '../surfaces/main-surfaces.ts';
import type { PaneContent, PaneLayout, PaneLayoutSnapshot } from './pane-layout.ts';
import type { SideTabSinks } from '../surfaces/side-tab-sinks.ts';
import { surfaceView } from '../surfaces/surface-moves.ts';
import { allocateTabId } from '../surfaces/tab-ids.ts';

// The arrangement of the window outlives it: it is read from the settings at the start, and written after it changed.

const WRITE_AFTER_MS = 500;
/**
 * Restoring and writing must use the same limits, or a layout that was accepted for saving could
 * be refused at the next start.
 */
const LIMITS = { maxPanes: MAX_PANES, primaryPaneId: MAIN_CHAT_GROUP_ID };

/**
 * Undefined covers both a layout that was never saved and one the parser refused; only the refusal
 * warns, and neither throws.
 */
export function restoreMainLayout(saved: unknown): MainLayout | undefined {
  if (saved === undefined) return undefined;
  const parsed = parseMainLayout(saved, LIMITS);
  if (parsed.ok) return parsed.layout;
  console.warn(`[main-layout] the saved layout is not used: ${parsed.reason}`);
  return undefined;
}

/** A view that is no surface is remembered for the pane in use alone. */
export function paneStateOf(layout: MainLayout, activeView = 'home') {
  const { tree, focusedId, surfaces, panelOpenIds, thumbnailOpenIds } = layout;
  const contentById = new Map(Object.entries(surfaces).map(([paneId, record]) => [paneId, contentOf(record)]));
  // A saved record wins over the active view. A surface key without a record is dropped, because
  // there is no tab id to find its surface by.
  if (!contentById.has(focusedId) && !isSurfaceViewKey(activeView)) contentById.set(focusedId, { view: activeView });
  return {
    tree,
    focusedId,
    contentById,
    panelOpenIds: new Set(panelOpenIds),
    thumbnailOpenIds: new Set(thumbnailOpenIds),
  };
}

/**
 * A plugin view is named wholly by its view key, while the other kinds also need their tab id to
 * find the surface again.
 */
const contentOf = (record: MainSurfaceRecord): PaneContent =>
  record.kind === 'plugin'
    ? { view: pluginViewKey(record.pluginId, record.viewId) }
    : { view: surfaceView(record.kind), surface: record.tabId };

/**
 * Open surfaces come first, then those that panes show. Records are not merged by `tabId`, so the
 * caller gets one entry for each record that is no plugin.
 */
export function surfacesOf({ surfaces, openSurfaces }: MainLayout): MainSurface[] {
  return [...openSurfaces, ...Object.values(surfaces)].flatMap((record): MainSurface[] => {
    const { tabId, ordinal, projectRoot } = record;
    switch (record.kind) {
      case 'plugin':
        // A plugin view has no surface to bring back; `paneStateOf` restores it from its view key.
        return [];
      case 'folder': {
        const folder = { path: record.path, selection: record.selection };
        return [{ tabId, kind: 'folder', ordinal, url: null, cwd: null, projectRoot, folder }];
      }
      case 'terminal':
      case 'browser':
        return [{ tabId, kind: record.kind, ordinal, url: record.url, cwd: record.cwd, projectRoot }];
    }
  });
}

interface LayoutKeeperNeeds {
  layout: PaneLayout;
  surfaces: MainSurfaces;
  sinks: SideTabSinks;
  /**
   * Undefined makes the keeper fall back on the address in the tab's own record.
   */
  currentUrl: (tabId: string) => string | undefined;
  /** Pages go on to other addresses, also where nobody looks. */
  onPagesChanged: (listener: () => void) => () => void;
  /**
   * Without a project root, a plugin view gets no record and is not saved with its pane.
   */
  projectRootOf: (paneId: string) => string | undefined;
  save: (layout: MainLayout, activeView: string) => void;
}

declare module '../window-services.ts' {
  interface WindowServices {
    layoutKeeper: LayoutKeeper;
  }
}

export class LayoutKeeper {
  readonly #needs: LayoutKeeperNeeds;
  /**
   * Kept as long as the keeper, because a pane whose side panel has no sink yet takes its tabs
   * from here; otherwise an early write would lose them.
   */
  readonly #savedSideTabs: Readonly<Record<string, SideTabRecord[]>>;
  #written: string | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(needs: LayoutKeeperNeeds, restored: MainLayout | undefined) {
    this.#needs = needs;
    this.#savedSideTabs = restored?.sideTabs ?? {};
    // The starting state counts as written, so an event that changes nothing saves nothing.
    // `current()` reads the two fields set above, so they must come first.
    this.#written = this.#text(this.current());
    const { layout, surfaces, sinks, onPagesChanged } = needs;
    // The four functions are called without their owner, so they must work when detached. What
    // they return is not kept: the keeper never stops listening.
    for (const event of [layout.subscribe, surfaces.subscribe, sinks.onChanged, onPagesChanged])
      event(() => this.#writeSoon());
  }

  /** The tabs that the side panel of the pane had when the window was last open. */
  sideTabsOf = (paneId: string): readonly SideTabRecord[] => this.#savedSideTabs[paneId] ?? [];

  current(): MainLayout {
    const { layout, surfaces } = this.#needs;
    const state = layout.getSnapshot();
    const { tree, focusedId, groups, panelOpenIds, thumbnailOpenIds } = state;
    return {
      version: 2,
      tree,
      focusedId,
      surfaces: this.#shownSurfaces(state),
      panelOpenIds: [...panelOpenIds],
      thumbnailOpenIds: [...thumbnailOpenIds],
      sideTabs: Object.fromEntries(
        groups.flatMap(({ id }) => {
          // A sink's snapshot counts even when it is empty, since `??` falls back only where there
          // is no sink. Closing the last tab is therefore not undone by the saved ones.
          const tabs = this.#needs.sinks.get(id)?.snapshot() ?? this.sideTabsOf(id);
          return tabs.length > 0 ? [[id, tabs.map((tab) => this.#whereItIs(tab))]] : [];
        }),
      ),
      openSurfaces: surfaces.getSnapshot().map((surface) => this.#recordOf(surface)),
    };
  }

  /** Writes at once what still waits. */
  flush = (): void => {
    // A set timer is the sign that a change waits. It is cleared before the write, or the write
    // would run again when it fires.
    if (this.#timer === undefined) return;
    clearTimeout(this.#timer);
    this.#write();
  };

  #writeSoon(): void {
    // `??=` keeps the first timer: changes at 0, 200 and 400 ms give one write at about 500 ms,
    // with the state of that moment. A steady stream of changes cannot put it off.
    this.#timer ??= setTimeout(() => this.#write(), WRITE_AFTER_MS);
  }

  #write(): void {
    // Reset before the early returns, so that the next change can arm a timer whatever happens
    // below.
    this.#timer = undefined;
    const layout = this.current();
    const text = this.#text(layout);
    if (text === this.#written) return;
    // A refused layout leaves `#written` as it was, so the next event tries again.
    const checked = parseMainLayout(layout, LIMITS);
    if (!checked.ok) {
      console.warn(`[main-layout] the layout was not saved: ${checked.reason}`);
      return;
    }
    this.#written = text;
    this.#needs.save(checked.layout, this.#activeView());
  }

  /**
   * The active view is part of the text because it is saved too and can change while the layout
   * stays the same.
   */
  #text = (layout: MainLayout): string => JSON.stringify([layout, this.#activeView()]);

  #activeView(): string {
    const { layout } = this.#needs;
    return layout.contentOf(layout.getSnapshot().focusedId).view;
  }

  #shownSurfaces({ groups, focusedId, contentById }: PaneLayoutSnapshot): Record<string, MainSurfaceRecord> {
    const shown: Record<string, MainSurfaceRecord> = {};
    const taken = new Set<string>();
    // Two panes may ask for the same terminal; the one in use gets it back.
    const ids = groups.map(({ id }) => id).toSorted((a, b) => Number(b === focusedId) - Number(a === focusedId));
    // The sort only brings the focused pane to the front: panes a, b, c with c focused are visited
    // as c, a, b. A pane that comes later and asks for a taken tab gets no entry.
    for (const id of ids) {
      const content = contentById.get(id);
      const record = content && this.#recordOfContent(id, content);
      if (!record || taken.has(record.tabId)) continue;
      taken.add(record.tabId);
      shown[id] = record;
    }
    return shown;
  }

  #recordOfContent(paneId: string, { view, surface }: PaneContent): MainSurfaceRecord | undefined {
    // A surface id that is no longer known falls through to the plugin check, and yields no record
    // unless the view is a plugin's.
    const known = surface === undefined ? undefined : this.#needs.surfaces.get(surface);
    if (known) return this.#recordOf(known);
    const key = parseViewKey(view);
    const projectRoot = this.#needs.projectRootOf(paneId);
    if (key?.kind !== 'plugin' || !projectRoot) return undefined;
    const { pluginId, viewId } = key;
    return { kind: 'plugin', tabId: this.#pluginTabId(view), ordinal: 1, pluginId, viewId, title: viewId, projectRoot };
  }

  /**
   * One tab id for each plugin view. A new id at each call would make the text differ every time
   * and save without a change. Two panes with the same plugin view share the id, so only the first
   * visited is recorded.
   */
  readonly #pluginTabIds = new Map<string, string>();
  #pluginTabId(view: string): string {
    const tabId = this.#pluginTabIds.get(view) ?? allocateTabId('plugin');
    this.#pluginTabIds.set(view, tabId);
    return tabId;
  }

  #whereItIs(tab: SideTabRecord): SideTabRecord {
    return tab.kind === 'browser' ? { ...tab, url: this.#addressOf(tab.tabId, tab.url) } : tab;
  }

  /** Only pages of the web are opened again; a blank page is a blank page. */
  #addressOf(tabId: string, opened: string | null): string | null {
    const url = this.#needs.currentUrl(tabId) ?? opened;
    // `URL.parse` returns null for text that is no address instead of throwing; the empty protocol
    // then fails the test. A `file:` address ends as null too.
    return url && /^https?:$/.test(URL.parse(url)?.protocol ?? '') ? url : null;
  }

  #recordOf(surface: MainSurface): MainSurfaceRecord {
    const { tabId, kind, ordinal, url, cwd, projectRoot, folder } = surface;
    const base = { tabId, ordinal, projectRoot };
    switch (kind) {
      case 'folder':
        // Without folder data the project root stands in as the path, with nothing selected.
        return { ...base, kind, path: folder?.path ?? projectRoot, selection: folder?.selection ?? null };
      case 'terminal':
        return { ...base, kind, cwd, url: null };
      case 'browser':
        return { ...base, kind, cwd: null, url: this.#addressOf(tabId, url) };
    }
  }
}
