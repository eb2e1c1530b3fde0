/*
 * The real boot and shutdown are run here in one process, after a table of compositions that must
 * be refused. Shutdown state belongs to the whole process, so the full boot comes last: once it
 * has ended, no further boot is possible.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { runGracefulShutdown } from '../lifecycle/graceful-shutdown.ts';
import { bootstrapApplication } from './bootstrap.ts';
import { configureHostResources, getHostResources } from './host-resources.ts';
import type { HostServices } from './host-services.ts';
import type { CompositionModule } from './module.ts';

const home = mkdtempSync(join(tmpdir(), 'qor-home-'));
// Set before any test boots; the application's modules are loaded only during the boot, when none
// are given.
process.env.QOR_HOME = home;
after(() => rmSync(home, { recursive: true, force: true }));

const resourcePath = join(import.meta.dirname, '../../../resources');
const givens = {
  host: {
    isPackaged: false,
    resourcePath,
    close: async () => {},
    relaunch: () => {},
  } as unknown as HostServices,
  projectRoot: process.cwd(),
  mode: 'headless',
} as const;

// Names are checked and owners collected before the first stage starts, so these modules need no
// `boot`. `alert` is refused because the known name is `alerts`.
for (const [name, modules, message] of [
  ['an unknown stop', [{ name: 'a', stops: { alert: () => {} } }], 'composition: a registers unknown names: alert'],
  ['an unknown step', [{ name: 'a', shutdown: { all: () => {} } }], 'composition: a registers unknown names: all'],
  [
    'a step with two owners',
    [
      { name: 'a', shutdown: { terminals: () => {} } },
      { name: 'b', shutdown: { terminals: () => {} } },
    ],
    'composition: terminals is registered twice, the second time by b',
  ],
] as const) {
  test(`the composition refuses ${name}`, () =>
    assert.rejects(bootstrapApplication(givens, { modules: modules as readonly CompositionModule[] }), { message }));
}

test('the host boots through all its stages, ends in order and boots no second time', async () => {
  // No application has been published yet, so there is nothing to shut down, and the later
  // shutdown must still work.
  assert.equal(await runGracefulShutdown({ reason: 'too early' }), 'skipped');
  const statuses: string[] = [];
  assert.throws(() => configureHostResources({ resourcePath: 'resources', isPackaged: true }), /must-be-absolute/);
  const services = await bootstrapApplication(givens, { onStatus: (status) => statuses.push(status) });
  // One for each stage that has a status text; the other stages pass without a report.
  assert.equal(statuses.length, 5);
  assert.equal(typeof services.relaunchApp, 'function');
  assert.deepEqual(getHostResources(), { resourcePath, isPackaged: false });

  const first = runGracefulShutdown({ reason: 'before-quit' });
  // A second request during the shutdown joins the first, while one after its end is skipped.
  assert.equal(runGracefulShutdown({ reason: 'again' }), first);
  assert.equal(await first, 'completed');
  assert.equal(await runGracefulShutdown({ reason: 'late' }), 'skipped');
  // The shutdown signal stays aborted, so a new boot is rejected instead of starting services that
  // nobody would stop.
  await assert.rejects(bootstrapApplication(givens), { code: 'host-bootstrap-interrupted' });
});
