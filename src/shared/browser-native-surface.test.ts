/*
 * Checks the parsers for native pages and their input with one table: each row holds a name, the
 * parser to call, a value and whether it is accepted. The rows are built from a few valid objects
 * by spreading them and changing one detail, so a refusal points to that detail. Those objects
 * build on each other, and a change to a shared one reaches many rows. Cursor images are made on
 * the spot by a helper that writes just the bytes the parser looks at.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseBrowserNativeInput, parseBrowserNativeInputState } from './browser-native-input.ts';
import {
  parseBrowserNativeSurfaceChanged,
  parseBrowserNativeSurfaceRequest,
  parseBrowserNativeSurfaceResult,
} from './browser-native-surface.ts';

/**
 * Has no epoch, because requests to navigate or to step do not take one; the objects below add it
 * where it is needed.
 */
const page = { tabId: 't', webContentsId: 1 };
/**
 * Lies on the edges of what is allowed: a position may be negative and broken, and 32768 is the
 * greatest height.
 */
const bounds = { x: -0.5, y: 0, width: 10, height: 32_768 };
const present = { action: 'present', ...page, epoch: 1, sequence: 1, bounds };
const surface = {
  ...{ ...page, epoch: 1, revision: 1, url: '', title: '', favicon: null },
  ...{ loading: false, canGoBack: false, canGoForward: false, visible: true },
};
/**
 * Three clicks are the most that pass. The modifiers are still missing here, so this object is not
 * valid until the next one adds them.
 */
const input = { ...page, epoch: 1, sequence: 1, type: 'mouseMove', x: 1, y: 1, button: 'left', clickCount: 3 };
const moved = { ...input, modifiers: ['shift', 'alt'] };
/**
 * A deltaX of 0 still counts as given, which a wheel event needs.
 */
const wheel = { ...moved, type: 'mouseWheel', deltaX: 0, deltaY: -16 };

// The head of a PNG image, as long as the smallest there is.
function png(width: number, height: number, length = 45): string {
  // The bytes behind the header stay 0. The parser reads the first 24 bytes and the total length,
  // so this is enough to be accepted, and a different length tests the limits.
  const bytes = Buffer.alloc(length);
  Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex').copy(bytes);
  // Width and height go to offsets 16 and 20, highest byte first, where cursorPngMatches reads
  // them.
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return `data:image/png;base64,${bytes.toString('base64')}`;
}
/**
 * The image is left out and added by each row. With a width of 8, x 7 is the last column inside;
 * the row with x 8 is the first outside.
 */
const cursor = { ...page, epoch: 1, type: 'custom-cursor', width: 8, height: 4, hotspot: { x: 7, y: 0 } };

/**
 * Null and undefined are different answers here: bounds of null hide a page and are accepted,
 * while undefined bounds count as forgotten and are refused.
 */
const cases: [string, (value: unknown) => unknown, object, boolean][] = [
  ['a page', parseBrowserNativeSurfaceRequest, { action: 'create', tabId: 't' }, true],
  ['a page with its own id', parseBrowserNativeSurfaceRequest, { action: 'create', ...page }, false],
  ['a tab with an endless name', parseBrowserNativeSurfaceRequest, { action: 'create', tabId: 't'.repeat(201) }, false],
  ['a place', parseBrowserNativeSurfaceRequest, { ...present, clipBounds: bounds, borderRadius: 0 }, true],
  ['no place', parseBrowserNativeSurfaceRequest, { ...present, bounds: null }, true],
  ['a forgotten place', parseBrowserNativeSurfaceRequest, { ...present, bounds: undefined }, false],
  ['a place without width', parseBrowserNativeSurfaceRequest, { ...present, bounds: { ...bounds, width: 0 } }, false],
  ['a clip of nothing', parseBrowserNativeSurfaceRequest, { ...present, clipBounds: null }, false],
  ['an address', parseBrowserNativeSurfaceRequest, { action: 'navigate', ...page, url: '' }, true],
  ['a step with an address', parseBrowserNativeSurfaceRequest, { action: 'back', ...page, url: '' }, false],
  ['a change', parseBrowserNativeSurfaceChanged, { tabId: 't', surface }, true],
  ['an end', parseBrowserNativeSurfaceChanged, { tabId: 't', surface: null }, true],
  ['a change of another tab', parseBrowserNativeSurfaceChanged, { tabId: 'u', surface }, false],
  ['an answer', parseBrowserNativeSurfaceResult, { ok: true, surface, initialNavigation: true }, true],
  [
    'a first address for no page',
    parseBrowserNativeSurfaceResult,
    { ok: true, surface: null, initialNavigation: true },
    false,
  ],
  ['a refusal', parseBrowserNativeSurfaceResult, { ok: false, error: 'stale-surface' }, true],
  [
    'a refusal that says more',
    parseBrowserNativeSurfaceResult,
    { ok: false, error: 'stale-surface', message: '' },
    false,
  ],
  ['a move', parseBrowserNativeInput, moved, true],
  ['a move that scrolls', parseBrowserNativeInput, { ...moved, deltaX: 0 }, false],
  ['a wheel', parseBrowserNativeInput, wheel, true],
  ['a wheel in one direction', parseBrowserNativeInput, { ...wheel, deltaY: undefined }, false],
  ['four clicks', parseBrowserNativeInput, { ...moved, clickCount: 4 }, false],
  ['one key twice', parseBrowserNativeInput, { ...moved, modifiers: ['shift', 'shift'] }, false],
  ['a place that is no number', parseBrowserNativeInput, { ...moved, x: Number.NaN }, false],
  ['a named cursor', parseBrowserNativeInputState, { ...page, epoch: 1, type: 'cursor', cursor: 'grab' }, true],
  ['an unknown cursor', parseBrowserNativeInputState, { ...page, epoch: 1, type: 'cursor', cursor: 'url(x)' }, false],
  ['a drawn cursor', parseBrowserNativeInputState, { ...cursor, dataUrl: png(8, 4) }, true],
  ['a cursor of another size', parseBrowserNativeInputState, { ...cursor, dataUrl: png(9, 4) }, false],
  ['a cursor that is too large', parseBrowserNativeInputState, { ...cursor, dataUrl: png(8, 4, 262_145) }, false],
  [
    'a cursor with more behind its end',
    parseBrowserNativeInputState,
    { ...cursor, dataUrl: `${png(8, 4, 46)}AAAA` },
    false,
  ],
  [
    'a hot spot outside',
    parseBrowserNativeInputState,
    { ...cursor, dataUrl: png(8, 4), hotspot: { x: 8, y: 0 } },
    false,
  ],
];
for (const [name, parse, value, accepted] of cases) {
  test(`pages over the window: ${name} is ${accepted ? 'understood' : 'refused'}`, () => {
    // The strict comparison demands null for a refusal, so undefined would fail, and it shows that
    // an accepted value comes back with no field lost, added or changed.
    assert.deepEqual(parse(value), accepted ? value : null);
  });
}
