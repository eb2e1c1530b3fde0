import { randomUUID } from 'node:crypto';
import { CHANNELS } from '../../../contract/channels.ts';
import type { AppWindow, Download } from '../../../desktop/types.ts';
import type { BrowserActionRecord, ObservedDownloadState } from '../../../shared/browser-observation.ts';
import { OBSERVATION_LIMITS as limits, parseObservationAck } from '../../../shared/observation.ts';
import { onAgentObservationTurnEnd, onAgentObservationTurnStart } from '../../conversation/agent-observation.ts';
import { emit } from '../../ipc/handle.ts';
import type { ObservationDaemon } from '../../observation/observation-daemon.ts';
import type { ActionElement } from '../actions/types.ts';
import type { BrowserGuest, BrowserTabAuthority } from '../contracts.ts';
import type { SessionWindow } from '../tabs/session-window.ts';
import { recordOfAction, withDownload, withElement } from './action-record.ts';
import { LivePreviews, type PreviewAnswer } from './live-previews.ts';
import {
  type BrowserObservationSink,
  type ObservedAction,
  type ObservedCommand,
  setAgentBrowserObservationSink,
} from './observe-command.ts';

// In the window that shows a conversation, the user sees what its agent does in the browser. What the window gets belongs
// to one turn, and ends with it, with the window's page and with the conversation.

export interface BrowserObservationNeeds {
  readonly daemon: ObservationDaemon;
  readonly tabs: Pick<BrowserTabAuthority, 'liveTabInWindow' | 'endTurnControl'>;
  readonly windowOf: (sessionId: string) => SessionWindow | null;
  /** The window that shows this very conversation. */
  readonly hostOf: (sessionId: string) => AppWindow | undefined;
}

export interface ObservationView {
  readonly id: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly hostSessionId: string;
  readonly window: AppWindow;
  readonly lifetime: DisposableStack;
}

interface Command {
  readonly view: ObservationView;
  readonly guest: BrowserGuest;
  readonly isCurrent: () => boolean;
  record: BrowserActionRecord;
  expectedUrl: string | undefined;
  lostDownloads: boolean;
}

export type ObservationAnswer = { ok: true } | { ok: false; error: 'unauthorized' | 'bad-request' };

export class BrowserObservation implements BrowserObservationSink, Disposable {
  readonly #needs: BrowserObservationNeeds;
  readonly #views = new Map<string, ObservationView>();
  readonly #turns = new Map<string, string>();
  /** By the page that each works on. */
  readonly #commands = new Map<number, Command>();
  readonly #previews: LivePreviews;
  readonly #lifetime = new DisposableStack();
  #downloads = 0;

  constructor(needs: BrowserObservationNeeds) {
    this.#needs = needs;
    this.#previews = new LivePreviews({ tabs: needs.tabs, isCurrent: (view) => this.#isCurrent(view) });
    needs.daemon.registerAdapter({ source: 'browser', dispose: () => this[Symbol.dispose]() });
    this.#lifetime.defer(() => setAgentBrowserObservationSink(undefined));
    setAgentBrowserObservationSink(this);
    this.#lifetime.defer(onAgentObservationTurnStart((sessionId, turnId) => this.#turnStarted(sessionId, turnId)));
    this.#lifetime.defer(onAgentObservationTurnEnd((sessionId, turnId) => this.#turnEnded(sessionId, turnId)));
  }

