/*
 * Keeps track of which window owns each conversation and terminal, plus one owner for questions
 * that belong to neither. Changes arrive as operations, which the dispatcher turns into calls on a
 * registry; readers get only the frozen resolver. A conversation names its window or points to a
 * parent, and the parent chain is followed on each lookup, so a new window for the parent counts
 * for its children at once. Listeners hear of changes after the maps are updated.
 */
import { Emitter } from '../../../shared/event.ts';
import { isRecord } from '../../../shared/is-record.ts';

// A question appears in the window that shows the conversation it comes from, and only there can it be answered. Here
// stands which window that is, for conversations, for terminals and for what belongs to neither.

/** The page of a window. */
export interface ApprovalSurface {
  readonly id: number;
  readonly destroyed: boolean;
  send(channel: string, ...args: unknown[]): void;
}

/**
 * Null means that no window shows it at present, which is a valid state to register and differs
 * from an id that is not known.
 */
type Owner = ApprovalSurface | null;
type ReleaseListener = (surface: ApprovalSurface) => void;

export type ApprovalSurfaceOperation =
  | { readonly kind: 'attach'; readonly sessionId: string; readonly surface: Owner }
  | { readonly kind: 'inherit'; readonly sessionId: string; readonly parentSessionId?: string | undefined }
  | { readonly kind: 'move'; readonly previousSessionId: string; readonly sessionId: string }
  | { readonly kind: 'release'; readonly sessionId: string }
  | { readonly kind: 'attach-terminal'; readonly tabId: string; readonly surface: Owner }
  | { readonly kind: 'bind-terminal-session'; readonly tabId: string; readonly sessionId: string }
  | { readonly kind: 'release-terminal'; readonly tabId: string }
  | { readonly kind: 'attach-unattributed'; readonly surface: Owner }
  | { readonly kind: 'release-owner'; readonly surface: ApprovalSurface }
  | {
      readonly kind: 'observe-owner-release' | 'unobserve-owner-release';
      readonly listener: ReleaseListener;
      readonly registry?: ApprovalSurfaceRegistry;
    };

/** What those read who ask. */
export interface ApprovalSurfaceResolver {
  resolve(sessionId?: string, tabId?: string): Owner;
  terminalSessionId(tabId: string): string | undefined;
  /** After each change of who owns what. */
  readonly onChanged: (listener: () => void) => () => void;
}

/**
 * An entry has exactly one of the two keys. The `in` checks below tell the cases apart by key, so
 * `{ surface: null }` still ends a parent chain.
 */
type SessionEntry = { readonly surface: Owner } | { readonly parentSessionId: string };

export class ApprovalSurfaceRegistry {
  readonly #sessions = new Map<string, SessionEntry>();
  /** A terminal has a window of its own or follows a conversation, never both. */
  readonly #terminals = new Map<string, Owner>();
  readonly #terminalSessions = new Map<string, string>();
  readonly #releaseListeners = new Set<ReleaseListener>();
  readonly #changed = new Emitter<void>();
  #unattributed: Owner = null;

  /**
   * The arrow functions reach the private maps through `this`, so a reader can look things up
   * without holding the registry. This field has to come after `#changed`, whose event is read
   * while the object is being constructed.
   */
  readonly resolver: ApprovalSurfaceResolver = Object.freeze({
    resolve: (sessionId?: string, tabId?: string) => this.#resolve(sessionId, tabId),
    terminalSessionId: (tabId: string) => this.#terminalSessions.get(tabId),
    onChanged: this.#changed.event,
  });

  register(sessionId: string, surface: Owner): void {
    assertIdentities(sessionId);
    assertOwner(surface);
    this.#sessions.set(sessionId, { surface });
    this.#changed.fire();
  }

