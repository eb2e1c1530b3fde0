/*
 * Builds the three global objects of the dock page on top of one set of channels. Mount messages
 * pass through here on their way to the page and leave behind which method reports a panel's auth
 * status; readAuthStatus later looks that method up by panel id. The notes are taken inside the
 * onMount and onUnmount subscriptions, so the page must listen to mounts before it can read a
 * status.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { PayloadOf } from '../contract/channel-map.ts';
import type { DockMount } from '../contract/types/dock.ts';
import type { Channels } from './channels.ts';
import { mcpApiSurface } from './mcp-api-surface.ts';

// What the window above all others has of the main process: its cards, and what a card of a plugin may ask for.
export type DockGlobals = ReturnType<typeof buildDockGlobals>;

export function buildDockGlobals(channels: Channels) {
  const { invoke, send, subscribe } = channels;
  const { dock, plugins, shell } = CHANNELS;
  // Maps a panel id to its status method. It belongs to one call of buildDockGlobals and is never
  // handed to the page.
  const statusTools = new Map<string, string>();
  // Taken out by name so that the requests for server configuration and API keys stay out of the
  // dock.
  const {
    readUiResource,
    callTool,
    postUiMessage,
    downloadFile,
    postUiModelContext,
    disposeUiSession,
    onServerDisconnected,
  } = mcpApiSurface(channels);
  return {
    qorDock: {
      onActivity: (handler: Handler<typeof dock.activity>) => subscribe(dock.activity, handler),
      onMount: (handler: (mount: DockMount) => void) =>
        subscribe(dock.mount, (mount) => {
          // Noted before the handler runs, so the handler may read the status at once. A panel
          // mounted again without a method loses its former one.
          if (mount.authStatusTool) statusTools.set(mount.panelId, mount.authStatusTool);
          else statusTools.delete(mount.panelId);
          handler(mount);
        }),
      onResize: (handler: Handler<typeof dock.resize>) => subscribe(dock.resize, handler),
      onRetitle: (handler: Handler<typeof dock.retitle>) => subscribe(dock.retitle, handler),
      onUnmount: (handler: Handler<typeof dock.unmount>) =>
        subscribe(dock.unmount, (slot) => {
          statusTools.delete(slot.panelId);
          handler(slot);
        }),
      onTheme: (handler: Handler<typeof dock.theme>) => subscribe(dock.theme, handler),
      /** Calls the one method that the host has named for this panel: a card cannot choose another. */
      readAuthStatus: async (panelId: string): Promise<unknown> => {
        const method = statusTools.get(panelId);
        // The function is async, so the caller sees a rejected promise here, not a synchronous
        // throw.
        if (!method) throw new Error('Dock panel has no auth status source');
        return invoke(plugins.call, method, undefined, { userAction: false });
      },
      requestClose: () => send(dock.requestClose),
      reportSlotGone: (panelId: string) => send(dock.slotGone, { panelId }),
    },
    qor: {
      mcp: {
        readUiResource,
        callTool,
        postUiMessage,
        downloadFile,
        postUiModelContext,
        disposeUiSession,
        onServerDisconnected,
      },
    },
    qorApi: { openExternalUrl: (url: string) => invoke(shell.openExternal, url) },
  };
}

/**
 * Derives a handler's payload from the channel itself, so a change in the channel map shows up
 * here as a type error.
 */
type Handler<C extends Parameters<Channels['subscribe']>[0]> = (payload: PayloadOf<C>) => void;
