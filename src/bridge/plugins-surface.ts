/*
 * Gives a page the calls and events for installed plugins, marketplace news and the import of MCP
 * configurations. Most members pass straight to a channel. Two do more: calling a plugin method
 * settles whether the user stands behind it, and a local install turns the host's answer into a
 * result, null or an exception. Events are handed to their handlers as they arrive.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { PayloadOf } from '../contract/channel-map.ts';
import type { LocalInstall, PluginCallOptions } from '../contract/types/plugins.ts';
import { MARKETPLACE } from '../shared/ipc-channels.ts';
import type { Channels } from './channels.ts';
import { hasActiveUserGesture } from './user-intent.ts';

const { marketplace, mcp, plugins } = CHANNELS;
type Handler<C> = (payload: PayloadOf<C>) => void;

/** Installed plugins: what they add to the window, what they may do, and what happens to them. */
export const pluginsSurface = ({ invoke, subscribe }: Channels) => ({
  listPluginUiExtensions: () => invoke(plugins.uiList),
  setPluginEnabled: (pluginId: string, enabled: boolean) => invoke(plugins.setEnabled, pluginId, enabled),
  listPluginContributionTrust: (pluginId: string) => invoke(plugins.contributionTrustList, pluginId),
  // Trust is passed on unchecked as unknown, so its shape is not tested on this side.
  setPluginContributionTrust: (trust: unknown) => invoke(plugins.contributionTrustSet, trust),
  /** A call counts as the user's only in the click or key handler itself. */
  callPluginMethod: (method: string, payload?: unknown, options: Partial<PluginCallOptions> = {}) => {
    // Only these two options are picked out, so anything else in the object is not sent. A claimed
    // userAction must be exactly true and coincide with a gesture; otherwise false is sent, and
    // the call still goes out. An undefined or empty token leaves its field out.
    const { userAction, operationGrantToken } = options;
    return invoke(plugins.call, method, payload, {
      userAction: userAction === true && hasActiveUserGesture(),
      ...(operationGrantToken && { operationGrantToken }),
    });
  },
  e2ePluginBundleSnapshot: (pluginId: string, skillLocalId: string, hookProbeToolName: string) =>
    invoke(plugins.e2eBundleSnapshot, pluginId, skillLocalId, hookProbeToolName),
  /** Null when the user picks no folder. */
  installLocalPlugin: async (): Promise<LocalInstall | null> => {
    const answer = await invoke(plugins.installLocal);
    if (!answer) return null;
    // The mere presence of ok marks a refusal, whatever its value. The answer to a finished
    // install must therefore not have such a field, or it would be thrown as an error.
    if ('ok' in answer) throw new Error(`installLocalPlugin: ${answer.error}`);
    return answer;
  },
  // Results of installs and uninstalls also come as events, apart from the promise that
  // installLocalPlugin returns.
  onPluginInstallResult: (handler: Handler<typeof plugins.installResult>) => subscribe(plugins.installResult, handler),
  onPluginUninstallResult: (handler: Handler<typeof plugins.uninstallResult>) =>
    subscribe(plugins.uninstallResult, handler),
  onPluginEnabledChanged: (handler: Handler<typeof plugins.enabledChanged>) =>
    subscribe(plugins.enabledChanged, handler),
  onPluginRuntimeUpdated: (handler: Handler<typeof plugins.runtimeUpdated>) =>
    subscribe(plugins.runtimeUpdated, handler),
  onMarketplaceUpdatesAvailable: (handler: Handler<typeof marketplace.updatesAvailable>) =>
    subscribe(marketplace.updatesAvailable, handler),
  onMarketplaceAnnouncements: (handler: Handler<typeof MARKETPLACE.announcements>) =>
    subscribe(MARKETPLACE.announcements, handler),
  // The preview takes the configuration as text, and applying takes what was chosen. Nothing here
  // links the two calls, so the page carries the choice over.
  previewClaudeDesktopMcpImport: (configuration: string) => invoke(mcp.importClaudeDesktopPreview, configuration),
  applyClaudeDesktopMcpImport: (chosen: unknown) => invoke(mcp.importClaudeDesktopApply, chosen),
});