  inherit(sessionId: string, parentSessionId?: string): void {
    // Without a parent the session is registered as known but without a window, which also
    // replaces an earlier entry.
    if (parentSessionId === undefined) return this.register(sessionId, null);
    assertIdentities(sessionId, parentSessionId);
    // Called only for its check; the result is dropped. The walk starts at the parent with the
    // child already counted as visited, so with `b` under `a`, putting `a` under `b` goes from `b`
    // to `a` and throws before the map is touched. A parent that is not registered passes, so the
    // link may be made before the parent is attached.
    this.#owningEntry(parentSessionId, new Set([sessionId]));
    this.#sessions.set(sessionId, { parentSessionId });
    this.#changed.fire();
  }

  move(previousSessionId: string, sessionId: string): void {
    assertIdentities(previousSessionId, sessionId);
    const entry = this.#sessions.get(previousSessionId);
    if (!entry) throw new Error('approval-surface: unregistered outgoing session');
    // Without this return, the release at the end would delete the very entry that was just
    // written.
    if (previousSessionId === sessionId) return;
    // The new id is registered before the old one is released, so if `inherit` throws, the old
    // entry is still in place. A child keeps its parent link instead of being pinned to the window
    // found at that moment.
    if ('parentSessionId' in entry) this.inherit(sessionId, entry.parentSessionId);
    else this.register(sessionId, entry.surface);
    this.release(previousSessionId);
  }

