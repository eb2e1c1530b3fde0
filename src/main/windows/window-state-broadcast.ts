import { CHANNELS } from '../../contract/channels.ts';
import type { AppWindow } from '../../desktop/types.ts';
import { emit } from '../ipc/handle.ts';

/** Tells the title bar of a page what the desktop did with its window. */
export function bindWindowStateBroadcast(window: AppWindow): void {
  const { maximizedChanged, fullscreenChanged } = CHANNELS.window;
  window.on('maximize', () => emit(window, maximizedChanged, true));
  window.on('unmaximize', () => emit(window, maximizedChanged, false));
  window.on('enter-full-screen', () => emit(window, fullscreenChanged, true));
  window.on('leave-full-screen', () => emit(window, fullscreenChanged, false));
}
