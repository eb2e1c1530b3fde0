/*
 * Checks the two assertions that guard running programs and confining extensions. The first judges
 * the real runtime folder on disk, without a Windows backend. The second depends on that backend
 * and on the result published at boot, which lives in the module, so the steps of its test build
 * on each other: nothing published, then two failures, then a private home.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { QorHomeBoundaryError } from './home-errors.ts';
import {
  assertQorHomePrivacyForConfinement,
  assertQorHomeRuntimeBoundary,
  qorHomeBoundaryFailure,
  setQorHomePrivacyAtBoot,
  setQorHomePrivacyRefusalReporter,
} from './home-privacy.ts';
import type { QorHomePrivacyResult } from './privacy-result.ts';
import { temporaryHome } from './temporary-home.fixture.ts';
import { setWindowsHomeBackend } from './windows-backend.ts';
import { playWindows } from './windows-backend.fixture.ts';

test('programs are run only from a runtime folder that is really there', (t) => {
  const home = temporaryHome(t);
  const runtime = join(home, 'runtime');
  const message = `Qor runtime folder ${runtime} is missing, a link, or not protected; restart Qor to recreate it`;
  assert.throws(() => assertQorHomeRuntimeBoundary(), { message });
  mkdirSync(join(home, 'real'));
  // The link leads to a real folder and is still refused, because `lstat` judges the link and not
  // its target.
  symlinkSync(join(home, 'real'), runtime);
  assert.throws(() => assertQorHomeRuntimeBoundary(), { message });
  unlinkSync(runtime);
  mkdirSync(runtime);
  assert.doesNotThrow(() => assertQorHomeRuntimeBoundary());
});

/**
 * The word "link" in the message is what makes `qorHomeBoundaryFailure` choose `boundary-link`;
 * with other wording the second case below would expect the wrong category.
 */
const link = new QorHomeBoundaryError('/h/config', 'Configuration directory is a link or is not a directory');
/**
 * Each result is paired with the end of its refusal text. The first names category and path, then
 * the principals: one with an account reads `S-1-5-32-545 (Users)`, one without is the bare sid.
 * The second is a boundary category, for which the path is left out.
 */
const failures: readonly [QorHomePrivacyResult, string][] = [
  [
    {
      enforcement: 'none',
      home: '/h',
      failedPath: '/h/config',
      category: 'extra-principals',
      reason: '',
      extraPrincipals: [
        { sid: 'S-1-5-32-545', account: 'Users', explicit: true },
        { sid: 'S-1-1-0', explicit: false },
      ],
    },
    '(extra-principals, /h/config). Approve running without isolation in Settings > Permissions, or fix the folder ' +
      'permissions. Extra principals: S-1-5-32-545 (Users), S-1-1-0.',
  ],
  [
    qorHomeBoundaryFailure('/h', link),
    '(boundary-link). Approve running without isolation in Settings > Permissions, or fix the folder permissions.',
  ],
];

test('on Windows extensions are confined only in a home that is known to be private', (t) => {
  // No backend is set yet, so the assertion returns before it looks at the published result.
  assert.doesNotThrow(assertQorHomePrivacyForConfinement, 'elsewhere the sandbox keeps them out');
  playWindows({});
  const reported: string[] = [];
  setQorHomePrivacyRefusalReporter((text) => reported.push(text));
  t.after(() => {
    setWindowsHomeBackend(undefined);
    setQorHomePrivacyRefusalReporter(undefined);
  });
  // Must run before the first `setQorHomePrivacyAtBoot`: the setter takes only a result, so the
  // unpublished state cannot be brought back afterwards.
  assert.throws(assertQorHomePrivacyForConfinement, /boot did not publish QOR_HOME protection/);
  for (const [failure, end] of failures) {
    setQorHomePrivacyAtBoot(failure);
    const message = `Extension isolation is off: QOR_HOME privacy could not be established ${end}`;
    assert.throws(assertQorHomePrivacyForConfinement, { message });
    // The reporter receives the very text that is thrown, so what is shown and what the caller
    // gets agree.
    assert.equal(reported.at(-1), message);
  }
  // A later result replaces the failure completely, and confinement is allowed again.
  setQorHomePrivacyAtBoot({ enforcement: 'win32-dacl', home: '/h', sid: 'S-1-5-21' });
  assert.doesNotThrow(assertQorHomePrivacyForConfinement);
});
