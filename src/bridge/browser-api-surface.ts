/*
 * Carries the browser tab requests and events between a page and the main process, and checks
 * shapes on the way in. Events, tab state, bindings and surface answers go through a parser that
 * gives null for what it does not accept, and null becomes an error with a fixed code. The
 * remaining requests return whatever invoke gives, without such a check.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { EventChannel, PayloadOf } from '../contract/channel-map.ts';
import {
  type BrowserNativeSurfaceChanged,
  type BrowserNativeSurfaceRequest,
  parseBrowserNativeSurfaceChanged,
  parseBrowserNativeSurfaceResult,
} from '../shared/browser-native-surface.ts';
import {
  type BrowserBindRequest,
  type BrowserTabControlState,
  type BrowserTabOpRequest,
  parseBrowserTabControlState,
  parseBrowserTabOpRequest,
  parseSessionTabBindingsState,
  type SessionTabBindingsState,
} from '../shared/browser-surface.ts';
import type { Channels } from './channels.ts';

const { browser } = CHANNELS;

const REFUSALS = {
  surface: 'invalid-native-browser-surface',
  control: 'invalid-browser-control-state',
  bindings: 'invalid-session-tab-bindings',
  operation: 'invalid-browser-tab-operation',
} as const;

/** The tabs of the web browser, which this window shows and the main process shares with agents. */
export const buildBrowserTabsApiSurface = ({ invoke, subscribe }: Channels) => {
  // Ties the parser to the payload type of its channel and returns what subscribe returns, so the
  // caller can stop listening. A refused payload throws inside the listener, before the handler is
  // called.
  const follow = <C extends EventChannel, T>(
    channel: C,
    parse: (payload: PayloadOf<C>) => T | null,
    refusal: string,
    handler: (event: T) => void,
  ) => subscribe(channel, (payload) => handler(required(parse(payload), refusal)));

  return {
    // A well-formed refusal such as { ok: false, error: 'stale-surface' } is a valid answer and
    // resolves, so callers must look at ok. Only an answer of unknown shape rejects the promise.
    nativeSurface: async (request: BrowserNativeSurfaceRequest) =>
      required(parseBrowserNativeSurfaceResult(await invoke(browser.nativeSurface, request)), REFUSALS.surface),
    onNativeSurfaceChanged: (handler: (event: BrowserNativeSurfaceChanged) => void) =>
      follow(browser.nativeSurfaceChanged, parseBrowserNativeSurfaceChanged, REFUSALS.surface, handler),
    bindTab: (request: BrowserBindRequest) => invoke(browser.bindTab, request),
    // Refers to the operation by the requestId that came with its event, not by a tab.
    refuseTabOp: (requestId: string) => invoke(browser.refuseTabOp, { requestId }),
    getState: async () => required(parseBrowserTabControlState(await invoke(browser.getState)), REFUSALS.control),
    getSessionBindings: async () =>
      required(parseSessionTabBindingsState(await invoke(browser.getSessionBindings)), REFUSALS.bindings),
    onSessionBindingsChanged: (handler: (state: SessionTabBindingsState) => void) =>
      follow(browser.sessionBindingsChanged, parseSessionTabBindingsState, REFUSALS.bindings, handler),
    // Here and in the next two the bare id is wrapped in an object, the form in which it travels:
    // 't' leaves as { tabId: 't' }.
    stop: (tabId: string) => invoke(browser.stop, { tabId }),
    pause: (tabId: string) => invoke(browser.pause, { tabId }),
    resume: (tabId: string) => invoke(browser.resume, { tabId }),
    onTabOp: (handler: (request: BrowserTabOpRequest) => void) =>
      follow(browser.tabOp, parseBrowserTabOpRequest, REFUSALS.operation, handler),
    onControl: (handler: (state: BrowserTabControlState) => void) =>
      follow(browser.control, parseBrowserTabControlState, REFUSALS.control, handler),
  };
};

/**
 * Null alone counts as a refusal; any other value, even an empty or false one, is handed back as
 * it is. Inside the async methods the throw becomes a rejected promise.
 */
function required<T>(value: T | null, refusal: string): T {
  if (value === null) throw new Error(refusal);
  return value;
}
