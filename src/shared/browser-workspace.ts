// What the browser's own controls in a window and the main process say to each other: bookmarks, history, site rules,
// downloads, and what is asked for one tab. Both ends check with the same rules.
import { BROWSER_CAPTURE_LIMITS, type BrowserCaptureClip, parseBrowserCaptureClip } from './browser-capture.ts';
import { validateExternalUrl } from './external-url.ts';
import { isRecord } from './is-record.ts';
import { flag, listOf, numberFrom, oneOf, orNothing, type Parser, recordOf, textUpTo, when } from './record-parser.ts';
import { isNonNegativeSafeInteger, isPositiveSafeInteger } from './safe-integer.ts';

/**
 * The first four cap the entries of a list, and the lengths cap texts. A text over its cap is
 * refused, not shortened: a title of 301 characters makes the whole request fail. The preview size
 * is in bytes of the image, which the image parser turns into a number of characters.
 */
export const BROWSER_WORKSPACE_LIMITS = {
  bookmarks: 500,
  history: 1000,
  sitePermissions: 500,
  downloads: 100,
  urlLength: 8192,
  titleLength: 300,
  findLength: 256,
  previewBytes: 256_000,
  previewWidth: 320,
  previewHeight: 200,
} as const;

export const MAX_BROWSER_WORKSPACE_TABS = 1000;

/**
 * One list serves the compiler and the running program: the type is derived from it and
 * isBrowserWorkspaceError searches it, so a new code is added here alone.
 */
export const BROWSER_WORKSPACE_ERRORS = [
  'bad-request',
  'unauthorized-frame',
  'no-such-tab',
  'stale-document',
  'origin-mismatch',
  'window-hidden',
  'capture-busy',
  'capture-throttled',
  'capture-unavailable',
  'storage-unavailable',
  'operation-failed',
] as const;
export type BrowserWorkspaceError = (typeof BROWSER_WORKSPACE_ERRORS)[number];

export const BROWSER_SITE_PERMISSIONS = ['camera', 'microphone', 'geolocation', 'notifications', 'fullscreen'] as const;
export type BrowserSitePermission = (typeof BROWSER_SITE_PERMISSIONS)[number];

export const BROWSER_SITE_DECISIONS = ['ask', 'allow', 'block'] as const;
export type BrowserSiteDecision = (typeof BROWSER_SITE_DECISIONS)[number];

/** A tab by the id that its window gave it, as long as it shows this very document. */
export interface BrowserTabTarget {
  tabId: string;
  /**
   * A whole number from 1 up; the parsers refuse 0, so it cannot stand for a tab without a
   * document.
   */
  documentGeneration: number;
}

/** A bookmark, or the last visit of a page. */
export interface BrowserLibraryEntry {
  url: string;
  title: string;
  at: number;
}

/**
 * A list holds at most one rule for a pair of origin and permission. A second one with another
 * decision makes the parser refuse the whole list.
 */
export interface BrowserSiteRule {
  origin: string;
  permission: BrowserSitePermission;
  decision: BrowserSiteDecision;
}

export interface BrowserWorkspaceTab extends BrowserTabTarget {
  url: string;
  title: string;
  zoomFactor: number;
}

export interface BrowserWorkspaceDownload {
  id: string;
  name: string;
  receivedBytes: number;
  /**
   * May be 0 while bytes have already arrived: the parser takes each number by itself and does not
   * compare it with receivedBytes.
   */
  totalBytes: number;
  at: number;
  state: 'progressing' | 'completed' | 'cancelled' | 'interrupted';
}

export interface BrowserLibrary {
  /** The newest first, as everywhere here. */
  bookmarks: readonly BrowserLibraryEntry[];
  /**
   * Holds a page once, by its address. Two visits of one page as two entries are refused, even
   * when their times differ.
   */
  history: readonly BrowserLibraryEntry[];
  sitePermissions: readonly BrowserSiteRule[];
}

export interface BrowserWorkspaceState extends BrowserLibrary {
  /** Of two states of a window the higher one holds. */
  revision: number;
  downloads: readonly BrowserWorkspaceDownload[];
  tabs: readonly BrowserWorkspaceTab[];
  storageStatus: 'ready' | 'corrupt';
  capabilities: { fullscreen: boolean };
}

export interface BrowserPreviewImage {
  dataUrl: string;
  width: number;
  height: number;
}

export type BrowserWorkspacePreviewResult = BrowserTabTarget & BrowserPreviewImage;

export interface BrowserCaptureMetadata {
  width: number;
  height: number;
  bytes: number;
  /** Of the captured area, before it was scaled down to fit the limits. */
  originalWidth: number;
  originalHeight: number;
  scale: number;
  /** A part of the area is missing. */
  truncated: boolean;
  /** Put together from what the page showed while it was scrolled: what stays in place appears in each part. */
  captureMethod?: 'scroll-and-stitch';
  stickyHeadersDeduplicated?: false;
}

