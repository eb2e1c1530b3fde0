/*
 * Checks the colour arithmetic, the resolving of all built-in schemes and the writing of an
 * appearance to a document. The colour tests use the real palettes, so an edited palette that
 * loses its contrast fails here. The tests of writing use a fake document that records what is set
 * in a map, which needs no browser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DARK_SCHEME_IDS, DEFAULT_APPEARANCE, LIGHT_SCHEME_IDS } from '../appearance.ts';
import { applyAppearance, resolveAppearanceScheme, type ThemedDocument } from './apply-appearance.ts';
import { contrastRatio, hexToOklch, hexToTriple, inGamut, oklchToHex, oklchToSrgb } from './oklch.ts';
import { resolveTheme, THEME_SURFACE_NAMES, THEME_TOKEN_NAMES } from './resolve-theme.ts';
import { requireScheme, SCHEMES } from './schemes.ts';

/**
 * `prefersDark` is the answer to any media query, whatever is asked.
 */
function fakeDocument(prefersDark = false) {
  // Attributes and style properties share this map, so a size of 0 proves that neither was
  // written.
  const written = new Map<string, string>();
  const document: ThemedDocument = {
    documentElement: {
      setAttribute: (name, value) => void written.set(name, value),
      style: {
        setProperty: (name, value) => void written.set(name, value),
        removeProperty: (name) => written.delete(name),
      },
    },
    defaultView: { matchMedia: () => ({ matches: prefersDark }) },
  };
  return { document, written };
}

test('colours survive the way to OKLCH and back', () => {
  for (const { terminal } of SCHEMES) {
    // Exact equality: a drift of a single step in one channel fails.
    for (const color of Object.values(terminal)) assert.equal(oklchToHex(hexToOklch(color)), color);
  }
});

test('a colour that no screen shows loses chroma, not lightness or hue', () => {
  const wanted = { l: 0.7, c: 0.4, h: 30 };
  assert.equal(inGamut(oklchToSrgb(wanted)), false);
  // The colour has been rounded to eight bits on the way, hence the tolerances instead of
  // equality.
  const shown = hexToOklch(oklchToHex(wanted));
  assert.ok(Math.abs(shown.l - wanted.l) < 0.005 && Math.abs(shown.h - wanted.h) < 1, JSON.stringify(shown));
});

test('contrast and triples have their fixed points', () => {
  assert.equal(contrastRatio('#ffffff', '#000000'), 21);
  assert.equal(hexToTriple('#000000'), '0.0000 0.0000% 0.0000%');
  assert.equal(hexToTriple('#ffffff'), '0.0000 0.0000% 100.0000%');
  // Blue is the largest channel, so the sector is 0 / 1 + 4, and 4 * 60 gives 240.
  assert.equal(hexToTriple('#0000ff'), '240.0000 100.0000% 50.0000%');
});

test('every scheme resolves, in the order of the choices, with every colour', () => {
  assert.deepEqual(
    SCHEMES.map(({ id }) => id),
    [...DARK_SCHEME_IDS, ...LIGHT_SCHEME_IDS],
  );
  for (const scheme of SCHEMES) {
    const { tokens, surfaces, glassStatus } = resolveTheme(scheme);
    assert.deepEqual(Object.keys(tokens), [...THEME_TOKEN_NAMES]);
    assert.deepEqual(Object.keys(surfaces), [...THEME_SURFACE_NAMES]);
    // Five status colours and a foreground for four of them.
    assert.equal(Object.keys(glassStatus).length, 9);
    for (const triple of Object.values({ ...tokens, ...surfaces, ...glassStatus })) {
      // Also rules out NaN, negative numbers and exponents, which would make the hsl() colour
      // invalid.
      assert.match(triple, /^\d+\.\d{4} \d+\.\d{4}% \d+\.\d{4}%$/, scheme.id);
    }
  }
});

test('a scheme in which no text could be read is refused before anything is written', () => {
  const { document, written } = fakeDocument();
  // On `#777777` even white reaches only about 4.48, short of 4.5. The muted text is the first to
  // be searched for, so its label is the one in the error.
  const grey = { ...requireScheme('nord'), terminal: { ...requireScheme('nord').terminal, background: '#777777' } };
  assert.throws(() => resolveTheme(grey), /^Error: Color cannot reach required contrast: nord\/muted$/);
  // A light scheme in the dark slot; the cast gets it past the types so that the check at run time
  // is what refuses it.
  const wrong = {
    ...DEFAULT_APPEARANCE,
    mode: 'dark',
    darkScheme: 'github-light',
  } as unknown as typeof DEFAULT_APPEARANCE;
  assert.throws(() => applyAppearance(wrong, document), /Color scheme does not match mode: github-light/);
  // The refusal must come before the first write, or the document would be left half changed.
  assert.equal(written.size, 0);
});

test('the system decides between the two schemes only in system mode', () => {
  const id = (mode: 'system' | 'dark' | 'light', prefersDark: boolean) =>
    resolveAppearanceScheme({ ...DEFAULT_APPEARANCE, mode }, prefersDark).id;
  assert.deepEqual([id('system', true), id('system', false)], ['github-dark', 'github-light']);
  // The system's preference is the opposite of the mode in both calls, so a result that followed
  // it would show.
  assert.deepEqual([id('dark', false), id('light', true)], ['github-dark', 'github-light']);
});

test('applying again overwrites and takes back what is no longer set', () => {
  const { document, written } = fakeDocument(true);
  const font = (family: string) => ({ ...DEFAULT_APPEARANCE.terminalFont, family });
  applyAppearance(
    { ...DEFAULT_APPEARANCE, font: { family: 'Inter', sizeScale: 1 }, terminalFont: font('Menlo') },
    document,
  );
  assert.equal(written.get('data-shell'), 'dark');
  assert.equal(written.get('--qor-font-family'), 'Inter');
  assert.equal(written.get('--qor-font-size-scale'), '1');
  assert.equal(written.get('--font-mono'), 'Menlo, monospace');
  assert.equal(written.get('--glass-tint-alpha'), '0.4');

  // The document still reports a dark system, but the third argument says otherwise and wins.
  applyAppearance({ ...DEFAULT_APPEARANCE, glassTint: 100, terminalFont: font('Menlo, MONOSPACE') }, document, false);
  assert.equal(written.get('data-scheme'), 'github-light');
  // Asks `has`, as the property must be gone and not merely empty.
  assert.equal(written.has('--qor-font-family'), false);
  assert.equal(written.get('--qor-font-size-scale'), '0.875');
  // `monospace` is already in the list, whatever its case, so it is not appended a second time.
  assert.equal(written.get('--font-mono'), 'Menlo, MONOSPACE');
  assert.equal(written.get('--glass-tint-alpha'), '1');
});
