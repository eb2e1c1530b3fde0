// Owns every terminal of the application. A tab has one owner window and at most one shell in each lane; a request for a
// lane that runs already joins it, and one for a lane that is just closing waits until the old shell has gone.
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isTerminalTabId } from '../../shared/main-layout.ts';
import {
  isTerminalLane,
  isTerminalPurpose,
  sameTerminalSession,
  type TerminalControlEvent,
  type TerminalDataEvent,
  type TerminalExitEvent,
  terminalLaneKey,
  type TerminalPurpose,
  type TerminalSessionRef,
  type TerminalSpawnRefusal,
  type TerminalSpawnRequest,
  type TerminalSpawnResult,
} from '../../shared/terminal-session.ts';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import { createLogger } from '../logging/logger.ts';
import { type LaneSpawn, spawnHostTerminalPty } from './host-lane.ts';
import { checkTerminalCwd } from './terminal-cwd.ts';
import type { TerminalRecord } from './terminal-record.ts';
import { terminalSize } from './terminal-size.ts';

/**
 * Counts reservations, which only manual lanes make, so agent terminals do not use up a place.
 */
const MAX_TERMINAL_TABS = 64;
/**
 * Measured in UTF-8 bytes and not in characters: "é" counts as two.
 */
const MAX_INPUT_BYTES = 1024 * 1024;
/**
 * Longer than the 3000 ms after which a closing record kills its shell by force, so a stubborn
 * shell normally goes before a waiting request gives up.
 */
const CLOSING_WAIT_MS = 5000;
const SHUTDOWN_MS = 1000;

const log = createLogger('terminal');

export interface TerminalEvents {
  data(windowId: number, event: TerminalDataEvent): void;
  exit(windowId: number, event: TerminalExitEvent): void;
  control(windowId: number, event: TerminalControlEvent): void;
}

/** A conversation's own terminal. */
export interface ConversationTab {
  readonly sessionId: string;
  readonly ownerWindowId: number;
  readonly initialCwd?: string;
}

/** The terminals in which agents type. Absent where no sandbox can hold a shell. */
export interface AgentLanes {
  readonly spawn: (spawn: LaneSpawn, sessionId: string) => Promise<TerminalRecord>;
  /** Whether the sandbox around the terminal is still the one that it was started in. */
  readonly isContained: (record: TerminalRecord) => boolean;
}

export interface TerminalManagerNeeds {
  readonly events: TerminalEvents;
  readonly agentLanes?: AgentLanes;
  readonly checkCwd?: typeof checkTerminalCwd;
}

/**
 * With a null owner the shell runs unseen: no events are sent for it, and the lookups that take a
 * window id do not find it.
 */
export interface OwnedSpawnRequest extends TerminalSpawnRequest {
  readonly ownerWindowId: number | null;
}

/**
 * Made by the first manual spawn of a tab and kept when its shell ends or fails to start, so that
 * a later spawn finds the same owner and directory. Closing the tab or shutting down removes it.
 */
interface Reservation {
  readonly ownerWindowId: number | null;
  initialCwd?: string;
  purpose?: TerminalPurpose;
}

/**
 * The promise settles with a refusal when the start fails, so those who join it need no error
 * handling of their own.
 */
interface Spawning {
  readonly promise: Promise<TerminalSpawnResult>;
  readonly cancel: () => void;
}

type InputResult = { ok: true } | { ok: false; error: 'stale-terminal-session' | 'invalid-params' };

const refuse = (reason: TerminalSpawnRefusal, message: string): TerminalSpawnResult => ({ ok: false, reason, message });
const CANCELLED = 'terminal spawn cancelled';

export class TerminalManager {
  readonly #needs: TerminalManagerNeeds;
  /**
   * Reservations and conversation tabs are keyed by tab id, the maps below them by lane key.
   */
  readonly #reservations = new Map<string, Reservation>();
  readonly #conversationTabs = new Map<string, ConversationTab>();
  /**
   * A record stays here while it is closing and leaves with its exit. That is how a new request
   * notices that the lane is not free yet.
   */
  readonly #live = new Map<string, TerminalRecord>();
  /** What can be read: also shells that have ended, until their tab goes. */
  readonly #published = new Map<string, TerminalRecord>();
  readonly #spawning = new Map<string, Spawning>();
  /**
   * Several requests may wait for the same lane, each with its own way to be cancelled.
   */
  readonly #closingWaiters = new Map<string, Set<() => void>>();
  #isShuttingDown = false;

