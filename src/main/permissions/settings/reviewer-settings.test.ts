/*
 * Runs reading and updating against a real file in a temporary folder, from an unknown stored mode
 * to a valid choice.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readPermissionSettings } from './permission-settings.ts';
import { updatePermissionSettings } from './reviewer-settings.ts';

test('a reviewer that cannot be understood is off until the user chooses one', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'qor-reviewer-'));
  // Registered before the file is written, so the folder is removed even when an assertion fails.
  t.after(() => rm(folder, { recursive: true, force: true }));
  const path = join(folder, 'settings.json');
  await writeFile(path, '{"x":1,"permissions":{"reviewer":{"mode":"trust-me","fallbackOnError":"rule"}}}');

  const { permissions, fault } = readPermissionSettings(path);
  assert.deepEqual(permissions.reviewer, { mode: 'disabled', fallbackOnError: 'rule' });
  assert.equal(fault?.kind, 'reviewer-mode-invalid');

  // The patch names no mode, so the unknown stored one blocks it.
  await assert.rejects(
    updatePermissionSettings({ reviewer: { fallbackOnError: 'deny' } }, path),
    /Choose llm or disabled/,
  );
  // Held in a constant because TypeScript would reject the extra key in a literal passed directly.
  const extra = { mode: 'llm', model: 'x' } as const;
  await assert.rejects(updatePermissionSettings({ reviewer: extra }, path), /unsupported keys: model/);
  await updatePermissionSettings({ reviewer: { mode: 'llm' } }, path);
  // The unrelated `x` and the stored fallback survive, and the folder list is written as empty.
  assert.deepEqual(JSON.parse(await readFile(path, 'utf8')), {
    x: 1,
    permissions: { reviewer: { mode: 'llm', fallbackOnError: 'rule' }, additionalDirectories: [] },
  });
  assert.equal(readPermissionSettings(path).fault, null);
});
