/*
 * Builds the platform, window and file drop objects that pages use. The platform facts are worked
 * out from a string without any channel, while the window object only forwards calls and
 * subscriptions. The drop object first resolves files to paths and then registers those paths.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import { windowControlsPlacement } from '../shared/shell-geometry.ts';
import type { Channels } from './channels.ts';

export const buildQorPlatformWorld = (platform: string) => ({
  isDarwin: platform === 'darwin',
  windowControls: windowControlsPlacement(platform),
});

export const buildQorWindowWorld = ({ invoke, subscribe }: Channels) => ({
  minimize: () => invoke(CHANNELS.window.minimize),
  toggleMaximize: () => invoke(CHANNELS.window.toggleMaximize),
  close: () => invoke(CHANNELS.window.close),
  onMaximizedChanged: (handler: (maximized: boolean) => void) => subscribe(CHANNELS.window.maximizedChanged, handler),
  onFullscreenChanged: (handler: (fullscreen: boolean) => void) =>
    subscribe(CHANNELS.window.fullscreenChanged, handler),
});

/** Paths of dropped files come from the browser itself. A page cannot name one of its own choosing. */
export function buildQorDropWorld({ invoke, pathsOf }: Channels) {
  // Files with an empty path are left out, so the result can be shorter than the input and its
  // positions need not match.
  const resolveDroppedPaths = async (files: readonly File[]): Promise<string[]> =>
    (await pathsOf([...files])).filter((path) => path !== '');

  return {
    resolveDroppedPaths,
    prepareFileDrop: async (files: readonly File[]) => {
      const paths = await resolveDroppedPaths(files);
      // With no path left, the caller gets a failure value and the channel is not called.
      if (paths.length === 0) return { ok: false as const, error: 'nothing-attachable' };
      return invoke(CHANNELS.attach.registerDrop, paths);
    },
  };
}