  constructor(needs: TerminalManagerNeeds) {
    this.#needs = needs;
  }

  /**
   * Between the checks and the entry that #begin makes in #spawning nothing is awaited, unless the
   * lane is occupied. Two requests in a row therefore cannot both start a shell: the second finds
   * the first and joins it. An await added on that path would break this.
   */
  async spawnTerminal(request: OwnedSpawnRequest, closingWaitMs = CLOSING_WAIT_MS): Promise<TerminalSpawnResult> {
    const refusal = this.#refusalOf(request) ?? this.#reserve(request);
    if (refusal) return refusal;
    const key = terminalLaneKey(request);
    const live = this.#live.get(key);
    if (live?.closing) {
      const state = await this.#awaitGone(key, live, closingWaitMs);
      if (state === 'cancelled') return refuse('spawn-failed', CANCELLED);
      // Starts again from the checks, because the tab may have changed hands during the wait. When
      // several requests waited, the first to come back begins a shell and the others join it.
      if (state === 'gone') return this.spawnTerminal(request, closingWaitMs);
      return refuse('still-closing', 'the previous shell for this tab is still closing');
    }
    if (live) return this.#attach(live);
    const running = this.#spawning.get(key);
    if (running) {
      // The joiner gets no output of its own here: the owner check has made sure that both
      // requests name the same window, and #start sends it the first output.
      const result = await running.promise;
      return result.ok ? { ...result, replayed: true } : result;
    }
    return this.#begin(key, request);
  }

