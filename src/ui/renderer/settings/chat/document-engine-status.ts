/*
 * Keeps the last known state of the document engine and offers it to React as an external store.
 * Mounting starts a poll, which repeats after a pause while the phase is one of work in progress
 * and otherwise ends. An action first silences the running poll; if it succeeds a new poll
 * follows, and if it fails the failure is shown at once.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import type { QorApi } from '../../qor-api.ts';

export interface DocumentEngineView {
  phase?: string;
  downloadedBytes?: number;
  /** The code of what went wrong. */
  error?: string;
  /** The request itself failed, not the engine. */
  failed: boolean;
}

const POLL_MS = 500;
const IN_PROGRESS = ['verifying-installation', 'downloading', 'verifying', 'installing', 'cancelling'];
export const isInProgress = (phase: string | undefined): boolean => phase !== undefined && IN_PROGRESS.includes(phase);

type EngineApi = QorApi['documentEngine'];

// Follows an installation while one runs. One answer is awaited at a time: that of the latest question.
export class DocumentEngineStatus {
  readonly #api: EngineApi;
  readonly #changed = new Emitter<void>();
  #view: DocumentEngineView | undefined;
  #sequence = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): DocumentEngineView | undefined => this.#view;

  constructor(api: EngineApi) {
    this.#api = api;
  }

  readonly stop = (): void => {
    // A poll that still waits for its answer compares this number with the one it started with, so
    // raising it makes that answer outdated.
    this.#sequence += 1;
    clearTimeout(this.#timer);
  };

  readonly poll = async (): Promise<void> => {
    this.stop();
    const mine = this.#sequence;
    const view = await this.#ask(() => this.#api.status());
    if (mine !== this.#sequence) return;
    this.#show(view);
    if (isInProgress(view.phase)) this.#timer = setTimeout(() => void this.poll(), POLL_MS);
  };

  readonly act = async (action: 'install' | 'cancel' | 'uninstall'): Promise<void> => {
    // Without this, a status asked for before the action could arrive later and be shown as the
    // newest.
    this.stop();
    const view = await this.#ask(() => this.#api[action]());
    if (view.failed) this.#show(view);
    else await this.poll();
  };

  async #ask(request: () => Promise<unknown>): Promise<DocumentEngineView> {
    try {
      const answer = await request();
      if (!isRecord(answer)) throw new Error('no answer');
      // The last known phase is kept beside the error, so the card can still offer the action that
      // fits it.
      if (answer.ok !== true) return { ...this.#view, error: String(answer.error), failed: true };
      // A state that is no record adds nothing, which leaves a view without a phase.
      return { ...(isRecord(answer.state) && (answer.state as Partial<DocumentEngineView>)), failed: false };
    } catch {
      return { ...this.#view, error: 'install-failed', failed: true };
    }
  }

  #show(view: DocumentEngineView): void {
    this.#view = view;
    this.#changed.fire();
  }
}

export function useDocumentEngine(api: QorApi) {
  const [engine] = useState(() => new DocumentEngineStatus(api.documentEngine));
  useEffect(() => {
    void engine.poll();
    return engine.stop;
  }, [engine]);
  return { view: useSyncExternalStore(engine.subscribe, engine.getSnapshot), act: engine.act };
}
