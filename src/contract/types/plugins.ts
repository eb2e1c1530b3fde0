// Channels of plugins.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export type PluginUninstallResult = IpcResult<{ pluginId: string; uninstalled: true }>;

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.plugins.uninstall]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.cards]: { args: []; answer: unknown };
    [CHANNELS.plugins.perfStats]: { args: []; answer: unknown };
    [CHANNELS.plugins.configGet]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.configSet]: { args: [pluginId: string, config: unknown]; answer: unknown };
    [CHANNELS.plugins.configSchemaGet]: { args: [pluginId: string]; answer: unknown };
    [CHANNELS.plugins.configSecretSet]: { args: [pluginId: string, key: string, value: string]; answer: IpcResult };
    [CHANNELS.plugins.configSecretListKeys]: { args: [pluginId: string]; answer: unknown };
  }
  interface EventMap {}
}
