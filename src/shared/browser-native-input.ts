// Pointer input that the user gives where the window leaves room for a page of the main process, and the cursor that such
// a page answers with.
import { type BrowserNativeSurfaceIdentity, coordinate, positiveInteger, surfaceId } from './browser-native-surface.ts';
import { listOf, numberFrom, oneOf, type Parser, recordOf, text } from './record-parser.ts';

/**
 * Counts the bytes of the decoded image, not the characters of the data URL that carries it.
 */
export const BROWSER_CURSOR_MAX_BYTES = 262_144;
const MAX_CURSOR_SIZE = 128;

export const BROWSER_CURSORS = [
  'auto',
  'default',
  'crosshair',
  'pointer',
  'text',
  'wait',
  'help',
  'e-resize',
  'n-resize',
  'ne-resize',
  'nw-resize',
  's-resize',
  'se-resize',
  'sw-resize',
  'w-resize',
  'ns-resize',
  'ew-resize',
  'nesw-resize',
  'nwse-resize',
  'col-resize',
  'row-resize',
  'move',
  'vertical-text',
  'cell',
  'context-menu',
  'alias',
  'progress',
  'no-drop',
  'copy',
  'none',
  'not-allowed',
  'zoom-in',
  'zoom-out',
  'grab',
  'grabbing',
  'all-scroll',
] as const;
export type BrowserCursor = (typeof BROWSER_CURSORS)[number];

/**
 * Serves the type, the parser and the longest list that the parser takes. As no modifier may come
 * twice, seven entries are enough for any valid event.
 */
const MODIFIERS = ['shift', 'control', 'alt', 'meta', 'leftbuttondown', 'middlebuttondown', 'rightbuttondown'] as const;
export type BrowserInputModifier = (typeof MODIFIERS)[number];

export interface BrowserNativeInput extends BrowserNativeSurfaceIdentity {
  /** Rises with every event that a window sends, whatever page it is for. */
  sequence: number;
  type: 'mouseDown' | 'mouseUp' | 'mouseMove' | 'mouseWheel' | 'mouseLeave';
  /** In CSS pixels of the window's document. */
  x: number;
  y: number;
  button: 'left' | 'middle' | 'right';
  clickCount: number;
  modifiers: BrowserInputModifier[];
  /** Of the wheel alone, and with the sign turned round. */
  deltaX?: number;
  deltaY?: number;
}

/**
 * Spread into the parser of input and into those of all three answers, so that they check the page
 * they name by the same rules.
 */
const identity = { tabId: surfaceId, webContentsId: positiveInteger, epoch: positiveInteger };

/**
 * Takes whole numbers from 0 to high, both included. The check for a safe integer refuses
 * fractions and NaN before the range is looked at; with Infinity as high, the safe integers remain
 * the upper limit.
 */
const integerUpTo =
  (high: number): Parser<number> =>
  (value) =>
    Number.isSafeInteger(value) ? numberFrom(0, high)(value) : undefined;

const parseInput = recordOf<BrowserNativeInput>(
  {
    ...identity,
    sequence: positiveInteger,
    type: oneOf('mouseDown', 'mouseUp', 'mouseMove', 'mouseWheel', 'mouseLeave'),
    x: coordinate,
    y: coordinate,
    button: oneOf('left', 'middle', 'right'),
    clickCount: integerUpTo(3),
    modifiers: listOf(oneOf(...MODIFIERS), MODIFIERS.length),
    deltaX: coordinate,
    deltaY: coordinate,
  },
  ['deltaX', 'deltaY'],
);

export function parseBrowserNativeInput(value: unknown): BrowserNativeInput | null {
  const input = parseInput(value);
  // A set drops repeated entries, so it is smaller than the list as soon as one modifier comes
  // twice: ['shift', 'shift'] gives 1 against 2.
  if (!input || new Set(input.modifiers).size < input.modifiers.length) return null;
  const isWheel = input.type === 'mouseWheel';
  // A wheel event needs both deltas and any other event must have neither. The comparison is with
  // undefined because a delta of 0 is a real value: a wheel with deltaX 0 and deltaY -16 passes, a
  // move with deltaX 0 does not.
  return (input.deltaX !== undefined) === isWheel && (input.deltaY !== undefined) === isWheel ? input : null;
}

