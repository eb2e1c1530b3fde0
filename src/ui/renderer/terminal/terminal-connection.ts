/*
 * Keeps one view in step with the shell of its tab, as a state that goes from starting to running
 * or refused, and from running to ended. `start` asks the host for a shell and sorts out the
 * output that arrived before the answer. Host events are matched by tab and session before they
 * touch the state or reach the view. Each new state replaces the old object and is announced to
 * subscribers, while input and control requests go out only when a shell runs.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { Emitter } from '../../../shared/event.ts';
import {
  sameTerminalSession,
  type TerminalControlAction,
  type TerminalControlState,
  type TerminalDataEvent,
  type TerminalPurpose,
  type TerminalSessionInfo,
  type TerminalSpawnRefusal,
} from '../../../shared/terminal-session.ts';
import type { QorApi } from '../qor-api.ts';

export type TerminalBridge = QorApi['terminal'];

/**
 * Only `running` and `ended` carry a session, and `#isOurs` relies on that. `control` is missing
 * until the host has told it.
 */
export type TerminalState =
  | { kind: 'starting' }
  | { kind: 'running'; session: TerminalSessionInfo; control?: TerminalControlState }
  | { kind: 'ended'; session: TerminalSessionInfo; exitCode: number }
  | { kind: 'refused'; reason: TerminalSpawnRefusal; message: string };

export interface TerminalSize {
  cols: number;
  rows: number;
}

interface ConnectionNeeds {
  api: TerminalBridge;
  tabId: string;
  purpose: TerminalPurpose;
  cwd: string | null;
  /** Where it starts when that folder was refused. */
  projectRoot: string | null;
  /** `replayed` output was shown before: it must not be answered again. */
  onOutput: (chunk: string, replayed: boolean) => void;
  /** Marks in the output that carry the token tell where commands begin. */
  onSession: (session: TerminalSessionInfo, markerToken: string) => void;
}

// One view's hold on the shell of a tab. The shell runs on without it, and the next view joins it.
export class TerminalConnection implements Disposable {
  readonly #needs: ConnectionNeeds;
  readonly #changed = new Emitter<void>();
  readonly #releases: (() => void)[];
  #state: TerminalState = { kind: 'starting' };
  /** Came before it was known which session they belong to. */
  #early: TerminalDataEvent[] | undefined;
  /**
   * The last size asked for, also while no shell runs.
   */
  #size: TerminalSize | undefined;
  #isOver = false;

  constructor(needs: ConnectionNeeds) {
    this.#needs = needs;
    const { api, tabId, onOutput } = needs;
    // Listening begins before `start` is called, so output sent ahead of the spawn answer is not
    // lost.
    this.#releases = [
      api.onData((event) => {
        if (event.tabId !== tabId) return;
        // The array exists only while a spawn is under way; then the session is unknown and the
        // event has to wait.
        if (this.#early) this.#early.push(event);
        else if (this.#isOurs(event)) onOutput(event.chunk, false);
      }),
      api.onExit((event) => {
        if (this.#state.kind !== 'running' || !this.#isOurs(event)) return;
        this.#show({ kind: 'ended', session: this.#state.session, exitCode: event.exitCode });
      }),
      api.onControl((event) => {
        if (this.#state.kind === 'running' && this.#isOurs(event)) {
          this.#show({ ...this.#state, control: event.control });
        }
      }),
    ];
  }

  /**
   * Both are fixed fields, and the snapshot stays the same object between changes, as
   * `useSyncExternalStore` requires.
   */
  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): TerminalState => this.#state;

  start = async (size: TerminalSize): Promise<void> => {
    const { api, tabId, purpose, onOutput, onSession } = this.#needs;
    // Must be read before `starting` replaces the refusal. With `/p/gone` refused, the next start
    // asks for `/p`.
    const cwd = this.#state.kind === 'refused' ? this.#needs.projectRoot : this.#needs.cwd;
    this.#early = [];
    this.#size = size;
    this.#show({ kind: 'starting' });
    // A rejected call becomes a refusal too, so failures take one path below.
    const result = await api
      .spawn({ tabId, lane: 'manual', purpose, ...(cwd !== null && { cwd }), ...size })
      .catch((error: unknown) => ({ ok: false, reason: 'spawn-failed', message: errorMessageOf(error) }) as const);
    // Nothing is awaited between here and the loop over `early`, so no newer chunk can overtake
    // the older ones.
    const early = this.#early;
    this.#early = undefined;
    // The view was disposed during the wait, and its callbacks must not be called any more.
    if (this.#isOver) return;
    if (!result.ok) {
      this.#show({ kind: 'refused', reason: result.reason, message: result.message });
      return;
    }
    const { session, replayed, blockMarkerToken } = result;
    // The order matters: the view needs the token before it gets output, and `#isOurs` matches
    // nothing until the state holds the session.
    onSession(session, blockMarkerToken);
    this.#show({ kind: 'running', session });
    for (const event of early) if (this.#isOurs(event)) onOutput(event.chunk, replayed);
    // Compared by identity: without a resize during the wait it is still the object passed in, and
    // a fresh shell gets no further resize.
    const wanted = this.#size;
    // Another view may have left the shell in its own size, and this one may have changed meanwhile.
    if (replayed || wanted !== size) this.resize(wanted);
    const answer = await api.control(session, 'get').catch(() => undefined);
    // A control event that came during the request is kept, as the answer may be older.
    if (answer?.ok && this.#state.kind === 'running' && !this.#state.control) {
      this.#show({ ...this.#state, control: answer.control });
    }
  };

  input = (data: string): void => {
    if (this.#state.kind === 'running') void this.#needs.api.input(this.#state.session, data).catch(logFailure);
  };

  resize = (size: TerminalSize): void => {
    this.#size = size;
    if (this.#state.kind !== 'running') return;
    void this.#needs.api.resize(this.#state.session, size.cols, size.rows).catch(logFailure);
  };

  /** Answers why it was refused. */
  control = async (action: TerminalControlAction): Promise<string | undefined> => {
    // Undefined also means success. A failed call is not caught here, so the caller has to handle
    // it.
    if (this.#state.kind !== 'running') return undefined;
    const answer = await this.#needs.api.control(this.#state.session, action);
    return answer.ok ? undefined : answer.error;
  };

  [Symbol.dispose](): void {
    this.#isOver = true;
    for (const release of this.#releases) release();
  }

  #isOurs(event: Parameters<typeof sameTerminalSession>[0]): boolean {
    // An ended session still matches, so output that trails its exit is shown.
    return 'session' in this.#state && sameTerminalSession(this.#state.session, event);
  }

  /**
   * The state is set before the event fires, because listeners read the snapshot when they are
   * called.
   */
  #show(state: TerminalState): void {
    this.#state = state;
    this.#changed.fire();
  }
}

const logFailure = (error: unknown) => console.warn('[qor] a terminal did not answer:', error);
