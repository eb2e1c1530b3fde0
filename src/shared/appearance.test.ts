/*
 * Checks how stored appearance records are repaired, which font lists are accepted and how zoom
 * levels become factors. The first table gives each input with the members that should differ from
 * the defaults and the fields that should be warned about, in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DEFAULT_APPEARANCE,
  isValidFontFamilyOverride,
  normalizeAppearance,
  zoomLevelToZoomFactor,
} from './appearance.ts';

const defaults = structuredClone(DEFAULT_APPEARANCE);
/**
 * Cases built on this carry the current version, so a schemaVersion warning can't mix with the one
 * under test.
 */
const stored = { schemaVersion: 3 };

// Terminal font and interface font values are replaced silently, which is why their bad cases
// expect no warnings.
for (const [name, input, expected, warnings] of [
  ['nothing', undefined, {}, []],
  ['null', null, {}, ['schemaVersion']],
  ['a list', [1], {}, ['schemaVersion']],
  [
    'a light bundle of the last version',
    { schemaVersion: 2, bundleId: 'gallery', darkScheme: 'nord', language: 'ko-KR', zoomLevel: 3 },
    { mode: 'light', language: 'ko', zoomLevel: 3 },
    [],
  ],
  ['an unknown mode', { ...stored, mode: 'sepia' }, {}, ['mode']],
  ['a light scheme for the dark', { ...stored, darkScheme: 'github-light' }, {}, ['darkScheme']],
  ['a level beyond the end', { ...stored, zoomLevel: 9 }, {}, ['zoomLevel']],
  ['half a level', { ...stored, zoomLevel: 2.5 }, {}, ['zoomLevel']],
  ['half a percent', { ...stored, glassTint: 40.5 }, {}, ['glassTint']],
  ['clear glass', { ...stored, glassTint: 0 }, { glassTint: 0 }, []],
  ['too small a terminal font', { ...stored, terminalFont: { size: 7 } }, {}, []],
  [
    'a scale no longer offered',
    { ...stored, font: { family: 'inherit', sizeScale: 1.25 } },
    { font: { sizeScale: 1.125 } },
    [],
  ],
  ['a font that is a keyword', { ...stored, font: { family: 'Inherit' } }, {}, []],
  ['the system font', { ...stored, font: { family: 'system' } }, { font: { family: 'system' } }, []],
] as const) {
  test(`normalizeAppearance takes ${name}`, () => {
    const warned: string[] = [];
    assert.deepEqual(
      normalizeAppearance(input, (field) => warned.push(field)),
      { ...defaults, ...expected },
    );
    assert.deepEqual(warned, warnings);
  });
}

// Quoted names may hold spaces, bare words can't begin with a digit, and a keyword spoils the list
// wherever it stands. The last two rows sit on either side of the length limit.
for (const [family, valid] of [
  ['Menlo', true],
  [` 'Fira Code' , monospace `, true],
  ['나눔고딕, "D2Coding ligature"', true],
  ['--my-font, -apple-system', true],
  ['', false],
  ['Menlo,', false],
  ['Menlo, default', false],
  ['Menlo; color: red', false],
  ['url(x)', false],
  ['"a', false],
  ['2much', false],
  ['a'.repeat(256), true],
  ['a'.repeat(257), false],
] as const) {
  test(`a font family ${valid ? 'may' : 'may not'} be ${family.slice(0, 30) || 'empty'}`, () => {
    assert.equal(isValidFontFamilyOverride(family), valid);
  });
}

test('a zoom level that is none counts as 0', () => {
  assert.equal(zoomLevelToZoomFactor(1), 1.2);
  // A level out of range is not clamped to 8 but read as 0, and 1.2 to the power 0 is 1.
  assert.equal(zoomLevelToZoomFactor(99), 1);
});
