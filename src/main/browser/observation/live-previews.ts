import { CHANNELS } from '../../../contract/channels.ts';
import {
  type BrowserObservationPreviewMessage,
  type BrowserPreviewState,
  parseBrowserObservationPreviewRequest,
} from '../../../shared/browser-observation.ts';
import { OBSERVATION_LIMITS as limits } from '../../../shared/observation.ts';
import { emit } from '../../ipc/handle.ts';
import { createLogger } from '../../logging/logger.ts';
import type { BrowserGuest, BrowserTabAuthority } from '../contracts.ts';
import type { ObservationView } from './browser-observation.ts';
import { agentDrivesTab } from './observe-command.ts';
import { TabStream } from './tab-stream.ts';

const log = createLogger('browser');

export type PreviewAnswer =
  | { ok: true }
  | { ok: false; error: 'unauthorized' | 'bad-request' | 'not-previewing' | 'not-agent-tab' | 'preview-limit' };

interface Needs {
  readonly tabs: Pick<BrowserTabAuthority, 'liveTabInWindow'>;
  readonly isCurrent: (view: ObservationView) => boolean;
}

interface Preview {
  readonly view: ObservationView;
  readonly tabId: string;
  readonly guest: BrowserGuest;
  readonly stream: TabStream;
}

interface Activity {
  readonly sessionId: string;
  running: number;
  endedAt: number;
}

const refuse = (error: Exclude<PreviewAnswer, { ok: true }>['error']): PreviewAnswer => ({ ok: false, error });

/** Live pictures of the tabs in which an agent is at work, for the window that shows its conversation. */
export class LivePreviews {
  readonly #needs: Needs;
  readonly #previews = new Set<Preview>();
  readonly #activity = new Map<string, Activity>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Answers whom to tell when the work is done. */
  noteActivity(tabId: string, sessionId: string): () => void {
    const known = this.#activity.get(tabId);
    const activity = known?.sessionId === sessionId ? known : { sessionId, running: 0, endedAt: 0 };
    this.#activity.set(tabId, activity);
    activity.running += 1;
    return () => {
      activity.running -= 1;
      activity.endedAt = Date.now();
    };
  }

  async answer(
    contentsId: number,
    value: unknown,
    viewOf: (sessionId: string) => ObservationView | undefined,
  ): Promise<PreviewAnswer> {
    const request = parseBrowserObservationPreviewRequest(value);
    if (!request) return refuse('bad-request');
    const { action, targetId, tabId, frame } = request;
    const view = viewOf(request.sessionId);
    if (view?.id !== targetId || view.window.contents.id !== contentsId || !this.#needs.isCurrent(view)) {
      return refuse('unauthorized');
    }
    const running = this.#find(view, tabId);
    switch (action) {
      case 'stop':
        if (running) await this.#stop(running);
        return { ok: true };
      case 'rendered':
        running?.stream.rendered(frame);
        return running ? { ok: true } : refuse('not-previewing');
      case 'start':
        return this.#start(view, tabId, running);
    }
  }

  /** Waits until the page is free: it is about to close. */
  async end(view: ObservationView, tabId: string): Promise<void> {
    const preview = this.#find(view, tabId);
    if (preview) await this.#stop(preview, 'stopped');
  }

  endForbidden(view: ObservationView): void {
    for (const preview of this.#previews) {
      if (preview.view === view && !this.#isAllowed(view, preview.tabId, preview.guest))
        void this.#stop(preview, 'stopped');
    }
  }

  forget(view: ObservationView): void {
    for (const preview of this.#previews) if (preview.view === view) void this.#stop(preview);
    for (const [tabId, { sessionId }] of this.#activity) if (sessionId === view.sessionId) this.#activity.delete(tabId);
  }

  async #start(view: ObservationView, tabId: string, running: Preview | undefined): Promise<PreviewAnswer> {
    const guest = this.#needs.tabs.liveTabInWindow(tabId, view.window.id)?.guest;
    if (!guest || !this.#isAllowed(view, tabId, guest)) return refuse('not-agent-tab');
    if (running?.guest === guest) return { ok: true };
    if (running) await this.#stop(running);
    if (this.#previews.size >= limits.maxPreviews) return refuse('preview-limit');
    const tell = (message: Partial<BrowserObservationPreviewMessage>) => this.#send(view, tabId, message);
    const stream = new TabStream(guest, {
      picture: (picture) => {
        if (this.#isAllowed(view, tabId, guest))
          tell({ kind: 'frame', mimeType: 'image/jpeg', ...picture, ts: Date.now() });
        else void this.#stop(preview, 'stopped');
      },
      updating: () => tell({ kind: 'state', state: 'updating' }),
      failed: (error) => {
        log.warn('Browser preview failed. %s', error);
        void this.#stop(preview, 'error');
      },
    });
    const preview: Preview = { view, tabId, guest, stream };
    this.#previews.add(preview);
    return { ok: true };
  }

  #find(view: ObservationView, tabId: string): Preview | undefined {
    return [...this.#previews].find((preview) => preview.view === view && preview.tabId === tabId);
  }

  #isAllowed(view: ObservationView, tabId: string, guest: BrowserGuest): boolean {
    const tab = this.#needs.tabs.liveTabInWindow(tabId, view.window.id);
    const activity = this.#activity.get(tabId);
    return (
      this.#needs.isCurrent(view) &&
      tab?.guest === guest &&
      !guest.destroyed &&
      agentDrivesTab(tab, view.sessionId) &&
      activity?.sessionId === view.sessionId &&
      (activity.running > 0 || Date.now() - activity.endedAt < limits.previewIdleMs)
    );
  }

  async #stop(preview: Preview, state?: BrowserPreviewState['state']): Promise<void> {
    if (!this.#previews.delete(preview)) return;
    await preview.stream.stop();
    if (state) this.#send(preview.view, preview.tabId, { kind: 'state', state });
  }

  #send({ id: targetId, sessionId, window }: ObservationView, tabId: string, message: object): void {
    emit(window, CHANNELS.preview.observationPreviewFrames, { targetId, sessionId, tabId, ...message });
  }
}
