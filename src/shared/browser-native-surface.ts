// Pages that the main process makes and lays over the window where the window leaves room for them.
import { flag, numberFrom, oneOf, orNull, type Parser, recordOf, text, textUpTo, when } from './record-parser.ts';
import { isPositiveSafeInteger } from './safe-integer.ts';

/**
 * Counted in characters of the favicon's text.
 */
const MAX_FAVICON_LENGTH = 131_072;
/** Carried by the element that reserves the place of such a page: the JSON text of its `BrowserNativeSurfaceIdentity`. */
export const BROWSER_NATIVE_PAGE_ATTRIBUTE = 'data-qor-native-page';

const MAX_ID_LENGTH = 200;
/**
 * Limits widths, heights and the border radius, and also the number of characters in an address to
 * navigate to.
 */
const MAX_SIZE = 32_768;
const MAX_COORDINATE = 1_000_000;

/**
 * An empty text becomes undefined through the ||, so an id has 1 to 200 characters. Tab ids and
 * request ids share this rule.
 */
export const surfaceId: Parser<string> = (value) => textUpTo(MAX_ID_LENGTH)(value) || undefined;
export const positiveInteger = when(isPositiveSafeInteger);
/**
 * Takes fractions and both ends of the range. Pointer positions and wheel deltas are checked with
 * it too, so a change here also changes which input is accepted.
 */
export const coordinate = numberFrom(-MAX_COORDINATE, MAX_COORDINATE);
/**
 * Number.MIN_VALUE is the smallest number above 0, so the range shuts out 0 but keeps fractions
 * such as 0.5.
 */
const extent = numberFrom(Number.MIN_VALUE, MAX_SIZE);

/** In CSS pixels of the window's document. */
export interface SurfaceBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}
const bounds = recordOf<SurfaceBounds>({ x: coordinate, y: coordinate, width: extent, height: extent });

/**
 * Names the page that a message is about. Requests to present, states, input and cursors carry all
 * three fields, while the other requests make do with fewer.
 */
export interface BrowserNativeSurfaceIdentity {
  tabId: string;
  webContentsId: number;
  epoch: number;
}

/**
 * Has no webContentsId, since the page is only being asked for; a request that brings one is
 * refused.
 */
interface CreateSurface {
  action: 'create';
  tabId: string;
  requestId?: string;
}
interface PresentSurface extends BrowserNativeSurfaceIdentity {
  action: 'present';
  sequence: number;
  /** Without bounds the page is hidden and goes on working. */
  bounds: SurfaceBounds | null;
  clipBounds?: SurfaceBounds;
  borderRadius?: number;
}
interface NavigateSurface {
  action: 'navigate';
  tabId: string;
  webContentsId: number;
  url: string;
}
interface StepSurface {
  action: 'back' | 'forward' | 'reload' | 'focus' | 'close' | 'devtools';
  tabId: string;
  webContentsId: number;
}
export type BrowserNativeSurfaceRequest = CreateSurface | PresentSurface | NavigateSurface | StepSurface;

/**
 * No action appears in two of these parsers, so at most one accepts a value and their order does
 * not matter. A new action needs its place both in a type above and here.
 */
const requests: readonly Parser<BrowserNativeSurfaceRequest>[] = [
  recordOf<CreateSurface>({ action: oneOf('create'), tabId: surfaceId, requestId: surfaceId }, ['requestId']),
  recordOf<PresentSurface>(
    {
      action: oneOf('present'),
      tabId: surfaceId,
      webContentsId: positiveInteger,
      epoch: positiveInteger,
      sequence: positiveInteger,
      bounds: orNull(bounds),
      clipBounds: bounds,
      borderRadius: numberFrom(0, MAX_SIZE),
    },
    ['clipBounds', 'borderRadius'],
  ),
  recordOf<NavigateSurface>({
    action: oneOf('navigate'),
    tabId: surfaceId,
    webContentsId: positiveInteger,
    url: textUpTo(MAX_SIZE),
  }),
  recordOf<StepSurface>({
    action: oneOf('back', 'forward', 'reload', 'focus', 'close', 'devtools'),
    tabId: surfaceId,
    webContentsId: positiveInteger,
  }),
];

/**
 * A parser that does not fit gives undefined and the next one is tried; null means that none of
 * them fitted.
 */
export function parseBrowserNativeSurfaceRequest(value: unknown): BrowserNativeSurfaceRequest | null {
  for (const parse of requests) {
    const request = parse(value);
    if (request) return request;
  }
  return null;
}

export interface BrowserNativeSurfaceState extends BrowserNativeSurfaceIdentity {
  revision: number;
  url: string;
  title: string;
  favicon: string | null;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  visible: boolean;
}

/**
 * Address and title may be empty, as for a page that has loaded nothing yet, but they must be
 * there. The favicon must be there as well, as null when there is none.
 */
const state = recordOf<BrowserNativeSurfaceState>({
  tabId: surfaceId,
  webContentsId: positiveInteger,
  epoch: positiveInteger,
  revision: positiveInteger,
  url: text,
  title: text,
  favicon: orNull(textUpTo(MAX_FAVICON_LENGTH)),
  loading: flag,
  canGoBack: flag,
  canGoForward: flag,
  visible: flag,
});

export interface BrowserNativeSurfaceChanged {
  tabId: string;
  /** The page is gone when there is none. */
  surface: BrowserNativeSurfaceState | null;
}
const parseChanged = recordOf<BrowserNativeSurfaceChanged>({
  tabId: surfaceId,
  surface: orNull(state),
});

export function parseBrowserNativeSurfaceChanged(value: unknown): BrowserNativeSurfaceChanged | null {
  const changed = parseChanged(value);
  // The tab is named twice, outside and in the surface, and the two must agree, or the state of
  // one tab would be taken for another's. Without a surface there is nothing to compare.
  return !changed || (changed.surface && changed.surface.tabId !== changed.tabId) ? null : changed;
}

interface SurfaceAnswer {
  ok: true;
  surface: BrowserNativeSurfaceState | null;
  /** The page is new and still wants the address of its tab. */
  initialNavigation?: boolean;
}
interface SurfaceRefusal {
  ok: false;
  error: 'bad-request' | 'unauthorized-frame' | 'native-surface-unavailable' | 'stale-surface';
}
/**
 * The value of ok tells the two apart: a refusal carries an error and no surface.
 */
export type BrowserNativeSurfaceResult = SurfaceAnswer | SurfaceRefusal;

/**
 * Only initialNavigation may be left out; a missing surface has to be written as null.
 */
const parseAnswer = recordOf<SurfaceAnswer>({ ok: oneOf(true), surface: orNull(state), initialNavigation: flag }, [
  'initialNavigation',
]);
const parseRefusal = recordOf<SurfaceRefusal>({
  ok: oneOf(false),
  error: oneOf('bad-request', 'unauthorized-frame', 'native-surface-unavailable', 'stale-surface'),
});

/**
 * Tries the answer first and the refusal after it. Since ok must be true for one and false for the
 * other, no value fits both.
 */
export function parseBrowserNativeSurfaceResult(value: unknown): BrowserNativeSurfaceResult | null {
  const answer = parseAnswer(value);
  if (!answer) return parseRefusal(value) ?? null;
  // A first address makes sense only for a page that is there. The test is for undefined, so
  // beside a null surface even an initialNavigation of false is refused.
  return answer.surface === null && answer.initialNavigation !== undefined ? null : answer;
}
