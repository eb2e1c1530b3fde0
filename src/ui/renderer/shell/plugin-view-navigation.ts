/*
 * Opens views by key and holds back a plugin's view until its user is signed in. A choice either
 * opens at once or is kept as pending while the plugin's login tool runs. The view is then opened
 * by follow, when a new status says 'authed', and not by the login call itself. Facts come in from
 * outside through follow, which must therefore be called whenever the plugins or their statuses
 * change. Failures are kept per plugin and published to subscribers.
 */
import { useSyncExternalStore } from 'react';
import type { Translate } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { Emitter } from '../../../shared/event.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { parseViewKey, pluginViewKeyFor } from '../../../shared/view-key.ts';
import { useWindowService } from './window-services.ts';

export interface PluginView {
  pluginId: string;
  extension: { id: string };
}

export interface PluginCardFacts {
  id: string;
  auth?: { loginTool?: string };
}

export interface PluginAuthState {
  kind: string;
}

/** What a pane shows for the key of a plugin's view. */
export interface PluginViewPane<View = PluginView> {
  view?: View;
  /** The plugin is known, its view is still to come. */
  preparing: boolean;
  authError: string | null;
}

interface PluginFacts<View> {
  views: readonly View[];
  cards: readonly PluginCardFacts[];
  authStatuses: ReadonlyMap<string, PluginAuthState>;
}

interface NavigationNeeds {
  callPluginMethod: (method: string, payload?: unknown, options?: { userAction?: boolean }) => Promise<unknown>;
  refreshAuthStatus: (pluginId: string) => unknown;
  activeView: () => string;
  setActiveView: (viewKey: string) => void;
  pushError: (message: string) => void;
  t: Translate;
}

declare module './window-services.ts' {
  interface WindowServices {
    viewNavigation: PluginViewNavigation;
  }
}

// Views are chosen by their keys. One of a plugin that wants its user signed in opens once that has happened.
export class PluginViewNavigation<View extends PluginView = PluginView> {
  readonly #needs: NavigationNeeds;
  readonly #changed = new Emitter<void>();
  #facts: PluginFacts<View> = { views: [], cards: [], authStatuses: new Map() };
  /** Where the user wants to go once the plugin has signed them in. */
  readonly #pending = new Map<string, string>();
  /**
   * Login calls under way, as 'plugin:tool', so that a second choice does not start the same login
   * twice.
   */
  readonly #signingIn = new Set<string>();
  /**
   * Replaced on each change and not altered in place, because useSyncExternalStore tells snapshots
   * apart by identity.
   */
  #errors: ReadonlyMap<string, string> = new Map();

  readonly subscribe = this.#changed.event;
  /** The last sign-in failure of each plugin. */
  readonly getSnapshot = (): ReadonlyMap<string, string> => this.#errors;

  constructor(needs: NavigationNeeds) {
    this.#needs = needs;
  }

