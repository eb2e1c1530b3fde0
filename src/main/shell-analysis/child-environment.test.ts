import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildHostShellChildEnv, buildSafeChildEnv, isSandboxWrapperEnvKey } from './child-environment.ts';
import { resolveShell } from './shell-resolution.ts';

test('keys of the host reach no child; its way to the network only those outside the sandbox', (context) => {
  const own = { AWS_SECRET_ACCESS_KEY: 'k', https_proxy: 'http://proxy' };
  const before = { ...process.env };
  Object.assign(process.env, own);
  context.after(() => {
    for (const name of Object.keys(own)) delete process.env[name];
    Object.assign(process.env, before);
  });
  const safe = buildSafeChildEnv({ HOME: '/other' });
  const host = buildHostShellChildEnv();
  assert.deepEqual([safe['HOME'], safe['PATH']], ['/other', process.env.PATH]);
  assert.deepEqual([safe['https_proxy'], host['https_proxy']], [undefined, 'http://proxy']);
  assert.ok(!('AWS_SECRET_ACCESS_KEY' in host));
  assert.ok(isSandboxWrapperEnvKey('No_Proxy') && !isSandboxWrapperEnvKey('HOME'));
});

test('the shell for commands is a Bash', () => {
  assert.match(resolveShell('bash').cmd, /\/bash$/);
  assert.equal(resolveShell('bash'), resolveShell('bash'));
});
