// What the boot and the services may ask of the machine when there is a desktop.
import path from 'node:path';
import type { PowerMonitor } from '../../desktop/power-monitor.ts';
import type { DesktopShell } from '../../desktop/shell.ts';
import type { AppWindow, PageContents, StoragePartition } from '../../desktop/types.ts';
import { Emitter } from '../../shared/event.ts';
import type { DesktopHostServices, HostServices } from '../composition/host-services.ts';
import { systemLocale } from '../composition/system-locale.ts';
import { shutDownBeforeQuit } from '../lifecycle/end-host.ts';
import { RoutedDispatcher } from '../permissions/network/upstream-proxy/routed-dispatcher.ts';
import type { SecretEncryption } from '../secrets/secret-encryption.ts';
import { closeAppWindowDocuments } from './close-documents.ts';
import { createPluginFolderPicker, type PickPluginFolders } from './folder-picker.ts';
import { desktopSingleHopFetch } from './single-hop-fetch.ts';

export interface NotificationOptions {
  title: string;
  body?: string;
  silent?: boolean;
}

/**
 * Nothing is shown before show is called; afterwards one of the three events tells how it ended.
 */
export interface ShownNotification {
  show(): void;
  on(event: 'click' | 'close' | 'failed', handler: () => void): void;
}

/** What the shell itself gives to the group of window-side services. */
export interface ShellHostServices {
  getAppWindows(): readonly AppWindow[];
  getFocusedWindow(): AppWindow | undefined;
  getAuthPartition(name: string): StoragePartition;
  /** Web addresses alone. */
  shellOpenExternal(url: string): Promise<void>;
  /** Lets the shutdown run before the application quits, whenever the predicate holds. */
  onBootShutdown(runShutdown: () => Promise<unknown>, applies: () => boolean): () => void;
  initializeNotificationPresenter(): boolean;
  readonly notificationOptions: {
    isReady(): boolean;
    isAnyWindowFocused(): boolean;
    notificationFactory(options: NotificationOptions): ShownNotification;
    readonly notificationActivationRegistration?: undefined;
  };
  /** Places told by a guest are counted from here. Nothing once its window has gone. */
  browserGuestContentOrigin(guest: PageContents): Promise<{ x: number; y: number; windowId: number } | undefined>;
  /** To the clipboard. */
  copyImage(png: Uint8Array): Promise<void>;
  readonly powerMonitor: PowerMonitor;
  readonly pickFolders: PickPluginFolders;
  /**
   * Resolves to the chosen paths or to undefined, never to an empty list.
   */
  pickBrowserUploadFiles(request: {
    windowId: number;
    origin: string;
    signal: AbortSignal;
  }): Promise<string[] | undefined>;
  closeDocuments(signal: AbortSignal): Promise<void>;
}

/**
 * Merges the shell's services into the interface of the composition code, so that
 * DesktopHostServices covers both halves. The needs below take this half out again with Omit,
 * which leaves what others must hand in.
 */
declare module '../composition/host-services.ts' {
  interface DesktopHostServices extends ShellHostServices {}
}

export interface DesktopHostNeeds {
  shell: DesktopShell;
  /** The folder that holds "resources". */
  applicationRoot: string;
  isPackaged: boolean;
  encryption: SecretEncryption;
  /** What the owners of other window-side services hand in. */
  windowServices: Omit<DesktopHostServices, keyof ShellHostServices>;
}

/**
 * Builds the services of a machine with a desktop. One dispatcher is set up here and also carries
 * the single-hop fetch, so whoever creates a host must close it. In the desktop part the shell's
 * entries are spread last and win over a window service of the same name.
 */
export function createDesktopHost(needs: DesktopHostNeeds): HostServices {
  const { shell, applicationRoot, isPackaged, encryption, windowServices } = needs;
  const network = new RoutedDispatcher();
  const stopRouting = network.carryAllRequests();
  return {
    userDataPath: shell.userDataPath,
    resourcePath: path.join(applicationRoot, 'resources'),
    systemLocale: systemLocale(),
    isPackaged,
    encryption,
    networkFetch: fetch,
    singleHopNetworkFetch: desktopSingleHopFetch(network),
    llmFetch: fetch,
    // Called on the shell instead of handed over as a bare method, so that it keeps its receiver.
    exit: (code) => shell.exit(code),
    relaunch: () => shell.relaunch(),
    async close() {
      // Routing stops first, so that no new request is sent to a dispatcher that is being
      // destroyed.
      stopRouting();
      await network.destroy();
    },
    desktop: { ...windowServices, ...shellServices(shell) },
  };
}

function shellServices(shell: DesktopShell): ShellHostServices {
  // The focused window, else the first of the list, and undefined when none is open. The folder
  // picker falls back on it when the plugin's own parent window is missing.
  const anyWindow = () => shell.focusedWindow() ?? shell.windows()[0];
  return {
    getAppWindows: () => shell.windows(),
    getFocusedWindow: () => shell.focusedWindow(),
    getAuthPartition: (name) => shell.partition(name),
    shellOpenExternal: (url) => shell.system.openExternal(url),
    onBootShutdown: (runShutdown, applies) => shutDownBeforeQuit(shell, runShutdown, applies),
    // Nothing has to be prepared here, so the answer is always yes.
    initializeNotificationPresenter: () => true,
    notificationOptions: {
      isReady: () => shell.windows().length > 0, // the system shows notifications of open windows alone
      isAnyWindowFocused: () => shell.focusedWindow() !== undefined,
      notificationFactory: (options) => notificationOf(shell, options),
    },
    // Asks one window after another and stops at the first that knows the guest. The id of that
    // window is added to its answer: x 8 and y 40 from window 3 become x 8, y 40, windowId 3.
    async browserGuestContentOrigin(guest) {
      for (const window of shell.windows()) {
        const origin = await window.guestOrigin(guest);
        if (origin) return { ...origin, windowId: window.id };
      }
      return undefined;
    },
    copyImage: (png) => shell.copyImage(png),
    powerMonitor: shell.power,
    pickFolders: createPluginFolderPicker(anyWindow),
    async pickBrowserUploadFiles({ windowId, signal }) {
      const window = shell.windows().find(({ id }) => id === windowId);
      // An unknown window or a request aborted beforehand opens no dialog.
      if (!window || signal.aborted) return undefined;
      const files = await window.dialogs.openFiles({ multiple: true });
      // The window can go and the request can be aborted while the dialog is open, so both are
      // checked again and a late choice is dropped. An empty choice also becomes undefined.
      return window.destroyed || signal.aborted || !files.length ? undefined : files;
    },
    // The list is taken at the moment of the call, so a window opened later is neither closed nor
    // waited for.
    closeDocuments: (signal) => closeAppWindowDocuments(shell.windows(), signal),
  };
}

/**
 * Turns the single promise of the shell's notify into events, with one emitter for each outcome.
 * An end of "clicked" fires click, any other end fires close, and a rejection fires failed, so
 * show itself never throws for a notification that is refused later.
 */
function notificationOf(shell: DesktopShell, options: NotificationOptions): ShownNotification {
  const events = { click: new Emitter<void>(), close: new Emitter<void>(), failed: new Emitter<void>() };
  return {
    // The result of the subscription is dropped, so a handler cannot be taken off again through
    // this interface.
    on: (event, handler) => void events[event].event(handler),
    show() {
      shell.notify(options).then(
        (end) => events[end === 'clicked' ? 'click' : 'close'].fire(),
        () => events.failed.fire(),
      );
    },
  };
}
