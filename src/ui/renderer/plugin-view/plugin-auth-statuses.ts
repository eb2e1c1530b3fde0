/*
 * Keeps a sign-in status for each loaded plugin card that names a status method, and hands on the
 * whole map when its content changes. follow takes in the cards and gives new plugins the status
 * loading; refresh then asks one plugin and puts its answer into the map. A signature of the cards
 * and a set of running questions keep repeated calls from asking twice.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { authStatusOf, type PluginAuthStatus } from './sign-in-status.ts';

export interface SignInCard {
  id: string;
  loadStatus?: string;
  auth?: { statusTool?: string; loginTool?: string; logoutTool?: string };
}

interface AuthNeeds {
  callPluginMethod: (method: string) => Promise<unknown>;
  publish: (statuses: ReadonlyMap<string, PluginAuthStatus>) => void;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    pluginAuth: PluginAuthStatuses;
  }
}

// Knows of every running plugin with a sign-in whether its user is signed in. Only the plugin itself can tell, so it is
// asked.
export class PluginAuthStatuses {
  readonly #needs: AuthNeeds;
  readonly #asking = new Set<string>();
  /** By plugin, the method that answers. */
  #statusTools: ReadonlyMap<string, string> = new Map();
  #statuses: ReadonlyMap<string, PluginAuthStatus> = new Map();
  /**
   * The signature of no cards at all, so a first follow without any publishes nothing.
   */
  #signature = '[]';

  constructor(needs: AuthNeeds) {
    this.#needs = needs;
  }

  follow = (cards: readonly SignInCard[]): void => {
    const ready = cards.filter(({ loadStatus, auth }) => loadStatus === 'loaded' && auth?.statusTool);
    const tools = ready.map(({ id, auth }) => [id, auth!.statusTool, auth!.loginTool, auth!.logoutTool] as const);
    // Sorted by id, so the same cards in another order count as unchanged.
    const signature = JSON.stringify(tools.toSorted(([a], [b]) => a.localeCompare(b, 'en')));
    if (signature === this.#signature) return;
    // Stored before publishing, so that a follow set off by the publishing returns at the check
    // above.
    this.#signature = signature;
    this.#statusTools = new Map(tools.map(([id, statusTool]) => [id, statusTool!]));
    // A known plugin keeps its last status while it is asked again; one that has left the cards
    // drops out.
    this.#publish(new Map(tools.map(([id]) => [id, this.#statuses.get(id) ?? { kind: 'loading' }])));
    this.refreshAll();
  };

  refreshAll = (): void => {
    for (const pluginId of this.#statusTools.keys()) void this.refresh(pluginId);
  };

  refresh = async (pluginId: string): Promise<void> => {
    const statusTool = this.#statusTools.get(pluginId);
    if (!statusTool || this.#asking.has(pluginId)) return;
    this.#asking.add(pluginId);
    const status = await this.#ask(statusTool);
    // Cleared first, or the repeated refresh below would return at once for this id.
    this.#asking.delete(pluginId);
    // The cards may have changed during the wait. The answer for a plugin that is gone is dropped.
    const now = this.#statusTools.get(pluginId);
    // Copies the map as it is after the wait, so answers that came in meanwhile for other plugins
    // are kept.
    if (now === statusTool) this.#publish(new Map(this.#statuses).set(pluginId, status));
    else if (now) await this.refresh(pluginId); // the answer was that of another version
  };

  async #ask(statusTool: string): Promise<PluginAuthStatus> {
    try {
      return authStatusOf(await this.#needs.callPluginMethod(statusTool));
    } catch (error) {
      return { kind: 'error', message: errorMessageOf(error) || 'auth status invocation failed' };
    }
  }

  #publish(statuses: ReadonlyMap<string, PluginAuthStatus>): void {
    if (JSON.stringify([...statuses]) === JSON.stringify([...this.#statuses])) return;
    this.#statuses = statuses;
    this.#needs.publish(statuses);
  }
}
