// Channels of browser tabs and the browser workspace.
import type { BrowserNativeInput, BrowserNativeInputState } from '../../shared/browser-native-input.ts';
import type {
  BrowserNativeSurfaceChanged,
  BrowserNativeSurfaceRequest,
  BrowserNativeSurfaceResult,
} from '../../shared/browser-native-surface.ts';
import type {
  ActiveWorkspaceSurface,
  BrowserBindRequest,
  BrowserBindResult,
  BrowserTabControlState,
  BrowserTabOpRequest,
  SessionTabBindingsState,
} from '../../shared/browser-surface.ts';
import type {
  BrowserWorkspaceOperation,
  BrowserWorkspaceRequest,
  BrowserWorkspaceResult,
  BrowserWorkspaceState,
} from '../../shared/browser-workspace.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/**
 * Derives a channel's entry from the operation's name, so the request and answer types are kept in
 * browser-workspace.ts alone.
 */
type Workspace<O extends BrowserWorkspaceOperation> = {
  /**
   * An operation whose request type is `undefined` gets the empty tuple and is called without an
   * argument. The check looks at the whole type and not at the members of a union: `string` gives
   * one argument, and `string | undefined` also gives one required argument that may be undefined,
   * not an optional one.
   */
  args: BrowserWorkspaceRequest<O> extends undefined ? [] : [request: BrowserWorkspaceRequest<O>];
  answer: BrowserWorkspaceResult<O>;
};

declare module '../channel-map.ts' {
  interface RequestMap {
    /** The page or terminal that the user looks at: tools that name none mean it. */
    [CHANNELS.surface.setActive]: { args: [surface: ActiveWorkspaceSurface | null]; answer: IpcResult };

    [CHANNELS.browser.nativeSurface]: {
      args: [request: BrowserNativeSurfaceRequest];
      answer: BrowserNativeSurfaceResult;
    };
    /**
     * Answers nothing; the input state reaches the window through the nativeInputState event.
     */
    [CHANNELS.browser.nativeInput]: { args: [input: BrowserNativeInput]; answer: void };
    [CHANNELS.browser.bindTab]: { args: [request: BrowserBindRequest]; answer: BrowserBindResult };
    /**
     * An event has no answer of its own, so a refusal travels as a separate request, identified by
     * `requestId`.
     */
    [CHANNELS.browser.refuseTabOp]: { args: [refusal: { requestId: string }]; answer: IpcResult };
    /** The tab and what it shows become the user's own. */
    [CHANNELS.browser.stop]: { args: [tab: { tabId: string }]; answer: IpcResult };
    /** The agent waits until the user gives the tab back. */
    [CHANNELS.browser.pause]: { args: [tab: { tabId: string }]; answer: IpcResult };
    [CHANNELS.browser.resume]: { args: [tab: { tabId: string }]; answer: IpcResult };
    /**
     * Same type as the control event: a window can ask here once for the present state and then
     * follow the event, with one handler for both.
     */
    [CHANNELS.browser.getState]: { args: []; answer: BrowserTabControlState };
    [CHANNELS.browser.getSessionBindings]: { args: []; answer: SessionTabBindingsState };

    /**
     * In these entries the literal has to name the same operation as the channel key. The compiler
     * doesn't compare the two, so a wrong literal would give the channel another operation's
     * types.
     */
    [CHANNELS.browserWorkspace.getState]: Workspace<'getState'>;
    [CHANNELS.browserWorkspace.setBookmark]: Workspace<'setBookmark'>;
    [CHANNELS.browserWorkspace.clearHistory]: Workspace<'clearHistory'>;
    [CHANNELS.browserWorkspace.setSitePermission]: Workspace<'setSitePermission'>;
    [CHANNELS.browserWorkspace.find]: Workspace<'find'>;
    [CHANNELS.browserWorkspace.stopFind]: Workspace<'stopFind'>;
    [CHANNELS.browserWorkspace.zoom]: Workspace<'zoom'>;
    [CHANNELS.browserWorkspace.preview]: Workspace<'preview'>;
    [CHANNELS.browserWorkspace.capture]: Workspace<'capture'>;
  }
  interface EventMap {
    [CHANNELS.browser.nativeSurfaceChanged]: BrowserNativeSurfaceChanged;
    [CHANNELS.browser.nativeInputState]: BrowserNativeInputState;
    [CHANNELS.browser.sessionBindingsChanged]: SessionTabBindingsState;
    [CHANNELS.browser.tabOp]: BrowserTabOpRequest;
    [CHANNELS.browser.control]: BrowserTabControlState;
    [CHANNELS.browserWorkspace.changed]: BrowserWorkspaceState;
  }
}
