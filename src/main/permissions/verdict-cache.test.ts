/*
 * Checks that VerdictCache finds verdicts again, lets them expire and doesn't rely on a file
 * changed from outside. Every test gets a home of its own through QOR_HOME, which verdictCachePath
 * reads when a cache is constructed. A second VerdictCache on the same home plays the part of a
 * restart.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { initializeConfigTrust } from '../home/trust/config-trust.ts';
import { type ReviewedCall, VerdictCache, verdictCachePath } from './verdict-cache.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-verdicts-'));
const previous = process.env.QOR_HOME;
let homes = 0;

beforeEach(() => {
  const home = join(root, String((homes += 1)));
  mkdirSync(join(home, 'permissions'), { recursive: true, mode: 0o700 });
  process.env.QOR_HOME = home;
  initializeConfigTrust(home);
});
after(() => {
  // Assigning undefined would leave the text 'undefined' in the environment, so the variable is
  // deleted.
  if (previous === undefined) delete process.env.QOR_HOME;
  else process.env.QOR_HOME = previous;
  rmSync(root, { recursive: true, force: true });
});

const call: ReviewedCall = {
  toolName: 'bash',
  source: 'builtin',
  category: 'shell',
  trustOrigin: 'llm-tool-arg',
  finalInput: { command: 'make' },
  executionCwd: '/a',
};
const low = { level: 'low', reason: 'ok' } as const;

test('a verdict is found again by the same reviewer for the same call in the same folder, also after a restart', async () => {
  await new VerdictCache().store(call, { model: 'a' }, low);
  const cache = new VerdictCache();
  assert.deepEqual(cache.lookup(call, { model: 'a' }), { hit: true, verdict: low, reason: 'hit' });
  assert.equal(cache.lookup({ ...call, executionCwd: '/b' }, { model: 'a' }).reason, 'miss-not-found');
  // This has to come last: a lookup with another model drops the entry, and the file is empty once
  // flush has waited for that write.
  assert.equal(cache.lookup(call, { model: 'b' }).reason, 'miss-stale');
  await cache.flush();
  assert.equal(readFileSync(verdictCachePath(), 'utf8'), '');
});

test('a verdict expires', async (t) => {
  // Only Date is mocked. Stored at 0, the verdict holds up to and including 86400000, and the
  // lookup happens one millisecond later.
  t.mock.timers.enable({ apis: ['Date'], now: 0 });
  const cache = new VerdictCache();
  await cache.store(call, {}, low);
  t.mock.timers.setTime(24 * 60 * 60 * 1000 + 1);
  assert.equal(cache.lookup(call, {}).reason, 'miss-expired');
  await cache.flush();
});

test('verdicts that somebody else wrote let nothing run and are left alone', async () => {
  await new VerdictCache().store(call, {}, low);
  // One more line break changes the file but not the entry in it, so the miss can't come from a
  // damaged verdict.
  const text = `${readFileSync(verdictCachePath(), 'utf8')}\n`;
  writeFileSync(verdictCachePath(), text);
  initializeConfigTrust(process.env.QOR_HOME!);
  const cache = new VerdictCache();
  assert.equal(cache.unverified, true);
  assert.equal(cache.lookup(call, {}).hit, false);
  await cache.store(call, {}, low);
  // The new verdict is found in memory, while the file keeps the foreign text.
  assert.equal(cache.lookup(call, {}).hit, true);
  assert.equal(readFileSync(verdictCachePath(), 'utf8'), text);
});
