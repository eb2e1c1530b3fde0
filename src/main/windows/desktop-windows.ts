/*
 * Puts together the windows that services may ask for: page windows, previews, audio capture and
 * the floating dock. Page windows and the dock use the application's own shell, while audio
 * capture gets a function that starts a separate one when it is needed. All docks share one theme
 * source, and the types here are merged into the host's services.
 */
import path from 'node:path';
import { createDesktopShell, type DesktopShell, type ShellOptions } from '../../desktop/shell.ts';
import type { DesktopHostServices } from '../composition/host-services.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { AudioCaptureSurface, type DesktopAudioCaptureSurface } from './audio-capture/audio-capture-surface.ts';
import { type DesktopFloatingDockSurface, FloatingDockSurface } from './floating-dock/floating-dock-surface.ts';
import { followHostTheme } from './floating-dock/host-theme.ts';
import { PreviewWindows } from './html-preview/preview-windows.ts';
import { createPageWindowServices, type PageWindowServices } from './page-window-services.ts';

// All windows that services may open, besides the application's own.
interface WindowSurfaces {
  createAudioCaptureSurface(): DesktopAudioCaptureSurface;
  createFloatingDockSurface(settings: Pick<SettingsService, 'get' | 'onChanged'>): DesktopFloatingDockSurface;
}

/**
 * Adds the two factories to the interface by declaration merging, so services see them without
 * that module having to import this one.
 */
declare module '../composition/host-services.ts' {
  interface DesktopHostServices extends WindowSurfaces {}
}

type DesktopWindows = PageWindowServices &
  WindowSurfaces &
  Pick<DesktopHostServices, 'about' | 'beforeShutdown' | 'previewWindows'>;

export function createDesktopWindows(shell: DesktopShell, options: ShellOptions, isHeadless: boolean): DesktopWindows {
  const previewWindows = new PreviewWindows(options, isHeadless);
  // Follows from here on rather than from the first dock, so a theme reported before a dock exists
  // is already known to it.
  const themes = followHostTheme();
  // Every call makes a new shell. Its user data lies in a folder of its own below the
  // application's, and the flag that grants microphone and camera is added for this browser alone,
  // after the arguments given.
  const startCaptureBrowser = async () => {
    const browser = createDesktopShell({
      ...options,
      userDataPath: path.join(options.userDataPath, 'audio-capture'),
      browserArguments: [...(options.browserArguments ?? []), '--auto-accept-camera-and-microphone-capture'],
    });
    await browser.start({ headless: true });
    return browser;
  };
  return {
    ...createPageWindowServices(shell),
    about: shell,
    previewWindows,
    // Starts the stop without handing its promise to the caller.
    beforeShutdown: () => void previewWindows.stop(),
    createAudioCaptureSurface: () => new AudioCaptureSurface(startCaptureBrowser),
    createFloatingDockSurface: (settings) => new FloatingDockSurface({ shell, themes, settings }),
  };
}
