/*
 * Keeps the last published state of each chat group and hands readers frozen snapshots of it. When
 * a data field changes, publish stores a new snapshot, then refreshes the tile list, then wakes
 * that group's listeners; when only actions change, it swaps the state behind the existing
 * snapshot and wakes nobody. Snapshots and the tile list keep their identity until their content
 * changes, so readers can compare by reference. Values are compared with ===, so a publisher must
 * pass a new array or object instead of mutating the old one.
 */
import type {
  ChatGroupActions,
  ChatGroupData,
  ChatGroupSnapshot,
  ChatGroupState,
  ChatGroupTile,
} from './chat-group-state.ts';

// Where the window learns what each pane's chat shows. A chat publishes with every streamed piece of text, so readers are
// told only of what they read: one group whole, or a tile for each group that leaves the transcript out.
const DATA = [
  'entries',
  'streaming',
  'currentSessionId',
  'hidden',
  'paneHidden',
  'askQuestions',
  'childSessionIds',
  'sideChat',
  'currentSessionProject',
] as const satisfies readonly (keyof ChatGroupData)[];

interface Group {
  latest: ChatGroupState;
  snapshot: ChatGroupSnapshot;
}

export class ChatGroupRegistry {
  readonly #groups = new Map<string, Group>();
  /**
   * Kept apart from the groups, so a listener may subscribe before the first publish and stays
   * through a retract and a later return.
   */
  readonly #listeners = new Map<string, Set<() => void>>();
  readonly #tileListeners = new Set<() => void>();
  #tiles: readonly ChatGroupTile[] = Object.freeze([]);

  readonly publish = (chatGroupId: string, state: ChatGroupState): void => {
    const group = this.#groups.get(chatGroupId);
    const isSame = group && DATA.every((field) => group.latest[field] === state[field]);
    if (isSame) {
      group.latest = state; // its actions may be new
      return;
    }
    // Stored before anyone is woken, so listeners already read the new state. Setting an existing
    // key keeps its place in the Map, which gives the tiles a stable order.
    this.#groups.set(chatGroupId, { latest: state, snapshot: this.#snapshotOf(chatGroupId, state) });
    this.#refreshTiles();
    this.#wake(chatGroupId);
  };

  readonly retract = (chatGroupId: string): void => {
    if (!this.#groups.delete(chatGroupId)) return;
    this.#refreshTiles();
    this.#wake(chatGroupId);
  };

  readonly read = (chatGroupId: string): ChatGroupSnapshot | null => this.#groups.get(chatGroupId)?.snapshot ?? null;

  readonly subscribe = (chatGroupId: string, listener: () => void): (() => void) => {
    const listeners = this.#listeners.get(chatGroupId) ?? new Set();
    this.#listeners.set(chatGroupId, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      // The identity check matters when a stop function runs twice: its own set is empty, but a
      // newer set with other listeners may stand under this id and must stay.
      if (listeners.size === 0 && this.#listeners.get(chatGroupId) === listeners) this.#listeners.delete(chatGroupId);
    };
  };

  readonly readTiles = (): readonly ChatGroupTile[] => this.#tiles;

  readonly subscribeTiles = (listener: () => void): (() => void) => {
    this.#tileListeners.add(listener);
    return () => void this.#tileListeners.delete(listener);
  };

  #wake(chatGroupId: string): void {
    // Iterates over a copy, so listeners that subscribe or unsubscribe while being called don't
    // alter this round.
    for (const listener of [...(this.#listeners.get(chatGroupId) ?? [])]) listener();
  }

  #refreshTiles(): void {
    const tiles = [...this.#groups].map(([chatGroupId, { snapshot }]) => tileOf(chatGroupId, snapshot));
    // Without the length check, going from [a, b] to [a] would pass as unchanged.
    const isSame = tiles.length === this.#tiles.length && tiles.every((tile, at) => isSameTile(tile, this.#tiles[at]!));
    if (isSame) return;
    this.#tiles = Object.freeze(tiles);
    for (const listener of [...this.#tileListeners]) listener();
  }

  /** A reader may keep a snapshot for long: its actions reach whatever the chat offers when they are called. */
  #snapshotOf(chatGroupId: string, state: ChatGroupState): ChatGroupSnapshot {
    // Looked up by id at each call: undefined once the group is retracted, and the new chat's
    // state if the id is published again.
    const latest = () => this.#groups.get(chatGroupId)?.latest;
    const data = Object.fromEntries(DATA.map((field) => [field, state[field]])) as unknown as ChatGroupData;
    const actions: ChatGroupActions = {
      resolveAskQuestion: (requestId) => latest()?.resolveAskQuestion(requestId),
      applyLoadedSession: (entries) => latest()?.applyLoadedSession(entries),
      applyInitialSession: (entries) => latest()?.applyInitialSession(entries),
      clearForNewChat: () => latest()?.clearForNewChat(),
      resetForNewSession: () => latest()?.resetForNewSession(),
      restoreSubAgentSpawns: (spawns) => latest()?.restoreSubAgentSpawns(spawns),
      ask: async (...message) => latest()?.ask(...message),
      // A retracted group answers false, as a load that did not succeed.
      loadSession: async (sessionId) => (await latest()?.loadSession(sessionId)) ?? false,
      prefillComposer: (text) => latest()?.prefillComposer(text),
      stageAppMessage: (text, appSource) => latest()?.stageAppMessage(text, appSource),
      appendSystemEntry: (text) => latest()?.appendSystemEntry(text),
      startNewChat: async (project, draft) => (await latest()?.startNewChat(project, draft)) ?? false,
    };
    return Object.freeze({ ...data, ...actions });
  }
}

function tileOf(chatGroupId: string, snapshot: ChatGroupSnapshot): ChatGroupTile {
  const { currentSessionId: sessionId, streaming, hidden, paneHidden, askQuestions, childSessionIds } = snapshot;
  const { sideChat } = snapshot;
  return Object.freeze({
    chatGroupId,
    sessionId,
    streaming,
    hidden,
    paneHidden,
    askQuestions,
    childSessionIds,
    sideChat,
  });
}

/**
 * Goes by the tile's own keys, so a field added in tileOf is compared as well.
 */
const isSameTile = (tile: ChatGroupTile, other: ChatGroupTile): boolean =>
  (Object.keys(tile) as (keyof ChatGroupTile)[]).every((field) => tile[field] === other[field]);
