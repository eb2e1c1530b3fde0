/*
 * Runs a secret through settings storage and through failures, then searches what was left behind
 * for its plain text. Log lines and caught errors are collected along the way; at the end they are
 * joined with the content of the files under the temporary home, and none may contain the secret.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { inspect } from 'node:util';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { attachLogTarget, createLogger } from '../logging/logger.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { openDesktopSecretEncryption } from './desktop-key.ts';

const SECRET = 'hunter2-of-the-user';

test('a stored secret stands in no file, no log line and no error', async (t) => {
  const home = temporaryHome(t);
  const lines: string[] = [];
  attachLogTarget({ write: (line) => void lines.push(line) });
  t.after(() => attachLogTarget(undefined));
  // Both calls reject, so the encryption has to be set up without a system keyring.
  const noKeyring = {
    lookup: () => Promise.reject(new Error('none')),
    create: () => Promise.reject(new Error('none')),
  };
  const { encryption } = await openDesktopSecretEncryption({ folder: join(home, 'user-config'), keyring: noKeyring });
  const options = { userDataPath: home, encryption, appVersion: '1.0.0', systemLocale: 'en' };
  const settings = new SettingsService(options);
  await settings.setSecret('llm.apiKey.openai', SECRET);
  await settings.patch({ privacy: { piiRedactEnabled: true } });
  // A second service over the same folder holds nothing in memory, so the value must come back
  // from disk.
  assert.equal(await new SettingsService(options).getSecret('llm.apiKey.openai'), SECRET);

  const log = createLogger('test');
  const errors: unknown[] = [];
  const mustFail = (work: Promise<unknown>) =>
    work.then(
      () => assert.fail('it should have failed'),
      (error: unknown) => {
        errors.push(error);
        log.error({ err: error }, 'failed');
      },
    );
  const text = readFileSync(settings.secretsPath, 'utf8');
  // Three damaged documents, each tried with one read and one write, give the six errors counted
  // below.
  for (const damaged of [
    text.slice(0, -9),
    text.replace(/"value": "./, '"value": "A'),
    `{"llm.apiKey.openai":"plain:${SECRET}"}`,
  ]) {
    writeFileSync(settings.secretsPath, damaged);
    await mustFail(settings.getSecret('llm.apiKey.openai'));
    await mustFail(settings.setSecret('other', SECRET));
  }
  // The third damaged text holds the secret in plain form, put there by the test itself; without
  // this the search would find it.
  writeFileSync(settings.secretsPath, text);

  assert.equal(errors.length, 6);
  assert.ok(lines.length >= 6);
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  assert.ok(files.some(({ name }) => name === 'settings.json'));
  // Latin-1 maps each byte to one character, so binary files can be searched too.
  const everything = [
    ...lines,
    inspect(errors, { depth: 9 }),
    ...files.map((file) => readFileSync(join(file.parentPath, file.name), 'latin1')),
  ];
  for (const written of everything) assert.equal(written.includes(SECRET), false, written.slice(0, 500));
});
