/*
 * Keeps one snapshot of the plugins' cards, views and sign-in statuses, and reads both lists again
 * whenever the bridge reports a plugin change. Statuses are set from outside, so a refresh leaves
 * them alone. The constructor only subscribes; the first read has to be asked for with refresh.
 */
import { Emitter } from '../../../shared/event.ts';
import type { QorApi } from '../qor-api.ts';
import type { PluginAuthState, PluginCardFacts, PluginView } from './plugin-view-navigation.ts';

// The plugins of this window: what they are, which views they add, and whether their user is signed in.

export interface PluginViewEntry extends PluginView {
  extension: { id: string; [field: string]: unknown };
  icon?: string;
  iconText?: string;
  /** What the view's host is given. */
  payload?: unknown;
}

export interface PluginsSnapshot {
  /** Both lists were read at least once. */
  loaded: boolean;
  cards: readonly PluginCardFacts[];
  views: readonly PluginViewEntry[];
  authStatuses: ReadonlyMap<string, PluginAuthState>;
}

type PluginBridge = Pick<
  QorApi,
  | 'listPluginCards'
  | 'listPluginUiExtensions'
  | 'onPluginInstallResult'
  | 'onPluginUninstallResult'
  | 'onPluginEnabledChanged'
  | 'onPluginRuntimeUpdated'
>;

declare module './window-services.ts' {
  interface WindowServices {
    pluginViews: PluginViews;
  }
}

export class PluginViews {
  readonly #changed = new Emitter<void>();
  readonly #bridge: PluginBridge;
  #snapshot: PluginsSnapshot = { loaded: false, cards: [], views: [], authStatuses: new Map() };
  /**
   * The number of the newest refresh, by which an older one knows that it has been overtaken.
   */
  #latest = 0;

  readonly subscribe = this.#changed.event;

  constructor(bridge: PluginBridge) {
    this.#bridge = bridge;
    const refresh = () => void this.refresh();
    bridge.onPluginInstallResult(refresh);
    bridge.onPluginUninstallResult(refresh);
    bridge.onPluginEnabledChanged(refresh);
    bridge.onPluginRuntimeUpdated(refresh);
  }

  readonly getSnapshot = (): PluginsSnapshot => this.#snapshot;

  refresh = async (): Promise<void> => {
    const { listPluginCards, listPluginUiExtensions } = this.#bridge;
    this.#latest += 1;
    const mine = this.#latest;
    try {
      const [cards, views] = await Promise.all([listPluginCards(), listPluginUiExtensions()]);
      // If refreshes 1 and 2 overlap and 1 answers last, its number no longer matches 2 and its
      // lists are dropped. A reply that is not a list is dropped as well, and loaded stays as it
      // was.
      if (mine !== this.#latest || !Array.isArray(cards) || !Array.isArray(views)) return;
      this.#change({ loaded: true, cards, views });
    } catch (error) {
      console.warn('[qor] the plugins could not be listed:', error); // the lists from before stay
    }
  };

  setAuthStatuses = (authStatuses: ReadonlyMap<string, PluginAuthState>): void => this.#change({ authStatuses });

  #change(change: Partial<PluginsSnapshot>): void {
    // A new object each time, so that subscribers comparing snapshots by identity see the change.
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}