  release(sessionId: string): void {
    assertIdentities(sessionId);
    if (this.#sessions.delete(sessionId)) this.#changed.fire();
  }

  registerTerminal(tabId: string, surface: Owner): void {
    assertIdentities(tabId);
    assertOwner(surface);
    // Removes the other kind of entry first, because `#ownerOf` looks at the binding before the
    // window and would go on following the old conversation.
    this.#terminalSessions.delete(tabId);
    this.#terminals.set(tabId, surface);
    this.#changed.fire();
  }

  bindTerminalSession(tabId: string, sessionId: string): void {
    assertIdentities(tabId, sessionId);
    this.#terminals.delete(tabId);
    this.#terminalSessions.set(tabId, sessionId);
    this.#changed.fire();
  }

  releaseTerminal(tabId: string): void {
    assertIdentities(tabId);
    this.#terminals.delete(tabId);
    this.#terminalSessions.delete(tabId);
    this.#changed.fire();
  }

  registerUnattributed(surface: Owner): void {
    assertOwner(surface);
    this.#unattributed = surface;
    this.#changed.fire();
  }

  /** Its conversations stay known: another window may take them over. */
  releaseOwner(surface: ApprovalSurface): void {
    assertOwner(surface);
    if (surface === null) throw new Error('approval-surface: invalid owner release');
    for (const [sessionId, entry] of this.#sessions) {
      // Set to null and not deleted, so the id can still be moved or inherited from. Entries with
      // a parent need no change, since they find the null through it. Replacing the value of an
      // existing key does not disturb the iteration of a Map.
      if ('surface' in entry && entry.surface === surface) this.#sessions.set(sessionId, { surface: null });
    }
    for (const [tabId, owner] of this.#terminals) if (owner === surface) this.#terminals.set(tabId, null);
    if (this.#unattributed === surface) this.#unattributed = null;
    // Runs over a copy, so a listener may add or remove listeners meanwhile. By now the maps no
    // longer name the surface, so a listener that resolves will not get it back.
    for (const listener of [...this.#releaseListeners]) listener(surface);
    this.#changed.fire();
  }

  observeOwnerReleased(listener: ReleaseListener): void {
    this.#releaseListeners.add(listener);
  }

  unobserveOwnerReleased(listener: ReleaseListener): void {
    this.#releaseListeners.delete(listener);
  }

  #resolve(sessionId: string | undefined, tabId: string | undefined): Owner {
    const surface = this.#ownerOf(sessionId, tabId);
    // Tested on each lookup, because a page can be destroyed before its release arrives. A missing
    // owner gives undefined in the comparison and so ends as null too.
    return surface?.destroyed === false ? surface : null;
  }

  #ownerOf(sessionId: string | undefined, tabId: string | undefined): Owner {
    // The tab decides before the session does. With tab `t` bound to `s`, a lookup by `t` alone or
    // with `s` gives the window of `s`, and one with another session gives null. For an unbound
    // tab the session id is ignored.
    if (tabId !== undefined) {
      const bound = this.#terminalSessions.get(tabId);
      if (bound === undefined) return this.#terminals.get(tabId) ?? null;
      return sessionId === undefined || sessionId === bound ? this.#ownerOf(bound, undefined) : null;
    }
    if (sessionId === undefined) return this.#unattributed;
    // An unknown session gives null and does not fall back to the unattributed window.
    return this.#owningEntry(sessionId, new Set())?.surface ?? null;
  }

  /** Follows the parents up to the one that names a window itself. */
  #owningEntry(sessionId: string, visited: Set<string>): { readonly surface: Owner } | undefined {
    // Ends at an entry with a surface, or with undefined at an id that is not registered. The
    // caller supplies `visited`: empty for a lookup, holding the new child when a link is being
    // checked.
    for (let id = sessionId; ;) {
      if (visited.has(id)) throw new Error('approval-surface: cyclic parent registration');
      visited.add(id);
      const entry = this.#sessions.get(id);
      if (!entry || 'surface' in entry) return entry;
      id = entry.parentSessionId;
    }
  }
}

const shared = new ApprovalSurfaceRegistry();

/** Of the whole main process. */
export const approvalSurfaces: ApprovalSurfaceResolver = shared.resolver;

export const updateApprovalSurface = (operation: ApprovalSurfaceOperation): void =>
  applyApprovalSurfaceOperation(shared, operation);

export function applyApprovalSurfaceOperation(
  registry: ApprovalSurfaceRegistry,
  operation: ApprovalSurfaceOperation,
): void {
  // Checked at run time as well, since reading `kind` of undefined would fail with a less telling
  // error.
  if (!isRecord(operation)) throw new Error('approval-surface: invalid update operation');
  switch (operation.kind) {
    case 'attach':
      return registry.register(operation.sessionId, operation.surface);
    case 'inherit':
      return registry.inherit(operation.sessionId, operation.parentSessionId);
    case 'move':
      return registry.move(operation.previousSessionId, operation.sessionId);
    case 'release':
      return registry.release(operation.sessionId);
    case 'attach-terminal':
      return registry.registerTerminal(operation.tabId, operation.surface);
    case 'bind-terminal-session':
      return registry.bindTerminalSession(operation.tabId, operation.sessionId);
    case 'release-terminal':
      return registry.releaseTerminal(operation.tabId);
    case 'attach-unattributed':
      return registry.registerUnattributed(operation.surface);
    case 'release-owner':
      return registry.releaseOwner(operation.surface);
    case 'observe-owner-release':
      // The operation may name a registry other than the one it is applied to. To remove a
      // listener, the same registry and the same function must be given again.
      return (operation.registry ?? registry).observeOwnerReleased(operation.listener);
    case 'unobserve-owner-release':
      return (operation.registry ?? registry).unobserveOwnerReleased(operation.listener);
    default:
      throw new Error('approval-surface: invalid update operation');
  }
}

function assertIdentities(...ids: unknown[]): void {
  for (const id of ids) {
    // Blank strings are refused, but an accepted id is stored as it came, without trimming.
    if (typeof id !== 'string' || id.trim() === '') throw new Error('approval-surface: empty identity');
  }
}

function assertOwner(surface: unknown): asserts surface is Owner {
  // `typeof null` is also 'object', hence the optional access; null itself is let through on the
  // next line as having no window.
  const isPage = typeof surface === 'object' && typeof (surface as Owner)?.destroyed === 'boolean';
  if (surface !== null && !isPage) throw new Error('approval-surface: invalid owner registration');
}