  get waitingFor(): string[] {
    return [...this.#pending.keys()];
  }

  /**
   * An error is reported only along with a view that is there. For a key without one, the card
   * decides: a known plugin is preparing, anything else is neither.
   */
  pluginPaneFor = (viewKey: string): PluginViewPane<View> => {
    const view = this.#viewOf(viewKey);
    if (view) return { view, preparing: false, authError: this.#errors.get(view.pluginId) ?? null };
    const key = parseViewKey(viewKey);
    return { preparing: key?.kind === 'plugin' && this.#cardOf(key.pluginId) !== undefined, authError: null };
  };

  handleViewSelect = (viewKey: string): void => {
    const { setActiveView } = this.#needs;
    const key = parseViewKey(viewKey);
    if (!key) {
      console.warn(`[nav] ignoring unknown view key '${viewKey}'`);
      return;
    }
    if (key.kind === 'builtin') {
      setActiveView(viewKey);
      return;
    }
    const { pluginId } = key;
    const card = this.#cardOf(pluginId);
    // A plugin with neither a card nor this view is unknown, and the choice is dropped silently.
    if (!card && !this.#viewOf(viewKey)) return;
    // A new try forgets the last failure, even when it goes on to open the view directly.
    this.#setError(pluginId, undefined);
    const loginTool = card?.auth?.loginTool;
    if (!loginTool || this.#facts.authStatuses.get(pluginId)?.kind === 'authed') {
      setActiveView(viewKey);
      return;
    }
    // One entry per plugin, so the last choice wins: picking a second view of the same plugin
    // during the login opens that one and not the first. It is set before the login starts, so
    // that a status arriving meanwhile finds it.
    this.#pending.set(pluginId, viewKey);
    void this.#signIn(pluginId, loginTool);
  };

  /** The plugins, their views and who is signed in, as they are now. */
  follow = (facts: PluginFacts<View>): void => {
    // Taken before the facts are replaced, or each status would be compared with itself and none
    // would look new.
    const before = this.#facts.authStatuses;
    this.#facts = facts;
    const { activeView, setActiveView } = this.#needs;
    for (const [pluginId, status] of facts.authStatuses) {
      // Compared by identity: a status object that was passed in before is skipped, a new one is
      // handled even if its kind is the same.
      if (before.get(pluginId) === status) continue;
      const { kind } = status;
      if (kind === 'authed') this.#setError(pluginId, undefined);
      const wanted = this.#pending.get(pluginId);
      // Kinds such as 'loading' or 'unauthed' keep the view waiting. 'authed' and 'error' both end
      // the wait, but only 'authed' opens the view.
      if (wanted === undefined || (kind !== 'authed' && kind !== 'error')) continue;
      this.#pending.delete(pluginId);
      if (kind === 'authed') setActiveView(wanted);
    }
    // Read after the loop, which may just have opened a waiting view. A plugin view is left for
    // home only when its plugin has no card either, so a view that is still loading keeps its
    // place.
    const active = activeView();
    if (parseViewKey(active)?.kind !== 'plugin') return;
    const { view, preparing } = this.pluginPaneFor(active);
    if (!view && !preparing) setActiveView('home');
  };

  async #signIn(pluginId: string, loginTool: string): Promise<void> {
    const attempt = `${pluginId}:${loginTool}`;
    if (this.#signingIn.has(attempt)) return;
    this.#signingIn.add(attempt);
    try {
      await this.#needs.callPluginMethod(loginTool, undefined, { userAction: true });
      // The refreshed status is what reaches follow and opens the waiting view. A failure here is
      // treated like a failed login.
      await this.#needs.refreshAuthStatus(pluginId);
    } catch (error) {
      console.warn(`[plugin-auth] ${pluginId} loginTool '${loginTool}' failed`, error);
      // Without this, a later sign-in by other means would suddenly move the user to the view.
      this.#pending.delete(pluginId);
      const message = signInFailure(error, this.#needs.t);
      this.#setError(pluginId, message);
      this.#needs.pushError(message);
    } finally {
      this.#signingIn.delete(attempt);
    }
  }

  #setError(pluginId: string, message: string | undefined): void {
    // An unchanged message fires nothing, which spares subscribers a redraw on each choice or
    // status without a failure.
    if (this.#errors.get(pluginId) === message) return;
    const errors = new Map(this.#errors);
    if (message === undefined) errors.delete(pluginId);
    else errors.set(pluginId, message);
    this.#errors = errors;
    this.#changed.fire();
  }

  #viewOf(viewKey: string): View | undefined {
    return this.#facts.views.find((view) => pluginViewKeyFor(view) === viewKey);
  }

  #cardOf(pluginId: string): PluginCardFacts | undefined {
    return this.#facts.cards.find(({ id }) => id === pluginId);
  }
}

/** For views that choose other views, or that say why a plugin's user could not be signed in. */
export function usePluginViewNavigation(): Pick<PluginViewNavigation, 'handleViewSelect' | 'pluginPaneFor'> {
  const navigation = useWindowService('viewNavigation');
  // The value is not used; the subscription only redraws the caller when a sign-in error changes.
  // New facts alone do not fire it.
  useSyncExternalStore(navigation.subscribe, navigation.getSnapshot);
  return navigation;
}

/**
 * Builds the text in two steps: the code picks the detail, then the detail goes into a sentence
 * with or without the code.
 */
export function signInFailure(error: unknown, t: Translate): string {
  const code = signInErrorCode(error);
  const reason = code === 'non-corp-network' ? 'NonCorpNetwork' : 'Generic';
  const detail = t(`app.pluginAuthLoginFailed${reason}`);
  return code
    ? t('app.pluginAuthLoginFailedWithCode', { code, detail })
    : t('app.pluginAuthLoginFailedNoCode', { detail });
}

function signInErrorCode(error: unknown): string | undefined {
  const { code, error: cause } = isRecord(error) || error instanceof Error ? (error as Record<string, unknown>) : {};
  // Empty and non-string values are passed over, so { code: 7, error: 'b' } gives 'b'.
  const given = [code, cause].find((value) => typeof value === 'string' && value !== '');
  // Falls back to the first bracketed code in the message: 'it failed [x.y:z] here' gives 'x.y:z'.
  // It may be 81 characters long at most, and spaces rule it out.
  return (given as string | undefined) ?? /\[([a-z0-9][\w.:-]{0,80})\]/i.exec(errorMessageOf(error))?.[1];
}
