/*
 * Checks that a theme report is refused with the fitting error, and that an accepted one is
 * reduced to known colours.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateThemePayload } from './theme-payload.ts';

const nord = { bundleId: 'nord', shell: 'dark', tokens: {} };

// Each case spoils one thing. `toString` would be found by a plain lookup in an object, though it
// is no scheme.
for (const [name, value, error] of [
  ['no record', 'nord', 'invalid-payload'],
  ['an unknown scheme', { ...nord, bundleId: 'toString' }, 'invalid-bundle-id'],
  ['a light shell for a dark scheme', { ...nord, shell: 'light' }, 'invalid-shell'],
  ['a list of tokens', { ...nord, tokens: [] }, 'missing-tokens'],
] as const) {
  test(`a theme is refused: ${name}`, () => assert.deepEqual(validateThemePayload(value), { ok: false, error }));
}

test('of a theme nothing passes but known names with colours', () => {
  // Only the first two pass: the others carry a second declaration, a nested `var()` and an
  // unknown name.
  const tokens = {
    '--qor-bg': 'hsl(220 16% 22%)',
    '--qor-fg': '#eceff4',
    '--qor-card': 'red; background: url(https://example.org)',
    '--qor-link': 'hsl(var(--x))',
    '--other': '#fff',
  };
  const safe = { ...nord, tokens: { '--qor-bg': tokens['--qor-bg'], '--qor-fg': tokens['--qor-fg'] } };
  assert.deepEqual(validateThemePayload({ ...nord, tokens }), { ok: true, safe });
});
