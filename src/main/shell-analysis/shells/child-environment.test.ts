import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildHostShellChildEnv,
  buildSafeChildEnv,
  buildSandboxedChildEnv,
  captureSandboxEnvironmentBaseline,
  isSandboxWrapperEnvKey,
} from './child-environment.ts';

test('a child learns what it needs, and no key', (t) => {
  const before = { ...process.env };
  t.after(() => {
    process.env = before;
  });
  process.env = { PATH: ':/usr/bin:bin:/bin', HOME: '/h', HTTP_PROXY: 'http://p', SOME_API_KEY: 'k' };
  assert.deepEqual(buildSafeChildEnv({ A: '1' }), { PATH: '/usr/bin:/bin', HOME: '/h', A: '1' });
  assert.deepEqual(buildHostShellChildEnv(), { PATH: '/usr/bin:/bin', HOME: '/h', HTTP_PROXY: 'http://p' });
  const wrapper = { ...process.env, HTTPS_PROXY: 'http://sandbox', TMPDIR: '/t', SOME_API_KEY: 'other' };
  assert.deepEqual(buildSandboxedChildEnv(wrapper, { TMPDIR: '/mine' }), {
    PATH: '/usr/bin:/bin',
    HOME: '/h',
    HTTPS_PROXY: 'http://sandbox',
    TMPDIR: '/t',
  });
  assert.equal(captureSandboxEnvironmentBaseline().HTTP_PROXY, 'http://p');
  assert.deepEqual(['Http_Proxy', 'PATH'].map(isSandboxWrapperEnvKey), [true, false]);
});