interface CancelledInput extends BrowserNativeSurfaceIdentity {
  type: 'cancel';
  /** Of the press whose gesture was dropped. */
  sequence: number;
}
interface NamedCursor extends BrowserNativeSurfaceIdentity {
  type: 'cursor';
  cursor: BrowserCursor;
}
interface DrawnCursor extends BrowserNativeSurfaceIdentity {
  type: 'custom-cursor';
  dataUrl: string;
  width: number;
  height: number;
  hotspot: { x: number; y: number };
}
export type BrowserNativeInputState = CancelledInput | NamedCursor | DrawnCursor;

/**
 * The || turns 0 into a refusal, so a side has 1 to 128 pixels.
 */
const cursorSize: Parser<number> = (value) => integerUpTo(MAX_CURSOR_SIZE)(value) || undefined;
const states: readonly Parser<BrowserNativeInputState>[] = [
  recordOf<CancelledInput>({ ...identity, type: oneOf('cancel'), sequence: positiveInteger }),
  recordOf<NamedCursor>({ ...identity, type: oneOf('cursor'), cursor: oneOf(...BROWSER_CURSORS) }),
  recordOf<DrawnCursor>({
    ...identity,
    type: oneOf('custom-cursor'),
    dataUrl: text,
    width: cursorSize,
    height: cursorSize,
    hotspot: recordOf<DrawnCursor['hotspot']>({ x: integerUpTo(Infinity), y: integerUpTo(Infinity) }),
  }),
];

/**
 * Each shape has a type of its own, so at most one parser can accept a value. A drawn cursor that
 * fails the further check is therefore refused at once, without trying the rest.
 */
export function parseBrowserNativeInputState(value: unknown): BrowserNativeInputState | null {
  for (const parse of states) {
    const state = parse(value);
    if (state) return state.type !== 'custom-cursor' || isSoundCursor(state) ? state : null;
  }
  return null;
}

/**
 * The hot spot counts from 0: with a width of 8, x may be 7 but not 8. It is compared first, so an
 * image is not decoded for a hot spot that lies outside.
 */
const isSoundCursor = ({ dataUrl, width, height, hotspot }: DrawnCursor) =>
  hotspot.x < width && hotspot.y < height && cursorPngMatches(dataUrl, width, height);

const PNG_PREFIX = 'data:image/png;base64,';
/**
 * Base64 writes every 3 bytes, and a last incomplete group, as 4 characters. For 262144 bytes that
 * makes 87382 groups, or 349528 characters behind the prefix.
 */
const MAX_DATA_URL_LENGTH = PNG_PREFIX.length + 4 * Math.ceil(BROWSER_CURSOR_MAX_BYTES / 3);
const PNG_START = [137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82];
/**
 * Must stay at 24 or more: the header below is read from the first 24 bytes without another look
 * at the length.
 */
const SMALLEST_PNG = 45;

/** Whether it is a PNG image that says itself that it has this size. The image is not decoded. */
function cursorPngMatches(dataUrl: string, width: number, height: number): boolean {
  // Both tests come before atob, so that an overlong text is never decoded.
  if (!dataUrl.startsWith(PNG_PREFIX) || dataUrl.length > MAX_DATA_URL_LENGTH) return false;
  const encoded = dataUrl.slice(PNG_PREFIX.length);
  try {
    const decoded = atob(encoded);
    // The limit on the text works in whole groups and lets up to 262146 bytes through, so the
    // exact limit is checked again here.
    if (decoded.length < SMALLEST_PNG || decoded.length > BROWSER_CURSOR_MAX_BYTES) return false;
    if (btoa(decoded) !== encoded) return false; // atob forgives white space and missing padding
    const header = new DataView(new ArrayBuffer(24));
    for (let at = 0; at < 24; at += 1) header.setUint8(at, decoded.charCodeAt(at));
    const isPng = PNG_START.every((byte, at) => header.getUint8(at) === byte);
    // The two sizes follow the 16 bytes compared above. DataView reads them with the highest byte
    // first unless told otherwise, which is the order that PNG uses.
    return isPng && header.getUint32(16) === width && header.getUint32(20) === height;
  } catch {
    // atob throws on characters that are not base64; such a text is refused like any other wrong
    // image.
    return false;
  }
}