export type BrowserWorkspaceCaptureResult = BrowserTabTarget & BrowserCaptureMetadata & { dataUrl: string };

export interface BrowserBookmarkRequest {
  url: string;
  title: string;
  bookmarked: boolean;
}
export type BrowserSitePermissionRequest = BrowserTabTarget & BrowserSiteRule;
export type BrowserFindRequest = BrowserTabTarget & { text: string; forward: boolean; findNext: boolean };
export type BrowserZoomRequest = BrowserTabTarget & { factor: number };
export type BrowserCaptureRequest = BrowserTabTarget & { fullPage?: boolean; clip?: BrowserCaptureClip };

/**
 * The request and value types of an operation are looked up here by its name. The tables of
 * parsers below are mapped over the same keys, so an operation added here does not compile until
 * both its request and its answer have a parser.
 */
export interface BrowserWorkspaceOperations {
  getState: { request: undefined; value: BrowserWorkspaceState };
  setBookmark: { request: BrowserBookmarkRequest; value: BrowserWorkspaceState };
  clearHistory: { request: undefined; value: BrowserWorkspaceState };
  setSitePermission: { request: BrowserSitePermissionRequest; value: BrowserWorkspaceState };
  find: { request: BrowserFindRequest; value: { requestId: number } };
  stopFind: { request: BrowserTabTarget; value: null };
  zoom: { request: BrowserZoomRequest; value: { factor: number } };
  preview: { request: BrowserTabTarget; value: BrowserWorkspacePreviewResult };
  capture: { request: BrowserCaptureRequest; value: BrowserWorkspaceCaptureResult };
}
export type BrowserWorkspaceOperation = keyof BrowserWorkspaceOperations;
export type BrowserWorkspaceRequest<O extends BrowserWorkspaceOperation> = BrowserWorkspaceOperations[O]['request'];
export type BrowserWorkspaceValue<O extends BrowserWorkspaceOperation> = BrowserWorkspaceOperations[O]['value'];
export type BrowserWorkspaceResult<O extends BrowserWorkspaceOperation> =
  | { ok: true; value: BrowserWorkspaceValue<O> }
  | { ok: false; error: BrowserWorkspaceError };

/** The address as it is kept and compared; nothing for one that no tab may show. */
export function browserWorkspaceUrl(value: unknown): string | null {
  const { urlLength } = BROWSER_WORKSPACE_LIMITS;
  // Measured before parsing, so that an overlong text is turned away without the work of reading
  // it as an address.
  if (typeof value !== 'string' || value.length > urlLength) return null;
  const checked = validateExternalUrl(value);
  // Measured again because the normal form can be longer than the input, for instance when a space
  // becomes %20.
  return checked.ok && checked.url.length <= urlLength ? checked.url : null;
}

export function browserWorkspaceOrigin(value: unknown): string | null {
  const url = browserWorkspaceUrl(value);
  const origin = url && new URL(url).origin;
  return origin === value ? origin : null;
}

const url: Parser<string> = (value) => browserWorkspaceUrl(value) ?? undefined;
/**
 * For states and stored entries: an address must already be in its normal form. Correcting it here
 * would let two spellings of one page through as different entries at their source.
 */
const keptUrl: Parser<string> = (value) => {
  const address = url(value);
  return address === value ? address : undefined;
};
/**
 * The empty text is turned into undefined, the sign of refusal, because an id has to name
 * something.
 */
const id: Parser<string> = (value) => textUpTo(200)(value) || undefined;
const title = textUpTo(BROWSER_WORKSPACE_LIMITS.titleLength);
/**
 * The upper bound keeps Infinity out, while 0 is allowed.
 */
const amount = numberFrom(0, Number.MAX_VALUE);
const zoomFactor = numberFrom(0.5, 3);
const positiveInteger = when(isPositiveSafeInteger);

const target = { tabId: id, documentGeneration: positiveInteger };
const siteRule = {
  origin: (value: unknown): string | undefined => browserWorkspaceOrigin(value) ?? undefined,
  permission: oneOf(...BROWSER_SITE_PERMISSIONS),
  decision: oneOf(...BROWSER_SITE_DECISIONS),
};
/**
 * Trimming only decides whether there is anything to find. The text itself is returned with its
 * spaces, since they are part of what is searched for.
 */
const findText: Parser<string> = (value) => {
  const wanted = textUpTo(BROWSER_WORKSPACE_LIMITS.findLength)(value);
  return wanted?.trim() ? wanted : undefined;
};
const captureRequest = recordOf<BrowserCaptureRequest>(
  { ...target, fullPage: flag, clip: (clip) => parseBrowserCaptureClip(clip) ?? undefined },
  ['fullPage', 'clip'],
);
/**
 * Marks the operations that take no request. It is compared by identity in
 * parseBrowserWorkspaceRequest, so these entries must use this very function and not another one
 * that also returns undefined.
 */
