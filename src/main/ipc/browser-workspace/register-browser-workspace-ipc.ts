/*
 * Connects the browser workspace channels to the service. The handlers share one generic function,
 * which finds the sender's window, parses the payload for the operation and calls the service
 * method of that name. The outcome is a wrapped value, a refusal with a known code, or an error
 * thrown on to the caller.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import {
  type BrowserWorkspaceOperation,
  type BrowserWorkspaceRequest,
  type BrowserWorkspaceResult,
  type BrowserWorkspaceValue,
  isBrowserWorkspaceError,
  parseBrowserWorkspaceRequest,
} from '../../../shared/browser-workspace.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { BrowserWorkspaceService } from '../../browser/workspace/workspace-service.ts';
import { createLogger } from '../../logging/logger.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from '../chat/chat-context.ts';
import type { Ipc } from '../handle.ts';

const log = createLogger('browser-workspace');
const { browserWorkspace: channels } = CHANNELS;

export interface BrowserWorkspaceDomainContext extends Pick<Ipc, 'handle'>, Pick<ChatDomainContext, 'desktop'> {
  /**
   * Without a service the channels are still registered, and well-formed requests get
   * operation-failed.
   */
  readonly browserWorkspace?: Pick<BrowserWorkspaceService, BrowserWorkspaceOperation>;
}

/** Answers the browser's own controls in a window. Pages and plugins reach none of it. */
export function registerBrowserWorkspaceIpc(context: BrowserWorkspaceDomainContext): void {
  const { handle, browserWorkspace: service } = context;

  async function answer<O extends BrowserWorkspaceOperation>(
    operation: O,
    contents: WindowContents,
    payload: unknown,
  ): Promise<BrowserWorkspaceResult<O>> {
    const window = appWindowOf(context, contents);
    // The window is derived from the sender and not from the payload, so a request acts on the
    // sender's own window.
    if (!window) return { ok: false, error: 'unauthorized-frame' };
    // Parsed before the service is looked at, so a malformed request gets bad-request even when
    // there is no service.
    const request = parseBrowserWorkspaceRequest(operation, payload);
    if (request === null) return { ok: false, error: 'bad-request' };
    if (!service) return { ok: false, error: 'operation-failed' };
    // The compiler cannot match a method picked by a generic name with its request type, hence the
    // cast. It holds because the request was parsed for the same operation.
    type Work = (windowId: number, request: BrowserWorkspaceRequest<O>) => Promise<BrowserWorkspaceValue<O>>;
    try {
      // The await has to stand inside the try, or a rejection would bypass the catch. Calling the
      // method straight from the service also keeps its this.
      return { ok: true, value: await (service[operation] as Work)(window.id, request) };
    } catch (error) {
      // A code such as stale-document is something the window can act on and becomes an answer.
      // ENOENT is not, so it is logged and rethrown.
      if (error instanceof CodedError && isBrowserWorkspaceError(error.code)) return { ok: false, error: error.code };
      log.warn({ err: error, operation }, 'browser workspace operation failed');
      throw error;
    }
  }

  // Without a payload args[0] is undefined, and the parser decides whether the operation allows
  // that.
  handle(channels.getState, {}, ({ contents }, ...args: unknown[]) => answer('getState', contents, args[0]));
  handle(channels.clearHistory, {}, ({ contents }, ...args: unknown[]) => answer('clearHistory', contents, args[0]));
  handle(channels.setBookmark, {}, ({ contents }, request) => answer('setBookmark', contents, request));
  handle(channels.setSitePermission, {}, ({ contents }, request) => answer('setSitePermission', contents, request));
  handle(channels.find, {}, ({ contents }, request) => answer('find', contents, request));
  handle(channels.stopFind, {}, ({ contents }, request) => answer('stopFind', contents, request));
  handle(channels.zoom, {}, ({ contents }, request) => answer('zoom', contents, request));
  handle(channels.preview, {}, ({ contents }, request) => answer('preview', contents, request));
  handle(channels.capture, {}, ({ contents }, request) => answer('capture', contents, request));
}
