/*
 * Holds the zoom level of the window and saves it with the settings. A step goes into the snapshot
 * first and to the settings afterwards; announced settings come back through onSettingsUpdated. A
 * request number decides whether a failed save may still take its step back.
 */
import { useSyncExternalStore } from 'react';
import { t } from '../../../i18n/runtime.ts';
import { normalizeZoomLevel, zoomLevelToZoomFactor } from '../../../shared/appearance.ts';
import { Emitter } from '../../../shared/event.ts';
import { patchSettings } from '../hooks/patch-settings.ts';
import type { QorApi } from '../qor-api.ts';
import { useWindowService } from '../shell/window-services.ts';

export interface ZoomSnapshot {
  level: number;
  error: string | null;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    zoom: Zoom;
  }
}

export const zoomPercent = (level: number): number => Math.round(100 * zoomLevelToZoomFactor(level));

// The size at which the window is drawn. A step shows at once and is taken back when it could not be saved.
export class Zoom {
  readonly #api: Pick<QorApi, 'updateSettings'>;
  readonly #changed = new Emitter<void>();
  /**
   * The level that settings last announced, and the one a failed save returns to. A successful
   * save does not set it here; the announcement does.
   */
  #stored: number;
  #snapshot: ZoomSnapshot;
  #request = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ZoomSnapshot => this.#snapshot;

  constructor(api: Pick<QorApi, 'updateSettings' | 'onSettingsUpdated'>, storedLevel: unknown) {
    this.#api = api;
    this.#stored = normalizeZoomLevel(storedLevel);
    this.#snapshot = { level: this.#stored, error: null };
    api.onSettingsUpdated(({ appearance }) => {
      const level = normalizeZoomLevel(appearance.zoomLevel);
      // Settings are announced for other changes too. With 0 stored and an unsaved 1 on show, an
      // announcement that still says 0 must not take the step back.
      if (level === this.#stored) return;
      this.#stored = level;
      // Outdates the saves still open, so that their failure cannot replace the announced level.
      this.#request += 1;
      this.#change({ level, error: null });
    });
  }

  set = async (level: number): Promise<void> => {
    this.#change({ level, error: null });
    const mine = ++this.#request;
    try {
      await patchSettings(this.#api, { appearance: { zoomLevel: level } });
    } catch (error) {
      console.warn('[qor] the zoom was not saved:', error);
      // Of two quick steps, numbered 1 and 2, a failure of the first finds 2 here and leaves the
      // newer level alone.
      if (mine === this.#request) this.#change({ level: this.#stored, error: t('appearanceTab.fontSaveFailed') });
    }
  };

  #change(snapshot: ZoomSnapshot): void {
    this.#snapshot = snapshot;
    this.#changed.fire();
  }
}

export function useZoom() {
  const store = useWindowService('zoom');
  return { ...useSyncExternalStore(store.subscribe, store.getSnapshot), set: store.set };
}