const nothing = (): undefined => undefined;

const requests: { readonly [O in BrowserWorkspaceOperation]: Parser<BrowserWorkspaceRequest<O>> } = {
  getState: nothing,
  clearHistory: nothing,
  setBookmark: recordOf<BrowserBookmarkRequest>({ url, title, bookmarked: flag }),
  setSitePermission: recordOf<BrowserSitePermissionRequest>({ ...target, ...siteRule }),
  find: recordOf<BrowserFindRequest>({ ...target, text: findText, forward: flag, findNext: flag }),
  stopFind: recordOf<BrowserTabTarget>(target),
  zoom: recordOf<BrowserZoomRequest>({ ...target, factor: zoomFactor }),
  preview: recordOf<BrowserTabTarget>(target),
  // The record parser checks fields one by one and cannot see that two of them exclude each other,
  // so this is done afterwards. A clip with fullPage set to false or left out passes; with true it
  // is refused.
  capture: (value) => {
    const request = captureRequest(value);
    return request?.fullPage && request.clip ? undefined : request;
  },
};

/** Null refuses. An operation that takes nothing is asked for with nothing, which is its request. */
export function parseBrowserWorkspaceRequest<O extends BrowserWorkspaceOperation>(
  operation: O,
  value: unknown,
): BrowserWorkspaceRequest<O> | null {
  const parse: Parser<BrowserWorkspaceRequest<O>> = requests[operation];
  // For these operations undefined is the valid request, while from a parser it means refusal.
  // Without this line getState could never be asked for. Null does not match here and ends as a
  // refusal below. Callers must compare the result with null, as undefined can be a success.
  if (parse === nothing && value === undefined) return undefined as BrowserWorkspaceRequest<O>;
  return parse(value) ?? null;
}

/**
 * Adds to a list parser the rule that no two items share a name. Two history entries for one
 * address give a set of size 1 against a length of 2, so the whole list is refused and no entry is
 * silently dropped. A list that was already refused stays undefined, and an empty one passes.
 */
const distinct =
  <T>(list: Parser<T[]>, nameOf: (item: T) => string): Parser<T[]> =>
  (value) => {
    const items = list(value);
    return items && new Set(items.map(nameOf)).size === items.length ? items : undefined;
  };

const entries = (limit: number) =>
  distinct(listOf(recordOf<BrowserLibraryEntry>({ url: keptUrl, title, at: amount }), limit), (entry) => entry.url);
const library = {
  bookmarks: entries(BROWSER_WORKSPACE_LIMITS.bookmarks),
  history: entries(BROWSER_WORKSPACE_LIMITS.history),
  sitePermissions: distinct(
    listOf(recordOf<BrowserSiteRule>(siteRule), BROWSER_WORKSPACE_LIMITS.sitePermissions),
    ({ origin, permission }) => `${origin}:${permission}`,
  ),
};

/** What outlives a run, as its file holds it. */
export interface BrowserWorkspaceDocument extends BrowserLibrary {
  version: 1;
}
/**
 * Uses the same library rules as the state, so what is read from the file meets the conditions for
 * being sent to a window. Refusal is undefined here, not null as with parseBrowserWorkspaceState.
 */
export const parseBrowserWorkspaceDocument = recordOf<BrowserWorkspaceDocument>({
  ...library,
  version: (value) => (value === 1 ? value : undefined),
});

const tab = recordOf<BrowserWorkspaceTab>({
  ...target,
  // The blank page is let through by name, before the address rules; other addresses must be in
  // their normal form.
  url: (value) => (value === 'about:blank' ? value : keptUrl(value)),
  title,
  // Wider than the range of a zoom request: a tab may report 5, though only 0.5 to 3 can be asked
  // for. Zero is refused.
  zoomFactor: (value) => amount(value) || undefined,
});
const download = recordOf<BrowserWorkspaceDownload>({
  id,
  name: title,
  receivedBytes: amount,
  totalBytes: amount,
  at: amount,
  state: oneOf('progressing', 'completed', 'cancelled', 'interrupted'),
});

export const parseBrowserWorkspaceState = orNothing(
  recordOf<BrowserWorkspaceState>({
    ...library,
    revision: when(isNonNegativeSafeInteger),
    downloads: distinct(listOf(download, BROWSER_WORKSPACE_LIMITS.downloads), (entry) => entry.id),
    tabs: distinct(listOf(tab, MAX_BROWSER_WORKSPACE_TABS), ({ tabId }) => tabId),
    storageStatus: oneOf('ready', 'corrupt'),
    capabilities: recordOf<{ fullscreen: boolean }>({ fullscreen: flag }),
  }),
);

