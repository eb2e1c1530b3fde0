// Channels of the application, its updates and its notices.
import type { Announcement } from '../../shared/announcement.ts';
import type { MARKETPLACE } from '../../shared/ipc-channels.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** One notice of the application, kept in the window's history. */
export interface NotificationRecord {
  id: string;
  createdAt: number;
  kind: string;
  title: string;
  body: string;
  sticky?: boolean;
  contextRef?: unknown;
}

export interface PluginThemeNotice {
  bundleId: string;
  shell: string;
  tokens: Record<string, string>;
}

/** Which versions run here. Empty what is not known. */
export interface AppInfo {
  version: string;
  shellVersion: string;
  runtimeVersion: string;
  engineVersion: string;
  scriptEngineVersion: string;
  platform: string;
  arch: string;
  userDataPath: string;
  /** What keeps the stored API keys from other programs of this computer. */
  secretProtection?: 'keyring' | 'file-permissions' | 'unavailable';
}

/** Where the next version of the application stands. */
export type AppUpdateState =
  | { kind: 'idle' }
  | { kind: 'available'; version: string }
  | { kind: 'downloading'; version: string; percent: number }
  | { kind: 'downloaded'; version: string };

/** What became of the packages that are installed at the start. */
export type BootstrapStatus =
  | { phase: 'start' }
  | {
      phase: 'complete';
      installed: readonly unknown[];
      failed: readonly { id: string; error: string }[];
      skipped?: { reason: string };
    }
  | { phase: 'error'; message: string };

export interface ViewActivation {
  viewKey?: string | null;
  settingsTab?: unknown;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.app.relaunch]: { args: [{ intent: unknown }]; answer: IpcResult };
    [CHANNELS.app.info]: { args: []; answer: AppInfo };
    /** Whether the window listens: until then the main process holds its notices back. */
    [CHANNELS.notification.toast]: { args: [{ ready: boolean }]; answer: unknown };
    [CHANNELS.notification.clicked]: { args: [click: unknown]; answer: unknown };
    [CHANNELS.shell.openExternal]: { args: [url: string]; answer: IpcResult };
    [CHANNELS.update.getState]: { args: []; answer: AppUpdateState };
    [CHANNELS.update.downloadNow]: { args: []; answer: { ok: boolean } };
    /** Asks the user once more. A refusal may say that the user has to install by hand. */
    [CHANNELS.update.installNow]: { args: []; answer: { ok: boolean; reason?: string } };
    [CHANNELS.update.skipVersion]: { args: []; answer: { ok: boolean } };
    [CHANNELS.bootstrap.statusGet]: { args: []; answer: BootstrapStatus | null };
    [CHANNELS.bootstrap.retry]: { args: []; answer: unknown };
    [CHANNELS.host.pluginThemeNotify]: { args: [theme: PluginThemeNotice]; answer: unknown };
  }
  interface EventMap {
    [CHANNELS.notification.toast]: NotificationRecord;
    [CHANNELS.notification.clicked]: unknown;
    [CHANNELS.update.state]: AppUpdateState;
    [MARKETPLACE.announcements]: readonly Announcement[];
    [CHANNELS.bootstrap.status]: BootstrapStatus;
    [CHANNELS.view.activate]: ViewActivation | undefined;
  }
}
