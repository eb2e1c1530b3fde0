/*
 * Runs the opening of the desktop key against real temporary folders and an in-memory keyring tool
 * that can be made unreachable. Both tests start several times on one folder and compare keys by
 * letting one result decrypt what another encrypted.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openDesktopSecretEncryption, type DesktopSecretEncryption } from './desktop-key.ts';
import { createNodeSecretEncryption } from './external-key.ts';
import { desktopKeyring, type RunTool } from './keyring.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-desktop-key-'));
after(() => rmSync(root, { recursive: true }));
/**
 * The last part does not exist yet, so opening the key has to create it.
 */
const newFolder = () => join(mkdtempSync(join(root, 'config-')), 'qor');

class Tool {
  reachable = true;
  stored = '';
  run: RunTool = async ([command], input) => {
    if (!this.reachable) return { code: 1, output: '', problem: 'Cannot autolaunch D-Bus' };
    if (command === 'store') this.stored = input;
    // Any command but store fails until something is stored, yet without a problem text, unlike an
    // unreachable keyring.
    return { code: command === 'store' || this.stored ? 0 : 1, output: this.stored, problem: '' };
  };
}

const opens = async (a: DesktopSecretEncryption, b: Pick<DesktopSecretEncryption, 'encryption'>) =>
  (await b.encryption.decryptStringAsync(await a.encryption.encryptStringAsync('secret'))).result === 'secret';

test('without a keyring the key lies in a file of the user, which another host can be given', async () => {
  const folder = newFolder();
  const tool = new Tool();
  tool.reachable = false;
  const start = () => openDesktopSecretEncryption({ folder, keyring: desktopKeyring(tool.run) });
  // Both starts find no key file; the lock and the second look inside it make them end with one
  // key.
  const [first, second] = await Promise.all([start(), start()]);
  assert.equal(first.protection, 'file-permissions');
  // The mask removes the file type bits and leaves the permissions.
  assert.equal(statSync(first.keyFile!).mode & 0o777, 0o600);
  assert.ok(await opens(first, second));
  assert.ok(await opens(first, { encryption: createNodeSecretEncryption(first.keyFile) }));

  tool.reachable = true; // a keyring that appears later changes nothing
  assert.equal((await start()).protection, 'file-permissions');
});

test('a key in the keyring is never replaced by another one', async () => {
  const folder = newFolder();
  const tool = new Tool();
  const start = () => openDesktopSecretEncryption({ folder, keyring: desktopKeyring(tool.run) });
  const first = await start();
  assert.equal(first.protection, 'keyring');
  assert.ok(await opens(first, await start()));

  tool.reachable = false;
  const locked = await start();
  // The marker of the first start forbids falling back to a file.
  assert.equal(locked.protection, 'unavailable');
  assert.equal(await locked.encryption.isAsyncEncryptionAvailable(), false);
  tool.reachable = true;
  // The failed start left no other key behind, so the old secret opens again.
  assert.ok(await opens(first, await start()));
});