/**
 * Takes whole numbers from 1 to the limit: with 320, a width of 320 passes, while 0 and 321 do
 * not.
 */
const sideUpTo =
  (limit: number): Parser<number> =>
  (value) =>
    isPositiveSafeInteger(value) && value <= limit ? value : undefined;

/** An image in Base64, of at most so many bytes. */
const image = (type: 'jpeg' | 'png', bytes: number): Parser<string> => {
  // Stands both in the pattern and in the length cap, so the two agree on the header.
  const prefix = `data:image/${type};base64,`;
  const form = new RegExp(`^${prefix}[A-Za-z0-9+/]+={0,2}$`);
  // Base64 writes three bytes as four characters. For 256,000 bytes that gives 341,334 characters,
  // and the JPEG header adds 23. The cap is applied before the pattern, so the pattern never runs
  // over a longer text.
  const short = textUpTo(Math.ceil((bytes * 4) / 3) + prefix.length);
  return (value) => {
    const dataUrl = short(value);
    return dataUrl && form.test(dataUrl) ? dataUrl : undefined;
  };
};

const previewImage = {
  dataUrl: image('jpeg', BROWSER_WORKSPACE_LIMITS.previewBytes),
  width: sideUpTo(BROWSER_WORKSPACE_LIMITS.previewWidth),
  height: sideUpTo(BROWSER_WORKSPACE_LIMITS.previewHeight),
};
const previewImageAlone = recordOf<BrowserPreviewImage>(previewImage);

/** The image, whatever stands beside it. */
export function parseBrowserPreviewImage(value: unknown): BrowserPreviewImage | null {
  // Reading the fields of null would throw, so anything but a record is refused first.
  if (!isRecord(value)) return null;
  const { dataUrl, width, height } = value;
  // The record parser refuses unknown fields, so only the three it knows are handed over; the rest
  // is ignored and does not appear in the result.
  return previewImageAlone({ dataUrl, width, height }) ?? null;
}

export const parseBrowserWorkspacePreview = orNothing(
  recordOf<BrowserWorkspacePreviewResult>({ ...target, ...previewImage }),
);

const captured = recordOf<BrowserWorkspaceCaptureResult>(
  {
    ...target,
    dataUrl: image('png', BROWSER_CAPTURE_LIMITS.bytes),
    width: positiveInteger,
    height: positiveInteger,
    bytes: sideUpTo(BROWSER_CAPTURE_LIMITS.bytes),
    originalWidth: positiveInteger,
    originalHeight: positiveInteger,
    // Zero is refused and 1 means not scaled, so the factor can be used as a divisor.
    scale: (value) => numberFrom(0, 1)(value) || undefined,
    truncated: flag,
    captureMethod: oneOf('scroll-and-stitch'),
    stickyHeadersDeduplicated: oneOf(false),
  },
  ['captureMethod', 'stickyHeadersDeduplicated'],
);

export function parseBrowserWorkspaceCapture(value: unknown): BrowserWorkspaceCaptureResult | null {
  const capture = captured(value);
  // The product is limited here because each side alone has no upper limit beyond a safe integer.
  if (!capture || capture.width * capture.height > BROWSER_CAPTURE_LIMITS.pixels) return null;
  // A stitched picture says so with both.
  return (capture.captureMethod === undefined) === (capture.stickyHeadersDeduplicated === undefined) ? capture : null;
}

/**
 * The cast only satisfies the compiler; a value that is not a string matches no code and gives
 * false.
 */
export const isBrowserWorkspaceError = (value: unknown): value is BrowserWorkspaceError =>
  BROWSER_WORKSPACE_ERRORS.includes(value as BrowserWorkspaceError);

/** What the answer of an operation must be for a page to see it. */
export const browserWorkspaceValues: { readonly [O in BrowserWorkspaceOperation]: Parser<BrowserWorkspaceValue<O>> } = {
  // The operations that change bookmarks, history or rules answer with a whole state too, so they
  // share this check.
  getState: (value) => parseBrowserWorkspaceState(value) ?? undefined,
  setBookmark: (value) => parseBrowserWorkspaceState(value) ?? undefined,
  clearHistory: (value) => parseBrowserWorkspaceState(value) ?? undefined,
  setSitePermission: (value) => parseBrowserWorkspaceState(value) ?? undefined,
  find: recordOf<{ requestId: number }>({ requestId: when(isNonNegativeSafeInteger) }),
  // Null is the successful answer, so a caller has to test for undefined to notice a refusal.
  stopFind: (value) => (value === null ? value : undefined),
  zoom: recordOf<{ factor: number }>({ factor: zoomFactor }),
  preview: (value) => parseBrowserWorkspacePreview(value) ?? undefined,
  capture: (value) => parseBrowserWorkspaceCapture(value) ?? undefined,
};
