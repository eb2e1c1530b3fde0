// Channels of the application, its updates and its notices.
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
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.app.relaunch]: { args: [{ intent: unknown }]; answer: IpcResult };
    [CHANNELS.app.info]: { args: []; answer: AppInfo };
    /** Whether the window listens: until then the main process holds its notices back. */
    [CHANNELS.notification.toast]: { args: [{ ready: boolean }]; answer: unknown };
    [CHANNELS.notification.clicked]: { args: [click: unknown]; answer: unknown };
    [CHANNELS.shell.openExternal]: { args: [url: string]; answer: IpcResult };
    [CHANNELS.host.pluginThemeNotify]: { args: [theme: PluginThemeNotice]; answer: unknown };
  }
  interface EventMap {
    [CHANNELS.notification.toast]: NotificationRecord;
    [CHANNELS.notification.clicked]: unknown;
  }
}
