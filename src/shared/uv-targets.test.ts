/*
 * Checks how a machine, a directory name or an installer leads to one row of the table of uv
 * builds, and how digests are joined to those rows. Refusals are compared by their message, so a
 * change of wording fails here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getUvTargetByDir, installerUvTargetFor, pinUvTargets, resolveUvTarget, UV_TARGETS } from './uv-targets.ts';

test('each machine has its build of uv, and others are refused by name', () => {
  assert.equal(resolveUvTarget('linux', 'arm64').archive, 'uv-aarch64-unknown-linux-gnu.tar.gz');
  assert.equal(getUvTargetByDir('win32-x64').bin, 'uv.exe');
  assert.throws(() => resolveUvTarget('win32', 'arm64'), { message: '지원하지 않는 플랫폼/아키텍처: win32/arm64' });
  assert.throws(() => getUvTargetByDir('x'), {
    message: "Unknown uv target 'x'. Known targets: darwin-arm64, win32-x64, linux-x64, linux-arm64",
  });
  // The Linux installer ignores the platform it is given: darwin still yields the Linux build.
  assert.equal(installerUvTargetFor('linux', 'darwin', 'arm64').archFlag, '--arm64');
  assert.throws(() => installerUvTargetFor('mac', 'darwin', 'x64'), /Apple Silicon only/);
});

test('a release without a proper digest for each archive is refused', () => {
  const digests = Object.fromEntries(UV_TARGETS.map(({ archive }) => [archive, 'a'.repeat(64)]));
  assert.equal(pinUvTargets(digests)[3]?.archiveSha256, 'a'.repeat(64));
  // The same digits in capitals are refused, and the message names the row at fault.
  const upper = { ...digests, 'uv-x86_64-pc-windows-msvc.zip': 'A'.repeat(64) };
  assert.throws(() => pinUvTargets(upper), {
    message: 'UV_TARGETS malformed: win32-x64 archiveSha256 is not lowercase 64-char hex',
  });
});
