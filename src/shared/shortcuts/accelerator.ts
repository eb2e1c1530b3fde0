/*
 * Reads the text of a shortcut into a form that can be compared, checked and shown. The text is
 * first split into a set of modifiers and one key; the platform then settles which physical
 * modifiers are meant, and the canonical key or the display parts are built from that. The
 * well-formed check needs no platform, as it rebuilds the text from the parts and compares. The
 * cleaning of global accelerators stands apart: it looks at the outer shape and does not ask
 * whether the key name is known.
 */
import type { ShortcutPlatform } from '../shortcuts.ts';

// An accelerator is modifiers and one key joined by "+". People and programs write the same keys in many ways, so two of
// them are compared by their canonical key: the letters of the modifiers and the key's virtual code.
const MAX_LENGTH = 128;

/**
 * Lookups use the lower-cased part, so the names here must be lower case. CommandOrControl stays a
 * value of its own because its meaning depends on the platform, which is not known while the text
 * is split.
 */
const MODIFIERS = new Map<string, 'CommandOrControl' | 'Command' | 'Control' | 'Alt' | 'AltGr' | 'Shift'>([
  ['commandorcontrol', 'CommandOrControl'],
  ['cmdorctrl', 'CommandOrControl'],
  ['command', 'Command'],
  ['cmd', 'Command'],
  ['super', 'Command'],
  ['meta', 'Command'],
  ['control', 'Control'],
  ['ctrl', 'Control'],
  ['alt', 'Alt'],
  ['option', 'Alt'],
  ['altgr', 'AltGr'],
  ['shift', 'Shift'],
]);

/**
 * Maps a character that needs Shift to the key that makes it. The string is read two characters at
 * a time, the shifted one first, so its length must stay even and its pairs aligned. The plus sign
 * has to be spelled out, since the character itself separates parts.
 */
const UNSHIFTED = new Map([
  ['plus', '='],
  ...[...'~`!1@2#3$4%5^6&7*8(9)0_-{[}]|\\:;"\'<,>.?/'.matchAll(/(.)(.)/g)].map(
    ([, shifted, key]) => [shifted!, key!] as const,
  ),
]);

/**
 * Names with the same code count as the same key, as enter and return do. Letters, digits,
 * function keys and keypad digits are worked out in keyCode instead.
 */
const KEY_CODES = new Map(
  Object.entries({
    backspace: 8, tab: 9, enter: 13, return: 13, pause: 19, capslock: 20, esc: 27, escape: 27, space: 32, pageup: 33,
    pagedown: 34, end: 35, home: 36, left: 37, up: 38, right: 39, down: 40, printscreen: 44, insert: 45, delete: 46,
    nummult: 106, numadd: 107, numsub: 109, numdec: 110, numdiv: 111, numlock: 144, scrolllock: 145, volumemute: 173,
    volumedown: 174, volumeup: 175, medianexttrack: 176, mediaprevioustrack: 177, mediastop: 178, mediaplaypause: 179,
    ';': 186, '=': 187, ',': 188, '-': 189, '.': 190, '/': 191, '`': 192, '[': 219, '\\': 220, ']': 221, "'": 222,
  }), // prettier-ignore
);

/**
 * Expects a lower-case name. For example, k gives 75, f5 gives 111 + 5 = 116 and num0 gives 96;
 * the digit is still text when it is tested, so a zero is not taken for a missing one.
 */
function keyCode(key: string): number | undefined {
  if (/^[a-z\d]$/.test(key)) return key.toUpperCase().charCodeAt(0);
  const functionKey = Number(/^f([1-9]|1\d|2[0-4])$/.exec(key)?.[1] ?? 0);
  if (functionKey) return 111 + functionKey;
  const digit = /^num(\d)$/.exec(key)?.[1];
  return digit ? 96 + Number(digit) : KEY_CODES.get(key);
}

export interface AcceleratorParts {
  readonly modifiers: ReadonlySet<string>;
  readonly key: string; // as written
}

/**
 * Gives null for anything but printable ASCII text of at most 128 characters whose parts are all
 * known and include a key. Repeated modifiers merge in the set.
 */
export function acceleratorParts(accelerator: unknown): AcceleratorParts | null {
  if (typeof accelerator !== 'string' || accelerator.length > MAX_LENGTH || !/^[ -~]*$/.test(accelerator)) return null;
  const modifiers = new Set<string>();
  let key = '';
  for (const part of accelerator.split('+').map((text) => text.trim())) {
    // Empty parts are skipped, so a stray plus sign is tolerated here; isWellFormed is what
    // refuses it.
    if (!part) continue;
    const modifier = MODIFIERS.get(part.toLowerCase());
    if (modifier) {
      modifiers.add(modifier);
      continue;
    }
    const name = part.toLowerCase();
    // Unknown names are refused at this point, so parseAccelerator can count on a code for the key
    // it receives.
    if (keyCode(UNSHIFTED.get(name) ?? name) === undefined) return null;
    key = part;
  }
  return key ? { modifiers, key } : null;
}