  async begin({ identity, tab, guest, action, isCurrent, expectedUrl }: ObservedAction): Promise<ObservedCommand> {
    const assertAvailable = () => {
      if (this.#lifetime.disposed || !isCurrent()) throw new Error('Browser observation command is unavailable.');
    };
    assertAvailable();
    if (this.#commands.has(guest.id)) throw new Error('Browser observation command already active.');
    if (this.#commands.size >= limits.maxViews) throw new Error('Browser observation command limit exceeded.');
    const view = this.#viewFor(identity, tab.windowId);
    const record = recordOfAction(action, tab, guest);
    const command: Command = { view, guest, isCurrent, record, expectedUrl, lostDownloads: false };
    this.#commands.set(guest.id, command);
    const endActivity = this.#previews.noteActivity(tab.handle, view.sessionId);
    const dispose = () => {
      if (this.#commands.get(guest.id) !== command) return;
      this.#commands.delete(guest.id);
      endActivity();
    };
    const assertRunning = () => {
      if (!isCurrent() || this.#commands.get(guest.id) !== command) {
        throw new Error('Browser observation command expired.');
      }
    };
    try {
      if (action === 'tab-close') await this.#previews.end(view, tab.handle);
      assertAvailable();
    } catch (error) {
      dispose();
      throw error;
    }
    return {
      target(element: ActionElement, url?: string) {
        assertRunning();
        command.record = withElement(command.record, element);
        command.expectedUrl = url ?? command.expectedUrl;
      },
      complete: () => {
        assertRunning();
        if (!this.#isCurrent(view)) return;
        this.#publish(view, {
          ...command.record,
          ...(!guest.destroyed && recordOfAction(action, tab, guest, command.record)),
        });
        if (command.lostDownloads) this.#requireResync(view);
      },
      dispose,
    };
  }

  /** A file that the agent's action brought is part of what it did. */
  observeDownload({ contents, url, on }: Pick<Download, 'contents' | 'url' | 'on'>): void {
    const command = contents && this.#commands.get(contents.id);
    if (!command?.isCurrent() || !this.#isCurrent(command.view) || command.expectedUrl !== url) return;
    if (this.#downloads >= limits.maxViews) {
      command.lostDownloads = true;
      return;
    }
    this.#downloads += 1;
    const { view, record } = command;
    const tell = (state: ObservedDownloadState) => {
      if (this.#isCurrent(view)) this.#publish(view, withDownload(record, state));
    };
    tell('started');
    const stop = on('progress', ({ state }) => {
      if (state === 'inProgress') return;
      stop();
      this.#downloads -= 1;
      tell(state === 'canceled' ? 'cancelled' : 'completed');
    });
  }

  acknowledge(contentsId: number, request: unknown): ObservationAnswer {
    const ack = parseObservationAck(request);
    if (!ack) return { ok: false, error: 'bad-request' };
    const view = this.#views.get(ack.sessionId);
    if (view?.id !== ack.targetId || view.window.contents.id !== contentsId || !this.#isCurrent(view)) {
      return { ok: false, error: 'unauthorized' };
    }
    if (ack.action === 'release') this.#release(view, false);
    else this.#needs.daemon.acknowledge(view.id, ack.seq);
    return { ok: true };
  }

  requestPreview(contentsId: number, request: unknown): Promise<PreviewAnswer> {
    return this.#previews.answer(contentsId, request, (sessionId) => this.#views.get(sessionId));
  }

  endSessions(isEnded: (sessionId: string) => boolean): void {
    for (const view of this.#views.values()) if (isEnded(view.sessionId)) this.#release(view, true);
  }

  [Symbol.dispose](): void {
    if (this.#lifetime.disposed) return;
    this.endSessions(() => true);
    this.#lifetime.dispose();
  }

  #isCurrent(view: ObservationView): boolean {
    const { window, hostSessionId, sessionId } = view;
    return (
      this.#views.get(sessionId) === view &&
      !window.destroyed &&
      !window.contents.destroyed &&
      this.#needs.hostOf(hostSessionId) === window
    );
  }

  #viewFor({ sessionId, turnId }: ObservedAction['identity'], windowId: number): ObservationView {
    if (this.#turns.get(sessionId) !== turnId) throw new Error('Browser observation turn is no longer current.');
    const hostSessionId = this.#needs.windowOf(sessionId)?.hostSessionId;
    const window = hostSessionId === undefined ? undefined : this.#needs.hostOf(hostSessionId);
    if (!window || hostSessionId === undefined) throw new Error('Browser observation session has no window.');
    if (window.id !== windowId) throw new Error('Browser observation window identity mismatch.');
    const known = this.#views.get(sessionId);
    if (known?.turnId === turnId && known.window === window && this.#isCurrent(known)) return known;
    if (known) this.#release(known, true);
    for (const view of this.#views.values()) if (!this.#isCurrent(view)) this.#release(view, true);
    return this.#open({ sessionId, turnId, hostSessionId, window });
  }

  #open(facts: Omit<ObservationView, 'id' | 'lifetime'>): ObservationView {
    const view: ObservationView = { id: randomUUID(), ...facts, lifetime: new DisposableStack() };
    const { id, sessionId, hostSessionId, window, lifetime } = view;
    this.#needs.daemon.registerTarget({
      target: { id, path: 'browser', hostSessionId },
      ...{ sessionId, source: 'browser' },
      isCurrent: () => this.#isCurrent(view),
      onEvents: (events) => emit(window, CHANNELS.preview.observationEvents, events),
    });
    this.#views.set(sessionId, view);
    const end = () => this.#release(view, true);
    for (const event of ['did-navigate', 'render-process-gone', 'destroyed'] as const) {
      lifetime.defer(window.contents.on(event, end));
    }
    const timer = setInterval(() => {
      if (this.#isCurrent(view)) this.#previews.endForbidden(view);
      else end();
    }, limits.frameCheckIntervalMs).unref();
    lifetime.defer(() => clearInterval(timer));
    return view;
  }

  /** `tell`: the window forgets what it was shown. */
  #release(view: ObservationView, tell: boolean): void {
    if (this.#views.get(view.sessionId) !== view) return;
    view.lifetime.dispose();
    this.#previews.forget(view);
    for (const [guestId, command] of this.#commands) if (command.view === view) this.#commands.delete(guestId);
    if (tell) this.#needs.daemon.endTarget(view.id);
    else this.#needs.daemon.release(view.id);
    this.#views.delete(view.sessionId);
  }

  #publish(view: ObservationView, record: BrowserActionRecord): void {
    this.#needs.daemon.publish(view.id, { kind: 'action', before: null, after: record });
  }

  #requireResync(view: ObservationView): void {
    this.#needs.daemon.publish(view.id, { kind: 'status', before: null, after: { code: 'resync-required' } });
  }

  #turnStarted(sessionId: string, turnId: string): void {
    this.#turns.set(sessionId, turnId);
    const view = this.#views.get(sessionId);
    if (view && view.turnId !== turnId) this.#release(view, true);
  }

  #turnEnded(sessionId: string, turnId: string): void {
    const isLast = this.#turns.get(sessionId) === turnId;
    this.#needs.tabs.endTurnControl(sessionId, turnId, isLast);
    if (!isLast) return;
    this.#turns.delete(sessionId);
    const view = this.#views.get(sessionId);
    if (view) this.#release(view, true);
  }
}
