// Which conversation has which page or terminal of a window: the agent's that opened a tab, and the one that talks about it
// beside it. Kept with the window's layout, which the window itself cannot change in this.
import type { SessionTabBindings, SessionTabBindingsState } from '../../../shared/browser-surface.ts';
import {
  isSavedTerminalOrPage,
  type MainLayout,
  type SurfaceRecord,
  type TabBinding,
} from '../../../shared/main-layout.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ConversationSurface } from '../contracts.ts';
import { type WorkspaceTabBinding, windowTabKey } from './tab-record.ts';

const log = createLogger('browser-tabs');

export interface TabBindingPersistence {
  /** The layout that the window had last. */
  load(windowId: number): MainLayout | undefined;
  /** Replaces the bindings in the stored layout, which stays as it is otherwise. */
  save(windowId: number, withBindings: (layout: MainLayout) => MainLayout): Promise<unknown>;
  sessionExists(sessionId: string): boolean;
  /** From before layouts had bindings. */
  legacyPaneSession?(rendererTabId: string): string | undefined;
}

export interface WorkspaceBindingNeeds {
  readonly persistence: TabBindingPersistence | undefined;
  readonly publish: (windowId: number) => void;
  /** The binding of a tab that still has its record, though the layout has lost it for a while. */
  readonly bindingInUse: (key: string) => WorkspaceTabBinding | undefined;
}

type SavedSurface = SurfaceRecord & { kind: 'browser' | 'terminal' };

/**
 * The same tab can stand in more than one of the three places and then comes more than once. That
 * does no harm in ensure, which gives the same record for the same window and tab id.
 */
function savedSurfaces({ surfaces, sideTabs, openSurfaces }: MainLayout): SavedSurface[] {
  const all: SurfaceRecord[] = [...Object.values(surfaces), ...Object.values(sideTabs).flat(), ...openSurfaces];
  return all.filter((surface): surface is SavedSurface => isSavedTerminalOrPage(surface));
}

/**
 * Holds the bindings in memory under a key of window and tab id, and treats them as the truth over
 * what a layout says. restore fills them from the stored layout, prepareLayout brings them in line
 * with the tabs that a window shows, and changed sends them back to the window and to storage. The
 * records are shared and changed in place, so whoever holds one from ensure or get sees later
 * changes.
 */
export class WorkspaceBindings {
  readonly #needs: WorkspaceBindingNeeds;
  /**
   * A closed binding stays here as long as a conversation is still in its pane; without one it is
   * dropped when its tab leaves the layout.
   */
  readonly #bindings = new Map<string, WorkspaceTabBinding>();
  /**
   * Keys of tabs whose chat was ended for good. prepareLayout makes no new binding for them, even
   * if the window still sends the tab in its layout.
   */
  readonly #retired = new Set<string>();
  /**
   * Not cleared by releaseWindow, so the number goes on rising when the same window id is used
   * again.
   */
  readonly #revisions = new Map<number, number>();
  readonly #restored = new Set<number>();
  /**
   * Windows whose save is queued but has not started yet.
   */
  readonly #unsaved = new Set<number>();
  #writes: Promise<unknown> = Promise.resolve();
  /**
   * Wrapped in an object, so that a rejection with undefined still counts as a failure.
   */
  #failure: { error: unknown } | undefined;

  constructor(needs: WorkspaceBindingNeeds) {
    this.#needs = needs;
  }

  isRetired(windowId: number, tabId: string): boolean {
    return this.#retired.has(windowTabKey(windowId, tabId));
  }

  get(windowId: number, tabId: string): WorkspaceTabBinding | undefined {
    return this.#bindings.get(windowTabKey(windowId, tabId));
  }

  /**
   * Returns the live record, which callers then change directly.
   */
  ensure(windowId: number, { kind, tabId }: ConversationSurface): WorkspaceTabBinding {
    const key = windowTabKey(windowId, tabId);
    // A record that is still in use is taken up again, because a second object for the same key
    // would let the two drift apart.
    const known = this.#bindings.get(key) ?? this.#needs.bindingInUse(key);
    const binding = known ?? { windowId, surface: { kind, tabId }, owner: null };
    this.#bindings.set(key, binding);
    // A tab that comes back into the layout is open again, and the window has to hear of it
    // because state leaves closed tabs out.
    if (binding.closed) {
      delete binding.closed;
      this.#publish(windowId);
    }
    return binding;
  }