// Which keys are held for these modifiers on this platform.
export function heldKeys({ modifiers }: AcceleratorParts, platform: ShortcutPlatform) {
  // CommandOrControl adds to an explicit modifier: on macOS, CommandOrControl+Control holds both
  // keys.
  const either = modifiers.has('CommandOrControl');
  return {
    control: modifiers.has('Control') || (either && platform === 'other'),
    meta: modifiers.has('Command') || (either && platform === 'darwin'),
    alt: modifiers.has('Alt'),
    shift: modifiers.has('Shift'),
  };
}

/**
 * On the other platforms CommandOrControl+? becomes CS+191: Control is held, the question mark is
 * unshifted to a slash, and the S is added for it. Control+Shift+/ gives the same key.
 */
export function parseAccelerator(accelerator: unknown, platform: ShortcutPlatform): string | null {
  const parts = acceleratorParts(accelerator);
  if (!parts) return null;
  const { control, meta, alt, shift } = heldKeys(parts, platform);
  const name = parts.key.toLowerCase();
  const unshifted = UNSHIFTED.get(name);
  // The fixed order makes the result independent of the order in the text. AltGr has its own
  // letter because heldKeys does not report it.
  const letters = [
    alt && 'A',
    control && 'C',
    parts.modifiers.has('AltGr') && 'G',
    meta && 'M',
    (shift || unshifted !== undefined) && 'S',
  ];
  return `${letters.filter(Boolean).join('')}+${keyCode(unshifted ?? name)}`;
}

/**
 * Unreadable text matches nothing, not even another unreadable text, so two unbound shortcuts do
 * not count as equal.
 */
export function sameKeys(a: string | null, b: string | null, platform: ShortcutPlatform): boolean {
  const keys = parseAccelerator(a, platform);
  return keys !== null && keys === parseAccelerator(b, platform);
}

// Rebinds are stored in one way of writing only: these names, in this order.
export function isWellFormed(accelerator: string): boolean {
  const parts = acceleratorParts(accelerator);
  if (!parts) return false;
  // AltGr is left out, so a text that contains it can't be rebuilt and is refused.
  const order = ['CommandOrControl', 'Command', 'Control', 'Alt', 'Shift'];
  return [...order.filter((name) => parts.modifiers.has(name)), parts.key].join('+') === accelerator;
}

// The accelerator that the desktop registers everywhere comes from a file or a window: nothing odd may reach it.
export function sanitizeGlobalAccelerator(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const accelerator = value.trim();
  // eslint-disable-next-line no-control-regex -- control characters are what is refused
  if (!accelerator || accelerator.length > MAX_LENGTH || /[\u0000-\u001f\u007f]/.test(accelerator)) return null;
  const parts = accelerator.split('+').map((part) => part.trim());
  // An empty part comes from a doubled, leading or trailing plus sign.
  if (parts.some((part) => !part) || MODIFIERS.has(parts.at(-1)!.toLowerCase())) return null;
  return accelerator;
}

const MAC_KEYS = new Map([
  ['left', '←'], ['right', '→'], ['up', '↑'], ['down', '↓'], ['enter', '↩'], ['return', '↩'], ['tab', '⇥'],
  ['backspace', '⌫'], ['delete', '⌦'], ['pageup', '⇞'], ['pagedown', '⇟'], ['home', '↖'], ['end', '↘'],
]); // prettier-ignore
const OTHER_KEYS = new Map([['left', '←'], ['right', '→'], ['up', '↑'], ['down', '↓'], ['pageup', 'PgUp'], ['pagedown', 'PgDn']]); // prettier-ignore
const KEYPAD = new Map([['plus', '+'], ['numadd', 'Num +'], ['numsub', 'Num −'], ['nummult', 'Num *'], ['numdiv', 'Num /'], ['numdec', 'Num .']]); // prettier-ignore

export function acceleratorDisplayParts(accelerator: string, platform: ShortcutPlatform): string[] {
  const parts = acceleratorParts(accelerator);
  if (!parts) throw new Error(`Malformed shortcut accelerator: ${JSON.stringify(accelerator)}`);
  const { control, meta, alt, shift } = heldKeys(parts, platform);
  const mac = platform === 'darwin';
  const name = parts.key.toLowerCase();
  // The lookahead limits the rewrite to keypad digits: num5 becomes Num 5, while numlock is left
  // alone.
  const key = (mac ? MAC_KEYS : OTHER_KEYS).get(name) ?? KEYPAD.get(name) ?? name.replace(/^num(?=\d$)/, 'Num ');
  // This order is the one macOS uses for its modifier symbols. If no table changed the key, the
  // spelling of the caller is shown, not the lower-case name.
  return [
    control && (mac ? '⌃' : 'Ctrl'),
    alt && (mac ? '⌥' : 'Alt'),
    shift && (mac ? '⇧' : 'Shift'),
    meta && (mac ? '⌘' : 'Win'),
    key === name ? parts.key : key,
  ].filter((part) => part !== false);
}

export function acceleratorLabel(accelerator: string, platform: ShortcutPlatform): string {
  return acceleratorDisplayParts(accelerator, platform).join(platform === 'darwin' ? '' : '+');
}
