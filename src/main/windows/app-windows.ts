import type { AppWindow } from '../../desktop/types.ts';
import { Emitter } from '../../shared/event.ts';

// The windows that show the application's interface. Small windows with foreign pages are never among them: whoever is
// here may ask the main process for anything that a window may ask for.
const windows = new Map<number, AppWindow>();
let byFocus: readonly number[] = []; // the last used one stands last
const opened = new Emitter<AppWindow>();
const closed = new Emitter<AppWindow>();

/** Once it is in the list. */
export const onAppWindowOpened = opened.event;

/** Once it is out of the list. */
export const onAppWindowClosed = closed.event;

export const appWindows = (): AppWindow[] => [...windows.values()].filter(({ destroyed }) => !destroyed);

/** The one that keeps the layout: the oldest that is open. */
export const mainWindow = (): AppWindow | undefined => appWindows()[0];

export const appWindowById = (id: number): AppWindow | undefined => appWindows().find((window) => window.id === id);

export const appWindowOf = (contentsId: number): AppWindow | undefined =>
  appWindows().find(({ contents }) => contents.id === contentsId);

export const lastFocusedAppWindow = (): AppWindow | undefined => {
  const id = byFocus.findLast((candidate) => appWindowById(candidate));
  return id === undefined ? undefined : appWindowById(id);
};

export function registerAppWindow(window: AppWindow): void {
  windows.set(window.id, window);
  window.on('focus', () => {
    byFocus = [...byFocus.filter((id) => id !== window.id), window.id];
  });
  window.on('closed', () => unregisterAppWindow(window));
  opened.fire(window);
}

export function unregisterAppWindow(window: AppWindow): void {
  if (!windows.delete(window.id)) return;
  byFocus = byFocus.filter((id) => id !== window.id);
  closed.fire(window);
}
