/*
 * Checks how accelerator text is read, judged, cleaned and shown, and how key presses are turned
 * into that text. Most cases are table rows that carry the expected result for macOS and for the
 * other platforms side by side, since CommandOrControl means a different key on each. The press
 * helper builds the minimal event that the recording and matching tests share.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { acceleratorDisplayParts, isWellFormed, parseAccelerator, sanitizeGlobalAccelerator } from './accelerator.ts';
import { captureShortcut, type KeyPress, pressMatches } from './key-press.ts';

// Expected keys are modifier letters in alphabetical order, a plus sign and a key code. K is 75,
// f24 is 111 + 24 = 135 and num9 is 96 + 9 = 105. A question mark counts as Shift and slash, hence
// S and 191. With two keys the last one wins, so Control+K+L ends in 76. The repeated Shift row is
// 22 * 6 + 1 = 133 characters, over the limit of 128.
for (const [accelerator, darwin, other] of [
  ['Control+Shift+K', 'CS+75', 'CS+75'],
  ['ctrl+SHIFT+k', 'CS+75', 'CS+75'],
  ['CommandOrControl+K', 'M+75', 'C+75'],
  ['Super + k', 'M+75', 'M+75'],
  ['Control+?', 'CS+191', 'CS+191'],
  ['Shift+Plus', 'S+187', 'S+187'],
  ['f24', '+135', '+135'],
  ['Alt+num9', 'A+105', 'A+105'],
  ['Control+K+L', 'C+76', 'C+76'],
  ['Control', null, null],
  ['Control+f25', null, null],
  ['Control+ㅏ', null, null],
  [`${'Shift+'.repeat(22)}K`, null, null],
  [7, null, null],
] as const) {
  test(`the canonical key of ${String(accelerator).slice(0, 30)}`, () => {
    assert.deepEqual(
      [parseAccelerator(accelerator, 'darwin'), parseAccelerator(accelerator, 'other')],
      [darwin, other],
    );
  });
}

test('only one way of writing is well formed', () => {
  const accepted = ['Control+K', 'CommandOrControl+Alt+Shift+Left', 'F5'];
  // Each of these differs from the text rebuilt from its own parts, except the last, which has no
  // key at all. Control+K+L, for instance, is rebuilt as Control+L.
  const refused = ['ctrl+k', 'Shift+Alt+K', 'Control + K', 'Control+Control+K', 'AltGr+K', 'Control+K+L', 'Control+'];
  assert.deepEqual(
    accepted.filter((text) => !isWellFormed(text)),
    [],
  );
  assert.deepEqual(refused.filter(isWellFormed), []);
});

test('a global accelerator is trimmed text that ends in a key', () => {
  assert.equal(sanitizeGlobalAccelerator(' Control+Space '), 'Control+Space');
  // The doubled plus leaves empty parts, Control+Shift ends in a modifier, and 129 characters is
  // one too many.
  for (const refused of ['', 'Control++', 'Control+Shift', 'Control+\u0007', 'a'.repeat(129), 5]) {
    assert.equal(sanitizeGlobalAccelerator(refused), null, String(refused));
  }
});

test('each platform shows the keys as its users know them', () => {
  assert.deepEqual(acceleratorDisplayParts('CommandOrControl+Shift+K', 'darwin'), ['⇧', '⌘', 'K']);
  assert.deepEqual(acceleratorDisplayParts('CommandOrControl+Shift+K', 'other'), ['Ctrl', 'Shift', 'K']);
  assert.throws(
    () => acceleratorDisplayParts('Hyper+K', 'other'),
    /^Error: Malformed shortcut accelerator: "Hyper\+K"$/,
  );
});

/**
 * The letters in held stand for the modifiers that are down: C, M, A and S.
 */
const press = (key: string, code: string, held = ''): KeyPress => ({
  key,
  code,
  ctrlKey: held.includes('C'),
  metaKey: held.includes('M'),
  altKey: held.includes('A'),
  shiftKey: held.includes('S'),
});

// When the typed character names no key, the physical key decides: the Korean vowel on KeyK is
// recorded as K. Lang1 has no such name, so that press stays unsupported.
for (const [name, event, darwin, other] of [
  ['a modifier alone', press('Shift', 'ShiftLeft', 'S'), 'pending', 'pending'],
  ['a key without a name', press('Dead', 'Lang1', 'C'), 'unsupported', 'unsupported'],
  ['a digit of the keypad', press('5', 'Numpad5', 'C'), 'Control+num5', 'CommandOrControl+num5'],
  ['a letter typed in Korean', press('ㅏ', 'KeyK', 'M'), 'CommandOrControl+K', 'Command+K'],
  ['a symbol made with Option', press('˚', 'KeyK', 'A'), 'Alt+K', 'Alt+K'],
  ['an arrow', press('ArrowLeft', 'ArrowLeft', 'AS'), 'Alt+Shift+Left', 'Alt+Shift+Left'],
] as const) {
  test(`recording ${name}`, () => {
    for (const [platform, expected] of [
      ['darwin', darwin],
      ['other', other],
    ] as const) {
      const captured = captureShortcut(event, platform);
      assert.equal(captured.kind === 'accelerator' ? captured.accelerator : captured.kind, expected);
    }
  });
}

test('a key press matches by keys, not by spelling', () => {
  assert.equal(pressMatches('CommandOrControl+Shift+/', press('?', 'Slash', 'CS'), 'other'), true);
  assert.equal(pressMatches('CommandOrControl+=', press('=', 'Equal', 'C'), 'other'), true);
  assert.equal(pressMatches('CommandOrControl+K', press('K', 'KeyK', 'CS'), 'other'), false);
  assert.equal(pressMatches(null, press('k', 'KeyK'), 'other'), false);
  // This press reports Ctrl and Alt just as the binding asks, so the AltGraph state alone makes it
  // fail.
  const typed = { ...press('ś', 'KeyS', 'CA'), getModifierState: (name: string) => name === 'AltGraph' };
  assert.equal(pressMatches('CommandOrControl+Alt+S', typed, 'other'), false);
});
