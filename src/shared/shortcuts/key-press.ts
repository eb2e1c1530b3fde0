/*
 * Turns a keyboard event into accelerator text, both to record a new shortcut and to test whether
 * a press fits an existing one. Matching first captures the press as if it were being recorded and
 * then compares canonical keys, so the two uses agree on what a key is called.
 */
import type { ShortcutPlatform } from '../shortcuts.ts';
import { sameKeys } from './accelerator.ts';

// The part of a keyboard event that shortcuts read.
export interface KeyPress {
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
  /**
   * Optional, so a plain object will do as a press; without it AltGr counts as not held.
   */
  getModifierState?(modifier: string): boolean;
}

/**
 * Pending means that only a modifier has been pressed so far and the recorder should go on
 * waiting.
 */
export type CapturedShortcut =
  | { kind: 'pending' }
  | { kind: 'unsupported' }
  | { kind: 'accelerator'; accelerator: string };

const MODIFIER_KEYS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'OS', 'Fn', 'CapsLock', 'NumLock']);

/**
 * Looked up by code and typed character together. With NumLock off the same key reports Delete
 * instead of a point, misses this table and is named as Delete.
 */
const KEYPAD = new Map([
  ['NumpadDecimal.', 'numdec'],
  ['NumpadDecimal,', 'numdec'],
  ['NumpadAdd+', 'numadd'],
  ['NumpadSubtract-', 'numsub'],
  ['NumpadMultiply*', 'nummult'],
  ['NumpadDivide/', 'numdiv'],
]);

/**
 * The plus sign is spelled out because it joins the parts of an accelerator.
 */
const KEY_NAMES = new Map([
  [' ', 'Space'],
  ['Spacebar', 'Space'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
  ['+', 'Plus'],
  ['?', '/'],
  ['Escape', 'Esc'],
  ...['Enter', 'Tab', 'Backspace', 'Delete', 'Insert', 'Home', 'End', 'PageUp', 'PageDown'].map(
    (key) => [key, key] as const,
  ),
  ...";=,-./`[]\\'".split('').map((key) => [key, key] as const),
]);

// Where the typed character names no key: a layout without Latin letters, or a symbol made with Shift or Option.
const CODE_NAMES = new Map([
  ['Minus', '-'],
  ['Equal', '='],
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Backslash', '\\'],
  ['IntlBackslash', '\\'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Backquote', '`'],
  ['Comma', ','],
  ['Period', '.'],
  ['Slash', '/'],
]);

/**
 * The typed character comes before the physical key, so letters follow the user's layout. The
 * keypad digit must come first, or Numpad5 would be recorded as a plain 5.
 */
function keyNameOf({ key, code }: Pick<KeyPress, 'key' | 'code'>): string | null {
  if (/^\d$/.test(key) && code === `Numpad${key}`) return `num${key}`;
  const named = KEYPAD.get(code + key) ?? KEY_NAMES.get(key);
  if (named) return named;
  if (/^(?:[a-z\d]|F\d{1,2})$/i.test(key)) return key.toUpperCase();
  // Reached by characters without a name: an exclamation mark typed on Digit1 gives 1. The find
  // picks whichever of the two groups matched.
  return /^(?:Key([A-Z])|Digit(\d))$/.exec(code)?.slice(1).find(Boolean) ?? CODE_NAMES.get(code) ?? null;
}

export function captureShortcut(press: KeyPress, platform: ShortcutPlatform): CapturedShortcut {
  if (MODIFIER_KEYS.has(press.key)) return { kind: 'pending' };
  const key = keyNameOf(press);
  if (!key) return { kind: 'unsupported' };
  const mac = platform === 'darwin';
  // The order is the one isWellFormed asks for, so a recorded shortcut is not refused for the
  // order of its modifiers.
  const parts = [
    (mac ? press.metaKey : press.ctrlKey) && 'CommandOrControl',
    mac && press.ctrlKey && 'Control',
    !mac && press.metaKey && 'Command',
    press.altKey && 'Alt',
    press.shiftKey && 'Shift',
    key,
  ];
  return { kind: 'accelerator', accelerator: parts.filter(Boolean).join('+') };
}

export function pressMatches(accelerator: string | null, press: KeyPress, platform: ShortcutPlatform): boolean {
  if (!accelerator || press.getModifierState?.('AltGraph')) return false; // AltGr types characters; some report Ctrl+Alt
  const captured = captureShortcut(press, platform);
  return captured.kind === 'accelerator' && sameKeys(captured.accelerator, accelerator, platform);
}
