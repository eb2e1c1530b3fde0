/*
 * Checks what the development switches do, first in a process that nobody has configured and then
 * in one declared a source build. The first two tests share the process environment and one loaded
 * flags module, so their order counts: the first needs the module still unconfigured, and the
 * second configures it and changes variables.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isE2eTestRuntime, scrubPackagedProcessEnv } from '../shared/development-env-policy.ts';

// Inherited variables go first, because the tests below compare exact lists of names.
for (const name of Object.keys(process.env)) if (name.startsWith('QOR_')) delete process.env[name];
Object.assign(process.env, {
  QOR_DEV: '1',
  QOR_DEVELOPER_X: '1',
  QOR_DEMO_A: '1',
  QOR_PLUGINS_DIR: '/x',
  QOR_HOME: '/h',
});
/**
 * Loaded here and not by a static import, which would run before the assignments above: the module
 * records the forbidden names once, while it loads.
 */
const flags = await import('./dev-flags.ts');

test('an installed application ignores, removes and reports development variables', () => {
  assert.equal(flags.isConfigured(), false);
  assert.equal(flags.isDevModeUnlocked(), false);
  assert.equal(flags.readDevelopmentEnvVar('QOR_DEV'), undefined);
  // A copy, so that the scrubbing leaves QOR_DEV in the real environment for the next test. The
  // lower-case name must be removed too.
  const environment: NodeJS.ProcessEnv = { ...process.env, qor_trace: '1' };
  const removed = scrubPackagedProcessEnv(environment);
  assert.deepEqual(removed.toSorted(), ['QOR_DEMO_A', 'QOR_DEV', 'QOR_DEVELOPER_X', 'QOR_PLUGINS_DIR', 'qor_trace']);
  assert.equal(environment['QOR_HOME'], '/h');
  assert.match(flags.ignoredFlagsWarning() ?? '', /ignored in packaged build: .*QOR_PLUGINS_DIR/);
  // QOR_DEMO_A is scrubbed above but missing here: the record at load covers fewer names than the
  // scrubbing does.
  assert.deepEqual(flags.tamperedVarsAtBoot().toSorted(), ['QOR_DEV', 'QOR_DEVELOPER_X', 'QOR_PLUGINS_DIR']);
});

test('a source build reads them, and only them', () => {
  flags.setIsPackaged(false);
  assert.equal(flags.isDevModeUnlocked(), true);
  assert.equal(flags.ignoredFlagsWarning(), undefined);
  assert.equal(flags.readDevelopmentEnvVar('QOR_DEV'), '1');
  assert.throws(
    () => flags.readDevelopmentEnvVar('QOR_HOME'),
    /Unknown development-only environment variable: QOR_HOME/,
  );
  // Only the exact value '1' unlocks, so 'true' locks again; QOR_DEV_RELOAD then unlocks by itself
  // while QOR_DEV still says 'true'.
  process.env['QOR_DEV'] = 'true';
  assert.equal(flags.isDevModeUnlocked(), false);
  process.env['QOR_DEV_RELOAD'] = '1';
  assert.equal(flags.isDevModeUnlocked(), true);
});

test('an end-to-end run needs both of its variables', () => {
  assert.equal(isE2eTestRuntime({ QOR_E2E: '1', NODE_ENV: 'test' }), true);
  assert.equal(isE2eTestRuntime({ QOR_E2E: '1', NODE_ENV: 'production' }), false);
});
