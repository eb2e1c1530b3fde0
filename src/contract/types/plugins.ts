// Channels of plugins.
import type { CHANNELS } from '../channels.ts';
import type { IpcFailure, IpcResult } from '../ipc-result.ts';

export type PluginUninstallResult = IpcResult<{ pluginId: string; uninstalled: true }>;

export interface PluginCallOptions {
  /** The user caused the call by a key or a click just now. */
  userAction: boolean;
  operationGrantToken?: string;
}

/** What became of a plugin that was to be installed or removed. */
export interface PluginOutcome {
  slug: string;
  success: boolean;
  error?: string;
  message?: string;
}

/** A plugin of a folder on this computer. */
export interface LocalInstall {
  pluginId: string;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.plugins.uninstall]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.setEnabled]: {
      args: [pluginId: string, enabled: boolean];
      answer: IpcResult<{ pluginId: string; enabled: boolean }>;
    };
    /** Nothing when the user picks no folder. */
    [CHANNELS.plugins.installLocal]: { args: []; answer: LocalInstall | IpcFailure | null };
    [CHANNELS.plugins.cards]: { args: []; answer: unknown };
    [CHANNELS.plugins.uiList]: { args: []; answer: unknown };
    [CHANNELS.plugins.perfStats]: { args: []; answer: unknown };
    [CHANNELS.plugins.call]: { args: [method: string, payload: unknown, options: PluginCallOptions]; answer: unknown };
    [CHANNELS.plugins.contributionTrustList]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.contributionTrustSet]: { args: [trust: unknown]; answer: unknown };
    [CHANNELS.plugins.configGet]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.configSet]: { args: [pluginId: string, config: unknown]; answer: unknown };
    [CHANNELS.plugins.configSchemaGet]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.configSecretSet]: { args: [pluginId: string, key: string, value: string]; answer: IpcResult };
    [CHANNELS.plugins.configSecretListKeys]: { args: [pluginId: string]; answer: unknown };
  }
  interface EventMap {
    [CHANNELS.plugins.installResult]: PluginOutcome;
    [CHANNELS.plugins.uninstallResult]: PluginOutcome;
    [CHANNELS.plugins.runtimeUpdated]: { pluginId: string };
  }
}
