/*
 * Checks how the end of a browser is turned into an error code and a message, without starting any
 * browser. Each row overrides a few defaults of the end and of the start, and browserFailure
 * judges the two together. Just the profile folder is real, because a profile in use is recognized
 * on disk.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { CodedError } from '../shared/coded-error.ts';
import { browserFailure } from './browser-failure.ts';

const gone = new CodedError('browser-gone', 'Browser.getVersion: the browser has ended');
/**
 * Counts as noise: in the row of the missing library it comes last, yet the line before it must be
 * the reason given.
 */
const bus = '[7:9:0101/050453.3:ERROR:dbus/bus.cc:405] Failed to connect to the bus: Unknown address type';
const noPlatform = '[7:7:0101/050453.3:ERROR:ui/aura/env.cc:253] The platform failed to initialize.  Exiting.';

for (const [name, end, start, code, message] of [
  ['without a display', { exitCode: 1, lastWords: `${noPlatform}\n${bus}` }, {}, 'no-display', /desktop session/],
  [
    'that misses a library',
    { exitCode: 127, lastWords: `chromium: error while loading shared libraries: libnss3.so\n${bus}` },
    {},
    'browser-unsuitable',
    /\(chromium: error while loading shared libraries: libnss3\.so\)/,
  ],
  ['that was killed', { signal: 'SIGKILL' }, { hasAnswered: true }, 'browser-gone', /SIGKILL.*Start Qor again/],
  [
    'that is too old',
    {},
    { hasAnswered: true, error: new Error("'PWA.install' wasn't found") },
    'browser-unsuitable',
    /PWA\.install.*Install/,
  ],
  ['that handed its launch over', {}, { isHeld: true }, 'profile-in-use', /End it/],
] as const) {
  test(`a browser ${name} is told apart`, (t) => {
    const profilePath = mkdtempSync(path.join(tmpdir(), 'qor-profile-'));
    t.after(() => rmSync(profilePath, { recursive: true }));
    // The link's target need not exist: the lookup uses lstat, which sees the link itself, where
    // existsSync would follow it and report nothing.
    if ('isHeld' in start) symlinkSync('machine-7', path.join(profilePath, 'SingletonLock'));
    const failure = browserFailure(
      { exitCode: 0, signal: null, lastWords: '', ...end },
      { product: 'Chromium/1', hasAnswered: false, error: gone, profilePath, ...start },
    );
    assert.equal(failure.code, code);
    assert.match(failure.message, message);
  });
}
