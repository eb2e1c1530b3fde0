import type { AppWindow } from '../../desktop/types.ts';
import {
  MAX_ZOOM_LEVEL,
  MIN_ZOOM_LEVEL,
  nextZoomLevel,
  type ZoomCommand,
  zoomLevelToZoomFactor,
} from '../../shared/appearance.ts';
import { createLogger } from '../logging/logger.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { appWindows } from './app-windows.ts';

// One zoom for all windows, kept in the settings. Changes run one after the other; what the wheel turns while one of them
// is being saved becomes the next one as a whole.
const log = createLogger('zoom');

type ZoomSettings = Pick<SettingsService, 'get' | 'patch' | 'onChanged'>;
type ComputeLevel = (current: number) => number;

let settings: ZoomSettings | undefined;
let chain: Promise<unknown> = Promise.resolve();

// Where the turns of the wheel lead to from each level: clamped at every turn, as if each had been saved.
let turns: { readonly window: AppWindow; levels: number[] } | undefined;
const ALL_LEVELS = Array.from({ length: MAX_ZOOM_LEVEL - MIN_ZOOM_LEVEL + 1 }, (_, index) => MIN_ZOOM_LEVEL + index);

/** Until then there is nothing to keep a zoom in, and no command does anything. */
export function configureAppZoom(service: ZoomSettings): () => void {
  settings = service;
  const apply = () => applyAppZoomLevel(service.get('appearance').zoomLevel);
  apply();
  return service.onChanged('appearance', apply);
}

export function applyAppZoomLevel(level: number): void {
  const factor = zoomLevelToZoomFactor(level);
  for (const { contents } of appWindows()) if (contents.zoom() !== factor) contents.setZoom(factor);
}

export const runAppZoomCommand = (command: ZoomCommand): Promise<void> =>
  enqueueZoomCommand((level) => nextZoomLevel(level, command));

export function enqueueZoomCommand(compute: ComputeLevel): Promise<void> {
  turns = undefined;
  const step = chain.then(async () => {
    if (!settings) return;
    const { zoomLevel } = settings.get('appearance');
    await settings.patch({ appearance: { zoomLevel: compute(zoomLevel) } });
  });
  chain = step.catch(() => {}); // told to whoever asked for it
  return step;
}

export function bindAppWindowZoom(window: AppWindow): void {
  window.on('zoom-changed', (direction) => {
    const turn = (level: number) => nextZoomLevel(level, direction);
    if (turns?.window === window) {
      turns.levels = turns.levels.map(turn);
      return;
    }
    const mine = { window, levels: ALL_LEVELS.map(turn) };
    const saved = enqueueZoomCommand((level) => {
      if (turns === mine) turns = undefined;
      return mine.levels[level - MIN_ZOOM_LEVEL] ?? level;
    });
    turns = mine;
    saved.catch((error: unknown) => log.warn({ err: error }, 'Could not save app zoom'));
  });
}