  /**
   * The checks go from the form of the request to its ownership and end with the shutdown, all
   * before #reserve, so a refused request leaves no reservation behind.
   */
  #refusalOf(request: OwnedSpawnRequest): TerminalSpawnResult | undefined {
    const { tabId, lane, purpose } = request;
    if (typeof tabId !== 'string' || tabId === '') return refuse('bad-request', 'missing tabId');
    if (!isTerminalTabId(tabId)) return refuse('bad-request', 'tabId is not a terminal tab id');
    if (!isTerminalLane(lane)) return refuse('bad-request', 'invalid terminal lane');
    const conversation = this.#conversationTabs.get(tabId);
    // A manual tab without a reservation has no owner yet, and the window that asks first becomes
    // it. An agent lane must have been announced with addConversationTab.
    const owner = lane === 'agent' ? conversation : this.#reservations.get(tabId);
    if (lane === 'agent' && !owner) return refuse('no-terminal', 'terminal has no owning conversation');
    if (lane === 'manual' && conversation) {
      return refuse('bad-request', 'terminal identity is reserved for a conversation');
    }
    if (lane === 'manual' ? !isTerminalPurpose(purpose) : purpose !== undefined) {
      const message = 'a host terminal mount declares its purpose; a conversation terminal has none';
      return refuse('bad-request', message);
    }
    if (owner && owner.ownerWindowId !== request.ownerWindowId) {
      log.warn({ tabId }, 'terminal: refused a spawn for a tab another window owns');
      return refuse('bad-request', 'terminal tab belongs to another window');
    }
    return this.#isShuttingDown ? refuse('spawn-failed', 'Terminal shutdown is already in progress') : undefined;
  }

  /**
   * Only a new tab can meet the limit: with 64 tabs reserved a 65th is refused, while another
   * spawn for one of the 64 goes on.
   */
  #reserve({ tabId, lane, cwd, purpose, ownerWindowId }: OwnedSpawnRequest): TerminalSpawnResult | undefined {
    if (lane === 'agent') return undefined;
    let reservation = this.#reservations.get(tabId);
    if (!reservation) {
      if (this.#reservations.size >= MAX_TERMINAL_TABS) return refuse('too-many-terminals', 'too many terminal tabs');
      reservation = { ownerWindowId, ...(typeof cwd === 'string' && { initialCwd: cwd }) };
      this.#reservations.set(tabId, reservation);
    }
    // The latest request decides, so placement follows a tab that is mounted elsewhere.
    if (purpose) reservation.purpose = purpose;
    return undefined;
  }

  /**
   * Whichever comes first decides: the end of the old shell, a cancellation by killTerminal or the
   * shutdown, or the time limit.
   */
  async #awaitGone(key: string, live: TerminalRecord, waitMs: number): Promise<'gone' | 'cancelled' | 'late'> {
    const cancelled = Promise.withResolvers<'cancelled'>();
    const cancel = () => cancelled.resolve('cancelled');
    const waiters = this.#closingWaiters.get(key) ?? new Set();
    this.#closingWaiters.set(key, waiters.add(cancel));
    const over = new AbortController();
    try {
      // Aborting the timer in the finally block rejects this promise. The catch keeps that from
      // becoming an unhandled rejection, and its value no longer matters once the race is decided.
      const late = delay(waitMs, 'late' as const, { signal: over.signal }).catch(() => 'late' as const);
      return await Promise.race([live.gone.then(() => 'gone' as const), cancelled.promise, late]);
    } finally {
      over.abort();
      waiters.delete(cancel);
      // The entry may go only with its last waiter, or killTerminal could not reach the others.
      if (waiters.size === 0) this.#closingWaiters.delete(key);
    }
  }

  #attach(live: TerminalRecord): TerminalSpawnResult {
    if (live.ref.lane === 'agent' && !this.#needs.agentLanes?.isContained(live)) {
      return refuse('not-shell-contained', 'agent terminal containment changed; close and reopen the tab');
    }
    // takeReplay drops what the pacer still holds, as the replay contains it already. Without that
    // the window would show the same output twice.
    this.#sendData(live, live.takeReplay());
    return started(live, true);
  }

  /**
   * Wraps #start with what it takes to undo it. The spawn functions add their cleanup steps to the
   * list, and a failure or a cancellation runs them, the latest first.
   */
  #begin(key: string, request: OwnedSpawnRequest): Promise<TerminalSpawnResult> {
    const abort = new AbortController();
    const releases: (() => unknown)[] = [];
    const release = async () => {
      // The splice empties the list before the first step runs, so a cancellation followed by the
      // failure that it causes does not run a step twice.
      for (const step of releases.splice(0).reverse()) {
        try {
          await step();
        } catch (error) {
          log.warn({ tabId: request.tabId, err: error }, 'terminal: a failed start left something behind');
        }
      }
    };
    // The cleanup begins at once and does not wait for #start to notice the signal. After a
    // successful start the list is empty and this has no effect on the shell.
    const cancel = () => {
      abort.abort(new Error(CANCELLED));
      void release();
    };
    const promise = this.#start(key, request, abort.signal, releases).catch(async (error: unknown) => {
      await release();
      return refuse('spawn-failed', errorMessageOf(error));
    });
    const spawning = { promise, cancel };
    this.#spawning.set(key, spawning);
    // This handler is attached before anyone can join, so the lane is no longer marked as starting
    // when the joiners continue.
    return promise.finally(() => {
      if (this.#spawning.get(key) === spawning) this.#spawning.delete(key);
    });
  }

  /**
   * Finds the directory, starts the shell in the sandbox or on the host, and only then enters the
   * record in the maps. Whatever it throws becomes a 'spawn-failed' refusal in #begin.
   */
  async #start(
    key: string,
    request: OwnedSpawnRequest,
    signal: AbortSignal,
    releases: (() => unknown)[],
  ): Promise<TerminalSpawnResult> {
    const { tabId, lane, ownerWindowId } = request;
    const reservation = this.#reservations.get(tabId);
    const conversation = this.#conversationTabs.get(tabId);
    // A tab remembers where it started: after a shell in /work has ended, a request without a cwd
    // begins in /work again.
    const wanted = request.cwd ?? (reservation ?? conversation)?.initialCwd;
    const place = (this.#needs.checkCwd ?? checkTerminalCwd)(wanted);
    if (!place.ok) throw new Error(place.message);
    const spawn: LaneSpawn = {
      ...{ ownerWindowId, signal },
      request: { ...request, cwd: place.cwd },
      listener: { output: this.#output, exit: this.#exit },
      onCleanup: (release) => releases.push(release),
    };
    const { agentLanes } = this.#needs;
    // Must come before the choice below, which would otherwise give an agent request without a
    // sandbox a shell on the host.
    if (lane === 'agent' && !(agentLanes && conversation))
      throw new Error('no sandbox here can hold an agent terminal');
    const record =
      agentLanes && conversation
        ? await agentLanes.spawn(spawn, conversation.sessionId)
        : await spawnHostTerminalPty(spawn);
    // The lane may have been killed during the await. From here to the entry in #live nothing is
    // awaited, so a cancellation comes either before this check or when killTerminal finds the
    // record in #live.
    signal.throwIfAborted();
    // Its exit has already been reported, at a time when #live did not hold it. Entered now, the
    // record would never be removed and would block the lane.
    if (record.exited) throw new Error('the shell ended as soon as it was started');
    releases.length = 0; // from here on they belong to the record
    this.#live.set(key, record);
    this.#published.set(key, record);
    record.control?.onChange((control) => {
      if (this.#isLive(record) && ownerWindowId !== null) {
        this.#needs.events.control(ownerWindowId, { ...record.ref, control });
      }
    });
    // #output drops whatever arrives before the record is in #live, so the first output, and the
    // notices of the sandbox, reach the window from here.
    this.#sendData(record, record.takeReplay());
    // Kept only after success, so a directory that failed in a later request does not become the
    // default of the tab.
    if (reservation && reservation.ownerWindowId === ownerWindowId) reservation.initialCwd = place.cwd;
    return started(record, false);
  }

  /**
   * Arrow functions, because they are handed over as plain values in the listener and still need
   * this manager.
   */
  readonly #output = (record: TerminalRecord, chunk: string): void => {
    if (this.#isLive(record)) this.#sendData(record, chunk);
  };

  /**
   * The record resolves its gone promise after this returns, so a request that waited for it finds
   * the lane free. The entry in #published stays, which keeps the commands of an ended shell
   * readable.
   */
  readonly #exit = (record: TerminalRecord, event: TerminalExitEvent): void => {
    const { ownerWindowId } = record.parts;
    if (ownerWindowId !== null) this.#needs.events.exit(ownerWindowId, event);
    if (this.#isLive(record)) this.#live.delete(terminalLaneKey(record.ref));
  };

  #sendData(record: TerminalRecord, chunk: string): void {
    const { ownerWindowId } = record.parts;
    if (chunk !== '' && ownerWindowId !== null) this.#needs.events.data(ownerWindowId, { ...record.ref, chunk });
  }

  /**
   * Compares the object and not the key, since a later shell in the same lane has the same key.
   */
  #isLive = (record: TerminalRecord): boolean => this.#live.get(terminalLaneKey(record.ref)) === record;

  /** The running shell that the reference names, when it belongs to the window. */
  liveRecord(ref: TerminalSessionRef, windowId: number): TerminalRecord | undefined {
    // The key names just the lane. The session must match as well, or a reference to an earlier
    // shell would reach its successor.
    const record = this.#live.get(terminalLaneKey(ref));
    const isMeant = record && sameTerminalSession(record.ref, ref) && record.parts.ownerWindowId === windowId;
    // A closing record is still in #live, but it takes no more input.
    return isMeant && !record.exited && !record.closing ? record : undefined;
  }

  /** The same, also when the shell has ended and only its commands can be read. */
  readableRecord(ref: TerminalSessionRef, windowId: number): TerminalRecord | undefined {
    const record = this.recordOfTab(ref, windowId);
    return record && sameTerminalSession(record.ref, ref) ? record : undefined;
  }

  /**
   * Gives the latest published shell of the lane whatever its session is; readableRecord adds that
   * check.
   */
  recordOfTab(lane: Pick<TerminalSessionRef, 'tabId' | 'lane'>, windowId: number): TerminalRecord | undefined {
    const record = this.#published.get(terminalLaneKey(lane));
    return record?.parts.ownerWindowId === windowId ? record : undefined;
  }

  /** Where the window shows the tab. */
  placement(windowId: number, tabId: string): TerminalPurpose | undefined {
    const reservation = this.#reservations.get(tabId);
    return reservation?.ownerWindowId === windowId ? reservation.purpose : undefined;
  }

  writeTerminalInput(ref: TerminalSessionRef, windowId: number, data: unknown): InputResult {
    const record = this.liveRecord(ref, windowId);
    if (!record) return { ok: false, error: 'stale-terminal-session' };
    // Input is taken whole or not at all: of 1,048,577 ASCII characters none is written.
    if (typeof data !== 'string' || Buffer.byteLength(data) > MAX_INPUT_BYTES) {
      return { ok: false, error: 'invalid-params' };
    }
    record.writeInput(data);
    return { ok: true };
  }

  resizeTerminal(ref: TerminalSessionRef, windowId: number, size: { cols?: unknown; rows?: unknown }): InputResult {
    const record = this.liveRecord(ref, windowId);
    if (!record) return { ok: false, error: 'stale-terminal-session' };
    // Unusable sizes are replaced and not refused, so a resize fails only for a stale session.
    const { cols, rows } = terminalSize(size);
    record.resize(cols, rows);
    return { ok: true };
  }

  /**
   * Reaches a lane at each stage: requests that wait for it, a shell being started and one that
   * runs. On a record that is closing already, close does nothing.
   */
  killTerminal(laneKey: string): void {
    for (const cancel of this.#closingWaiters.get(laneKey) ?? []) cancel();
    this.#spawning.get(laneKey)?.cancel();
    this.#live.get(laneKey)?.close();
  }

  /** The user closed the tab. */
  closeTab(tabId: string, windowId: number): boolean {
    // An unknown tab has no owner and ends here too, as does one of another window.
    if (this.#reservations.get(tabId)?.ownerWindowId !== windowId) return false;
    this.#reservations.delete(tabId);
    this.#withdraw(terminalLaneKey({ tabId, lane: 'manual' }));
    return true;
  }

  addConversationTab(tabId: string, tab: ConversationTab): void {
    this.#conversationTabs.set(tabId, tab);
  }

  /** Answers when the shell and whatever was just being started have gone. */
  removeConversationTab(tabId: string): Promise<unknown>[] {
    const key = terminalLaneKey({ tabId, lane: 'agent' });
    // Collected before #withdraw sets the ends in motion. An idle lane gives an empty list.
    const ends = [this.#live.get(key)?.gone, this.#spawning.get(key)?.promise].filter((end) => end !== undefined);
    this.#conversationTabs.delete(tabId);
    this.#withdraw(key);
    return ends;
  }

  /** Nobody is starting a shell for the tab, and none runs. */
  isUnused(laneKey: string): boolean {
    // A shell that is closing still counts as running until its exit.
    return !this.#live.has(laneKey) && !this.#spawning.has(laneKey);
  }

  #withdraw(laneKey: string): void {
    // Takes away reading at once, although the shell may need some time to end.
    this.#published.delete(laneKey);
    this.killTerminal(laneKey);
  }

  /** No terminal outlives its window. */
  releaseWindowTerminals(windowId: number): void {
    // Goes over a copy of the keys because closeTab deletes from the map; it skips the tabs of
    // other windows. Conversation tabs are not touched here.
    for (const tabId of [...this.#reservations.keys()]) this.closeTab(tabId, windowId);
  }

  /** Nothing starts afterwards. Answers how many shells were ended. */
  async shutdownTerminals(deadlineMs = SHUTDOWN_MS): Promise<number> {
    // Windows gets at least the time of the policy. A deadline of zero stays zero everywhere and
    // means not to wait.
    const isSlow = process.platform === 'win32' && deadlineMs > 0;
    const deadline = isSlow ? Math.max(deadlineMs, TOOL_TIMEOUT_POLICY.windowsPtyShutdownMs) : deadlineMs;
    // Set before anything is ended, so a request that arrives during the wait below cannot start a
    // shell.
    this.#isShuttingDown = true;
    this.#reservations.clear();
    this.#conversationTabs.clear();
    for (const waiters of this.#closingWaiters.values()) for (const cancel of waiters) cancel();
    const spawns = [...this.#spawning.values()];
    for (const { cancel } of spawns) cancel();
    const records = [...this.#live.values()].filter(({ exited }) => !exited);
    this.#published.clear();
    for (const record of records) record.closeAtOnce();
    if (records.length === 0 && spawns.length === 0) return 0;
    const over = new AbortController();
    // The cancelled starts are waited for too, because their promises settle only after their
    // cleanup.
    const ends = Promise.all([...records.map(({ gone }) => gone), ...spawns.map(({ promise }) => promise)]);
    // An ordinary timer: without it Node could end in the middle of the wait.
    const late = delay(deadline, false, { signal: over.signal }).catch(() => false);
    const isInTime = await Promise.race([ends.then(() => true), late]);
    // Clears the timer, which would otherwise keep the process alive until the deadline.
    over.abort();
    if (!isInTime) {
      // Read after the wait, so only starts that are still unfinished are counted.
      const inFlight = this.#spawning.size;
      const left = records.filter(({ exited }) => !exited).length;
      if (inFlight > 0) {
        log.warn({ inFlight, deadline }, 'terminal: shutdown deadline expired with in-flight spawns');
      }
      if (left > 0) log.warn({ left }, 'terminal: shutdown deadline expired with live PTYs');
    }
    // Cancelled starts are not included: three shells and one start give 3.
    return records.length;
  }
}

/**
 * Declared below the class that uses it, which works because it is first called when the module
 * has been evaluated.
 */
const started = (record: TerminalRecord, replayed: boolean): TerminalSpawnResult => ({
  ok: true,
  tabId: record.ref.tabId,
  replayed,
  session: record.info,
  blockMarkerToken: record.blocks.viewToken,
});
