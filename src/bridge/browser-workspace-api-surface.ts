/*
 * Wraps the workspace channels so that nothing from the main process is handed on unchecked. Each
 * request goes out through ask and its answer comes back through checked, which returns a rebuilt
 * result or throws. Change events are parsed in the same spirit before the handler hears them. A
 * refusal is an ordinary result with ok false; a malformed answer rejects the promise.
 */
import type { ArgsOf, RequestChannel } from '../contract/channel-map.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import {
  type BrowserWorkspaceOperation,
  type BrowserWorkspaceResult,
  type BrowserWorkspaceState,
  browserWorkspaceValues,
  isBrowserWorkspaceError,
  parseBrowserWorkspaceState,
} from '../shared/browser-workspace.ts';
import { hasExactKeys, isRecord } from '../shared/is-record.ts';
import type { Channels } from './channels.ts';

const { browserWorkspace } = CHANNELS;

/**
 * changed is an event to subscribe to, not something that can be asked for.
 */
type RequestedOperations = Exclude<keyof typeof browserWorkspace, 'changed'>;

/** The user's bookmarks, history and site rules, and what is asked for one tab. No page of the web sees any of it. */
export const buildBrowserWorkspaceApiSurface = ({ invoke, subscribe }: Channels) => {
  // The operation is named beside its channel because it picks the validator for the answer and
  // the result type the caller sees.
  const ask =
    <O extends RequestedOperations & BrowserWorkspaceOperation, C extends RequestChannel>(operation: O, channel: C) =>
    async (...request: ArgsOf<C>): Promise<BrowserWorkspaceResult<O>> =>
      checked(operation, await invoke(channel, ...request));

  return {
    getState: ask('getState', browserWorkspace.getState),
    setBookmark: ask('setBookmark', browserWorkspace.setBookmark),
    clearHistory: ask('clearHistory', browserWorkspace.clearHistory),
    setSitePermission: ask('setSitePermission', browserWorkspace.setSitePermission),
    find: ask('find', browserWorkspace.find),
    stopFind: ask('stopFind', browserWorkspace.stopFind),
    zoom: ask('zoom', browserWorkspace.zoom),
    preview: ask('preview', browserWorkspace.preview),
    capture: ask('capture', browserWorkspace.capture),
    // Returns the function that ends the subscription. A malformed state throws inside the
    // callback, so the handler is not called for it.
    onChanged: (handler: (state: BrowserWorkspaceState) => void) =>
      subscribe(browserWorkspace.changed, (payload) => {
        const state = parseBrowserWorkspaceState(payload);
        if (!state) throw new Error('invalid-browser-workspace-state');
        handler(state);
      }),
  };
};

/**
 * Both shapes must have exactly their two keys. A refusal with an added message fits neither
 * branch, so it ends in the throw and the message goes no further.
 */
function checked<O extends BrowserWorkspaceOperation>(operation: O, answer: unknown): BrowserWorkspaceResult<O> {
  if (isRecord(answer)) {
    const { ok, error } = answer;
    if (ok === false && hasExactKeys(answer, ['ok', 'error']) && isBrowserWorkspaceError(error)) return { ok, error };
    // A validator signals rejection with undefined, so no operation can use undefined as its
    // successful value.
    const value =
      ok === true && hasExactKeys(answer, ['ok', 'value'])
        ? browserWorkspaceValues[operation](answer['value'])
        : undefined;
    if (value !== undefined) return { ok: true, value };
  }
  throw new Error('invalid-browser-workspace-result');
}
