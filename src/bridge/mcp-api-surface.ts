/*
 * Maps each MCP operation to one channel and passes the arguments on by position, so their order
 * here must match what the handlers expect. Most functions return the promise of the answer. Two
 * differ: disposeUiSession swallows both answer and failure, and onServerDisconnected listens
 * instead of asking. The dock page takes a few of these functions for its own global, so a change
 * to one reaches both kinds of page.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import { isRecord } from '../shared/is-record.ts';
import type { Channels } from './channels.ts';

const { mcp } = CHANNELS;

/**
 * MCP servers, for the settings, the composer and the cards of their apps. A card never names its server: the page that
 * shows it does, and the main process checks that again.
 */
export const mcpApiSurface = ({ invoke, subscribe }: Channels) => ({
  servers: () => invoke(mcp.servers),
  kill: (id: string) => invoke(mcp.kill, id),
  authenticate: (id: string) => invoke(mcp.authenticate, id),
  getConfigs: () => invoke(mcp.configGet),
  getConfigPath: () => invoke(mcp.configPath),
  // The config goes out unchecked, just as the caller gave it.
  addConfig: (config: unknown) => invoke(mcp.configAdd, config),
  setApiKey: (id: string, apiKey: string) => invoke(mcp.configSetApiKey, id, apiKey),
  removeConfig: (id: string) => invoke(mcp.configRemove, id),

  readUiResource: (serverId: string, uri: string, generationId?: string) =>
    invoke(mcp.uiResource, serverId, uri, generationId),
  // Without a generation the last argument is still sent, as undefined: callTool('notes',
  // 'search', { q: 1 }) gives four arguments.
  callTool: (serverId: string, name: string, input: unknown, generationId?: string) =>
    invoke(mcp.callTool, serverId, name, input, generationId),
  // For a card's messages the server comes first and the session second; both are strings, so the
  // compiler would not notice a swap.
  postUiMessage: (serverId: string, sessionId: string, params: unknown) =>
    invoke(mcp.uiMessage, serverId, sessionId, params),
  downloadFile: (serverId: string, params: unknown) => invoke(mcp.uiDownloadFile, serverId, params),
  postUiModelContext: (serverId: string, sessionId: string, cardId: string, params: unknown) =>
    invoke(mcp.uiModelContext, serverId, sessionId, cardId, params),
  /** The card is gone: nobody waits for an answer. */
  disposeUiSession: (token: string): void => void invoke(mcp.disposeUiSession, token).catch(() => {}),

  getPrompt: (serverId: string, name: string, values: Record<string, string>) =>
    invoke(mcp.getPrompt, serverId, name, values),
  attachResource: (serverId: string, uri: string) => invoke(mcp.attachResource, serverId, uri),
  listResources: () => invoke(mcp.listResources),
  listResourceTemplates: () => invoke(mcp.listResourceTemplates),
  attachResourceTemplate: (serverId: string, uriTemplate: string, values: Record<string, string>) =>
    invoke(mcp.attachResourceTemplate, serverId, uriTemplate, values),

  onServerDisconnected: (handler: (serverId: string) => void) =>
    subscribe(mcp.serverDisconnected, (payload: unknown) => {
      // The payload is untyped until checked. A serverId of 7 or a bare string is ignored, and the
      // handler receives the id, not the payload.
      if (isRecord(payload) && typeof payload['serverId'] === 'string') handler(payload['serverId']);
    }),
});
