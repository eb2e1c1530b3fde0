/*
 * Ties what a window's page asks about browser tabs, and about the surface it shows, to the tab
 * authority of the host. Requests for that authority run through `askedBy`, which finds the window
 * behind the sender, parses the payload and calls the work only if authority, window and request
 * are all there. `onTab` builds on it and also looks up the tab, so its callers get a live record.
 * The two native-surface channels go another way: they hand the payload on unparsed, with the id
 * of the window.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { type BrowserBindRequest, parseActiveWorkspaceSurface } from '../../../shared/browser-surface.ts';
import { filledText, flag, type Parser, recordOf, when } from '../../../shared/record-parser.ts';
import { isPositiveSafeInteger } from '../../../shared/safe-integer.ts';
import type { BrowserNativeSurfaces, BrowserTabAuthority, BrowserTabRecord } from '../../browser/contracts.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from '../chat/chat-context.ts';
import type { Ipc } from '../handle.ts';

const { browser, surface } = CHANNELS;

export interface BrowserDomainContext extends Pick<Ipc, 'handle' | 'listen'>, Pick<ChatDomainContext, 'desktop'> {
  readonly browserTabAuthority?: BrowserTabAuthority;
  readonly browserNativeSurfaces?: BrowserNativeSurfaces;
}

const MAX_ID_LENGTH = 200;
/**
 * Counts the characters of the text as `filledText` returns it: an id of 200 passes, one of 201
 * gives undefined.
 */
const tabId: Parser<string> = (value) => {
  const id = filledText(value);
  return id && id.length <= MAX_ID_LENGTH ? id : undefined;
};
const bindRequest = recordOf<BrowserBindRequest>(
  { tabId, webContentsId: when(isPositiveSafeInteger), parked: flag, requestId: filledText },
  ['parked', 'requestId'],
);
const refusal = recordOf<{ requestId: string }>({ requestId: filledText });
const tabName = recordOf<{ tabId: string }>({ tabId });
/**
 * A bare null would be ambiguous, so the surface comes wrapped: null is a valid request and passes
 * as `{ shown }`, while any other value that the surface parser makes nothing of gives undefined,
 * which `askedBy` refuses.
 */
const shownSurface: Parser<{ shown: ReturnType<typeof parseActiveWorkspaceSurface> }> = (value) => {
  const shown = parseActiveWorkspaceSurface(value);
  return shown || value === null ? { shown } : undefined;
};
/**
 * For requests without a payload: `askedBy` refuses on undefined, and `true` gets past that.
 */
const nothing: Parser<true> = () => true;

const DONE = { ok: true } as const;

/** Answers what a window asks about its browser tabs. It names them by its own ids, and so reaches no other window's. */
export function registerBrowserIpc(context: BrowserDomainContext): void {
  const { handle, listen } = context;
  const asked = askedBy(context);
  // Contents that belong to no app window get -1, so the native surfaces are called even then.
  const windowIdOf = (contents: WindowContents) => appWindowOf(context, contents)?.id ?? -1;
  const onTab = (
    contents: WindowContents,
    value: unknown,
    work: (tabs: BrowserTabAuthority, tab: BrowserTabRecord) => boolean,
  ) =>
    asked(contents, tabName, value, (tabs, windowId, request) => {
      const tab = tabs.liveRendererTab(windowId, request.tabId);
      // A tab that is not found and work that returns false give the same answer.
      return tab && work(tabs, tab) ? DONE : { ok: false, error: 'no-such-tab' };
    });

  handle(browser.nativeSurface, {}, async ({ contents }, request) => {
    // Without the subsystem the optional call yields undefined, and so ends in the same refusal as
    // an empty answer.
    const answer = await context.browserNativeSurfaces?.request(windowIdOf(contents), request);
    return answer ?? { ok: false, error: 'native-surface-unavailable' };
  });
  listen(browser.nativeInput, {}, ({ contents }, input) => {
    context.browserNativeSurfaces?.input(windowIdOf(contents), input);
  });

  handle(browser.bindTab, {}, ({ contents }, request) =>
    asked(contents, bindRequest, request, (tabs, windowId, bind) => tabs.bindTab(windowId, bind)),
  );
  handle(browser.refuseTabOp, {}, ({ contents }, request) =>
    asked(contents, refusal, request, (tabs, windowId, { requestId }) => {
      // The result is not looked at; the page hears `ok` whether or not such a request was
      // waiting.
      tabs.refuseTabOp(windowId, requestId);
      return DONE;
    }),
  );
  // With "stop" the user goes on with the page himself; with "pause" he only holds the agent up.
  handle(browser.stop, {}, ({ contents }, tab) => onTab(contents, tab, (tabs, of) => tabs.pauseRecord(of, true)));
  handle(browser.pause, {}, ({ contents }, tab) => onTab(contents, tab, (tabs, of) => tabs.pauseRecord(of, false)));
  handle(browser.resume, {}, ({ contents }, tab) => onTab(contents, tab, (tabs, of) => tabs.resumeRecord(of)));
  handle(browser.getState, {}, ({ contents }) =>
    asked(contents, nothing, undefined, (tabs, windowId) => tabs.controlState(windowId)),
  );
  handle(browser.getSessionBindings, {}, ({ contents }) =>
    asked(contents, nothing, undefined, (tabs, windowId) => tabs.bindingState(windowId)),
  );
}

/** Hears what the user of a window looks at. */
export function registerSurfaceIpc(context: BrowserDomainContext): void {
  const asked = askedBy(context);
  context.handle(surface.setActive, {}, ({ contents }, shown) =>
    asked(contents, shownSurface, shown, (tabs, windowId, request) => {
      tabs.setActiveSurface(windowId, request.shown);
      return DONE;
    }),
  );
}

/**
 * Reads the authority from the context at each request, not at registration. As a `const` below
 * its users, it can be called only once the module has loaded.
 */
const askedBy =
  (context: BrowserDomainContext) =>
  <T, A>(
    contents: WindowContents,
    parse: Parser<T>,
    value: unknown,
    work: (tabs: BrowserTabAuthority, windowId: number, request: T) => A,
  ): A | IpcFailure => {
    const { browserTabAuthority: tabs } = context;
    const windowId = appWindowOf(context, contents)?.id;
    const request = parse(value);
    // Compares with undefined, so a window with id 0 or a falsy parsed value still counts as
    // present.
    if (!tabs || windowId === undefined || request === undefined) return { ok: false, error: 'bad-request' };
    return work(tabs, windowId, request);
  };
