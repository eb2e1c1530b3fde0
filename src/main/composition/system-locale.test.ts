/*
 * Asks a fresh Node process for its system locale, since the environment under test has to be in
 * place before the process starts.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { normalizeLocale } from '../../i18n/locale.ts';

test('an empty LC_ALL does not hide the language of the system', () => {
  const module = JSON.stringify(import.meta.resolve('./system-locale.ts'));
  const script = `process.stdout.write((await import(${module})).systemLocale())`;
  // Replaces the whole environment, so an LC_MESSAGES of the machine cannot decide the answer.
  const env = { PATH: process.env.PATH, LC_ALL: '', LANG: 'ko_KR.UTF-8' };
  const answer = execFileSync(process.execPath, ['--input-type=module', '-e', script], { env, encoding: 'utf8' });
  assert.equal(normalizeLocale(answer), 'ko');
});