  /** Once for each window, before anything else looks at its bindings. */
  restore(windowId: number): void {
    const { persistence } = this.#needs;
    if (!persistence || this.#restored.has(windowId)) return;
    // Marked before the load, so a window without a stored layout is not looked up again at each
    // call.
    this.#restored.add(windowId);
    const layout = persistence.load(windowId);
    if (!layout) return;
    let isPruned = false;
    const missing = (tabId: string, sessionId: string) => {
      isPruned = true;
      log.info('Pruned tab binding: session-missing (tab=%s, session=%s)', tabId, sessionId);
    };
    for (const { kind, tabId, binding: saved } of savedSurfaces(layout)) {
      const binding = this.ensure(windowId, { kind, tabId });
      const owner = saved?.owner;
      const parent = owner?.directParentSessionId;
      // An owner whose session is gone is not restored at all. If just the parent is gone, the
      // owner stays without it: { sessionId: A, directParentSessionId: P } becomes { sessionId: A
      // }.
      if (owner && !persistence.sessionExists(owner.sessionId)) missing(tabId, owner.sessionId);
      else if (owner && parent !== undefined && !persistence.sessionExists(parent)) {
        missing(tabId, parent);
        binding.owner = { sessionId: owner.sessionId };
      } else if (owner) binding.owner = { ...owner };

      // A surface stored without a binding also causes a write. The layout then gets a binding for
      // it, if only an empty one, so the legacy lookup below is not needed at the next start.
      isPruned ||= !saved;
      const pane = saved ? saved.paneSessionId : persistence.legacyPaneSession?.(tabId);
      if (pane !== undefined && persistence.sessionExists(pane)) binding.paneSessionId = pane;
      else if (pane !== undefined) missing(tabId, pane);
    }
    if (isPruned) this.changed(windowId);
    else this.#publish(windowId);
  }

  /** Of a layout that a window wants to store. */
  prepareLayout(windowId: number, layout: MainLayout): MainLayout {
    // Without this first, the surfaces below would get empty bindings, and those would go into the
    // layout in place of the stored ones.
    this.restore(windowId);
    const surfaces = savedSurfaces(layout).filter(({ tabId }) => !this.isRetired(windowId, tabId));
    for (const surface of surfaces) this.ensure(windowId, surface);

    const shown = new Set(surfaces.map(({ tabId }) => tabId));
    let isChanged = false;
    for (const [key, binding] of this.#ofWindow(windowId)) {
      const { tabId } = binding.surface;
      if (shown.has(tabId)) continue;
      // Counts only at the moment of closing and if there was something to lose; a binding that is
      // already closed does not publish again with each layout.
      if (!binding.closed && (binding.owner || binding.paneSessionId !== undefined)) {
        isChanged = true;
        log.info('Pruned tab binding: tab-missing (tab=%s)', tabId);
      }
      // A tab with owner A and chat B that leaves the layout stays as a closed binding with chat B
      // and, unless its record is in use, no owner. With no chat the binding goes; a record in use
      // still has the object, and ensure finds it there.
      binding.closed = true;
      if (binding.paneSessionId === undefined) this.#bindings.delete(key);
      else if (!this.#needs.bindingInUse(key)) binding.owner = null;
    }
    if (isChanged) this.#publish(windowId);
    return this.layoutWithBindings(windowId, layout);
  }

  /** What the window says of conversations in its layout does not count. */
  layoutWithBindings(windowId: number, layout: MainLayout): MainLayout {
    // Replaces whatever binding the surface came with. A tab that is not known here gets an empty
    // one.
    const bound = <S extends SurfaceRecord>(surface: S): S => {
      const { owner, paneSessionId } = this.get(windowId, surface.tabId) ?? {};
      const binding: TabBinding = { ...(owner && { owner: { ...owner } }), ...(paneSessionId && { paneSessionId }) };
      return { ...surface, binding };
    };
    const each = <S extends SurfaceRecord>(surfaces: Record<string, S>) =>
      Object.fromEntries(Object.entries(surfaces).map(([pane, surface]) => [pane, bound(surface)]));
    return {
      ...layout,
      surfaces: each(layout.surfaces),
      sideTabs: Object.fromEntries(Object.entries(layout.sideTabs).map(([pane, tabs]) => [pane, tabs.map(bound)])),
      openSurfaces: layout.openSurfaces.map(bound),
    };
  }

  /**
   * Groups the open tabs by conversation. A tab with owner A, parent P and chat A is listed once
   * under A and once under P, since the set drops the repeated id.
   */
  state(windowId: number): SessionTabBindingsState {
    const sessions = new Map<string, SessionTabBindings>();
    const nativeBrowserTabIds: string[] = [];
    for (const [, { surface, owner, paneSessionId, closed }] of this.#ofWindow(windowId)) {
      if (closed) continue;
      const { kind, tabId } = surface;
      if (kind === 'browser' && owner) nativeBrowserTabIds.push(tabId);
      // The tab of a sub-agent is also one of the conversation that it works for.
      for (const sessionId of new Set([owner?.sessionId, owner?.directParentSessionId, paneSessionId])) {
        if (sessionId === undefined) continue;
        const entry = sessions.get(sessionId) ?? { sessionId, browserTabIds: [], terminalTabIds: [] };
        sessions.set(sessionId, entry);
        (kind === 'browser' ? entry.browserTabIds : entry.terminalTabIds).push(tabId);
      }
    }
    return { revision: this.#revisions.get(windowId) ?? 0, bindings: [...sessions.values()], nativeBrowserTabIds };
  }

  /**
   * A conversation sits in at most one pane, so binding it here takes it away from any other tab,
   * also in another window. A chat that the target had before is replaced.
   */
  bindConversation(
    sessionId: string,
    { windowId, surface }: { windowId: number; surface: ConversationSurface },
  ): { ok: true } | { ok: false; error: 'pane-chat-ended' } {
    this.restore(windowId);
    if (this.isRetired(windowId, surface.tabId)) return { ok: false, error: 'pane-chat-ended' };
    const target = this.ensure(windowId, surface);
    // Nothing moves, so nothing is published or saved.
    if (target.paneSessionId === sessionId) return { ok: true };
    // A set, so a move within one window is announced once and a move between two windows reaches
    // both.
    const windows = new Set([windowId]);
    for (const binding of this.#bindings.values()) {
      if (binding.paneSessionId !== sessionId) continue;
      delete binding.paneSessionId;
      windows.add(binding.windowId);
    }
    target.paneSessionId = sessionId;
    for (const id of windows) this.changed(id);
    return { ok: true };
  }

  /**
   * Returns the conversation that was in the pane, if there was one. With retire the tab id is
   * also barred, and bindConversation then answers pane-chat-ended for it.
   */
  releaseConversation(windowId: number, tabId: string, retire = false): string | undefined {
    const key = windowTabKey(windowId, tabId);
    const binding = this.#bindings.get(key);
    const sessionId = binding?.paneSessionId;
    if (binding) delete binding.paneSessionId;
    if (retire) this.#retired.add(key);
    // A closed binding was kept just for its chat, so it goes along with it.
    if (retire || binding?.closed) this.#bindings.delete(key);
    if (retire || sessionId !== undefined) this.changed(windowId);
    return sessionId;
  }

  /**
   * Closed bindings count too, so this can name a tab that state no longer lists.
   */
  conversationSurface(windowId: number, sessionId: string): ConversationSurface | undefined {
    return this.#ofWindow(windowId).find(([, { paneSessionId }]) => paneSessionId === sessionId)?.[1].surface;
  }

  /** An owner or a chat is another one: the window learns of it, and so does the stored layout. */
  changed(windowId: number): void {
    this.#publish(windowId);
    const { persistence } = this.#needs;
    if (!persistence || this.#unsaved.has(windowId)) return;
    // Changes made in the same synchronous run share one save, as it starts in a later microtask.
    this.#unsaved.add(windowId);
    this.track(
      Promise.resolve().then(() => {
        // Cleared before the save starts, so a change during the write queues another one instead
        // of being lost.
        this.#unsaved.delete(windowId);
        return persistence.save(windowId, (layout) => this.layoutWithBindings(windowId, layout));
      }),
    );
  }

  track(write: Promise<unknown>): void {
    // The catch keeps the chain from rejecting, so one failed write does not stop flush from
    // waiting for the others. A later failure replaces an earlier one.
    const noted = write.catch((error: unknown) => (this.#failure = { error }));
    this.#writes = Promise.all([this.#writes, noted]);
  }

  /**
   * Waits for the writes known at the time of the call, then throws the last failure once and
   * forgets it.
   */
  async flush(): Promise<void> {
    await this.#writes;
    const failure = this.#failure;
    this.#failure = undefined;
    if (failure) throw failure.error;
  }

  /** What is stored stays, and is restored when the window opens again. */
  releaseWindow(windowId: number): void {
    const prefix = windowTabKey(windowId, '');
    for (const table of [this.#bindings, this.#retired])
      for (const key of [...table.keys()]) if (key.startsWith(prefix)) table.delete(key);
    this.#publish(windowId);
    // Lets restore load the layout afresh when the window comes back.
    this.#restored.delete(windowId);
  }

  #ofWindow(windowId: number): [string, WorkspaceTabBinding][] {
    return [...this.#bindings].filter(([, binding]) => binding.windowId === windowId);
  }

  #publish(windowId: number): void {
    // Raised before the window is told, so a state read during publish has the new number. The
    // first publish makes it 1; before that state reports 0.
    this.#revisions.set(windowId, (this.#revisions.get(windowId) ?? 0) + 1);
    this.#needs.publish(windowId);
  }
}
