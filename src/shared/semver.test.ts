/*
 * Covers ordering, strict validation, the minimum check and the release distance of versions.
 * Ordering accepts loose forms such as '0.9', which isSemver would refuse.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appVersionSatisfiesMin, compareSemver, isSemver, isTwoMinorReleasesBehind } from './semver.ts';

test('versions are ordered', () => {
  // Listed from lowest to highest: numeric pre-release parts come before words, 2 before 11, and
  // the plain release after all its pre-releases.
  const ordered = [
    '0.9',
    '1.0.0-1',
    '1.0.0-20260101120000001',
    '1.0.0-20260101120000002',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.0.1',
    '1.10.0',
  ];
  for (const [at, version] of ordered.entries()) {
    for (const [other, against] of ordered.entries()) {
      // Each pair is compared in both directions, and each version with itself; the sign of the
      // index difference is the expected answer.
      assert.equal(compareSemver(version, against), Math.sign(at - other), `${version} and ${against}`);
    }
  }
  assert.equal(compareSemver('1.2', '1.2.0+build-5'), 0);
});

// '1.2.3-' has 6 characters, so 122 more reach the limit of 128 exactly and 123 exceed it.
for (const [text, valid] of [
  ['1.2.3-a-b.0.x1+001.sha', true],
  ['1.2', false],
  ['1.02.3', false],
  ['1.2.3-01', false],
  ['1.2.3-', false],
  [`1.2.3-${'a'.repeat(122)}`, true],
  [`1.2.3-${'a'.repeat(123)}`, false],
] as const) {
  test(`${text.slice(0, 24)} is ${valid ? 'a' : 'no'} semantic version`, () => assert.equal(isSemver(text), valid));
}

for (const [app, minimum, satisfied] of [
  ['1.2.3', '1.2.3', true],
  ['1.2.3-rc.1', '1.2.3', false],
  ['1.2.03', '1.0.0', false],
  ['', '1.0.0', false],
  ['1.2.3', undefined, false],
] as const) {
  test(`${app} ${satisfied ? 'meets' : 'misses'} the minimum ${minimum}`, () => {
    assert.equal(appVersionSatisfiesMin(app, minimum), satisfied);
  });
}

// A pre-release as the latest version never counts, and neither does an unreadable current one.
for (const [current, latest, behind] of [
  ['1.3.5', '1.5.0', true],
  ['1.4.0', '1.5.0', false],
  ['1.9.0', '2.0.0', true],
  ['2.0.0', '1.9.0', false],
  ['1.3.5', '1.5.0-beta', false],
  ['dev', '1.5.0', false],
] as const) {
  test(`${current} is ${behind ? '' : 'not '}two releases behind ${latest}`, () => {
    assert.equal(isTwoMinorReleasesBehind(current, latest), behind);
  });
}
