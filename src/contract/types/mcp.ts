// Channels of MCP servers and the apps they show. What only their own screens and cards read is typed where it is made.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export interface McpPrompt {
  name: string;
  title?: string;
  description?: string;
  /**
   * These names are the keys of `values` in getPrompt. An argument without `required` is optional.
   */
  arguments?: { name: string; description?: string; required?: boolean }[];
}

/**
 * `lastError` and `connectedAt` aren't bound to `status` by the type, so a reader decides by
 * `status` and treats both as possibly absent.
 */
export interface McpServerState {
  id: string;
  status: 'disconnected' | 'connecting' | 'connected' | 'error';
  registeredTools: string[];
  prompts?: McpPrompt[];
  lastError?: string;
  connectedAt?: string;
}

interface McpResourceFacts {
  name: string;
  title?: string;
  description?: string;
  mimeType?: string;
  /** Listed, but the host will not read it. */
  hostFetchRefused?: true;
}

export interface McpResource extends McpResourceFacts {
  uri: string;
  size?: number;
}

export interface McpResourceTemplate extends McpResourceFacts {
  uriTemplate: string;
  /**
   * The names to fill in, which attachResourceTemplate takes as keys of `values`: for
   * `notes/{folder}/{name}` they are folder and name, and the values work and plan give
   * `notes/work/plan`.
   */
  variables: string[];
}

/** What the host read, in the fence that marks it as the server's words. */
export interface McpResourceAttachment {
  attachment: { type: 'text'; text: string };
  /**
   * Shortened text and left-out blocks are reported separately, so check this flag and
   * `omittedBlocks` both before treating the text as complete.
   */
  truncated: boolean;
  omittedBlocks: number;
  /**
   * For a template this tells which resource was read, since the caller gave only the pattern and
   * the values.
   */
  uri: string;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.mcp.servers]: { args: []; answer: McpServerState[] };
    [CHANNELS.mcp.kill]: { args: [serverId: string]; answer: unknown };
    [CHANNELS.mcp.authenticate]: { args: [serverId: string]; answer: unknown };
    [CHANNELS.mcp.configGet]: { args: []; answer: unknown };
    [CHANNELS.mcp.configPath]: { args: []; answer: unknown };
    [CHANNELS.mcp.configAdd]: { args: [config: unknown]; answer: unknown };
    [CHANNELS.mcp.configSetApiKey]: { args: [serverId: string, apiKey: string]; answer: unknown };
    [CHANNELS.mcp.configRemove]: { args: [serverId: string]; answer: unknown };
    [CHANNELS.mcp.uiResource]: { args: [serverId: string, uri: string, generationId?: string]; answer: unknown };
    [CHANNELS.mcp.callTool]: {
      args: [serverId: string, name: string, input: unknown, generationId?: string];
      answer: IpcResult<{ result: unknown }>;
    };
    [CHANNELS.mcp.uiMessage]: {
      args: [serverId: string, sessionId: string, params: unknown];
      answer: IpcResult<{ disposition: 'notified' | 'queued' | 'staged' }>;
    };
    [CHANNELS.mcp.getPrompt]: {
      args: [serverId: string, name: string, values: Record<string, string>];
      answer: IpcResult<{ envelope: string; truncated: boolean; omittedBlocks: number }>;
    };
    [CHANNELS.mcp.attachResource]: { args: [serverId: string, uri: string]; answer: IpcResult<McpResourceAttachment> };
    /**
     * Grouped by server, because a `uri` has to be used together with its server: attachResource
     * takes both.
     */
    [CHANNELS.mcp.listResources]: { args: []; answer: { serverId: string; resources: McpResource[] }[] };
    [CHANNELS.mcp.listResourceTemplates]: {
      args: [];
      answer: { serverId: string; resourceTemplates: McpResourceTemplate[] }[];
    };
    [CHANNELS.mcp.attachResourceTemplate]: {
      args: [serverId: string, uriTemplate: string, values: Record<string, string>];
      answer: IpcResult<McpResourceAttachment>;
    };
    [CHANNELS.mcp.uiDownloadFile]: {
      args: [serverId: string, params: unknown];
      /**
       * Cancelling counts as a result here, spelled 'cancelled', whereas attach.openFile and
       * chat.export have a `canceled` field.
       */
      answer: IpcResult<{ disposition: 'saved' | 'cancelled' }>;
    };
    [CHANNELS.mcp.uiModelContext]: {
      args: [serverId: string, sessionId: string, cardId: string, params: unknown];
      answer: unknown;
    };
    [CHANNELS.mcp.disposeUiSession]: { args: [token: string]; answer: unknown };
  }
  interface EventMap {
    /**
     * Carries the id alone; a listener that needs the status or the last error asks mcp.servers
     * again.
     */
    [CHANNELS.mcp.serverDisconnected]: { serverId: string };
  }
}
