/*
 * Runs the sweep over a real temporary home, with files that differ from a leftover in age, name
 * or place. What remains on disk is compared as well as the returned count.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { cleanupStaleTmpFiles } from './stale-temporary-files.ts';

// The home itself is removed after the test, whether or not the assertions hold.
test('only what a killed write left behind is removed, and nothing in folders of the user', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'qor-stale-'));
  t.after(() => rmSync(home, { recursive: true }));
  const left = '.settings.json.4711.0b6ac1d2-3f54-4c1e-9a77-1b2c3d4e5f60.tmp';
  const fresh = '.settings.json.4711.ffffffff-3f54-4c1e-9a77-1b2c3d4e5f60.tmp';
  // Two hours, twice the age from which a leftover counts as stale.
  const old = new Date(Date.now() - 2 * 60 * 60_000);
  const put = (name: string, time = old) => {
    writeFileSync(join(home, name), '');
    utimesSync(join(home, name), time, time);
  };
  for (const folder of ['config', 'workspace']) mkdirSync(join(home, folder));
  // All are old, so the name and the folder decide: `.notes.tmp` lacks the process number and the
  // UUID.
  for (const name of [left, 'settings.json', '.notes.tmp', `config/${left}`, `workspace/${left}`]) put(name);
  put(fresh, new Date());
  symlinkSync(join(home, 'workspace'), join(home, 'link'));

  // Two: one in the home, one in `config`. Following `link` would also have emptied `workspace`.
  assert.equal(await cleanupStaleTmpFiles(home, { skip: new Set(['workspace']) }), 2);
  assert.deepEqual(readdirSync(home).toSorted(), ['.notes.tmp', fresh, 'config', 'link', 'settings.json', 'workspace']);
  assert.deepEqual(readdirSync(join(home, 'workspace')), [left]);
});
