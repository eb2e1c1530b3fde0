import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { test } from 'node:test';
import { startQor } from './application.ts';

test('the window opens as it was left, answers, and a quit ends every process', async (t) => {
  const appearance = { schemaVersion: 3, mode: 'dark', darkScheme: 'nord', language: 'ko' } as const;
  const qor = await startQor(t, { settings: { appearance } });
  assert.equal(await qor.waitFor(`document.querySelector('[data-testid=titlebar-close]')?.title`), '닫기');
  assert.equal(await qor.evaluate('document.documentElement.dataset.scheme'), 'nord');
  assert.equal(await qor.evaluate(`qorApi.getSettings().then(({ appearance }) => appearance.darkScheme)`), 'nord');

  assert.ok((await qor.processes()).length > 2, 'a browser runs beside the program');
  await qor.click('[data-testid=titlebar-close]');
  assert.deepEqual(await qor.ended, { code: 0, signal: null });
  await qor.allProcessesEnded();
});

test('when the program is killed, its browser ends too, and the next start finds all in order', async (t) => {
  const first = await startQor(t);
  await first.kill('SIGKILL');
  await first.allProcessesEnded();
  const second = await startQor(t, { home: first.home });
  assert.doesNotMatch(second.logs, /^\S+ (error|fatal) /m);
});

test('a page that crashes comes back, and one that keeps crashing does not', async (t) => {
  const qor = await startQor(t);
  await qor.evaluate('before = 1');
  qor.command('Page.crash').catch(() => {}); // nobody is left to answer
  assert.equal(
    await qor.waitFor(`typeof before === 'undefined' && document.querySelector('#root > *') && 'new'`),
    'new',
  );
  assert.equal(await qor.evaluate('qorApi.getSettings().then(({ appearance }) => appearance.schemaVersion)'), 3);
  qor.command('Page.crash').catch(() => {});
  await qor.logged('render-process-gone reload suppressed to avoid crash loop');
});

test('when the browser crashes the window opens again, and what the program does goes on', async (t) => {
  const qor = await startQor(t);
  const commands = await Promise.all(
    (await qor.processes()).map(async (id) => ({ id, command: await readFile(`/proc/${id}/cmdline`, 'utf8') })),
  );
  const browser = commands.find(({ command }) => command.includes('--remote-debugging-pipe'))!;
  process.kill(browser.id, 'SIGKILL');
  await qor.logged('the browser of the windows crashed');
  assert.equal(await qor.waitFor(`document.querySelector('#root > *') && 'again'`), 'again');
  assert.deepEqual(await qor.quit(), { code: 0, signal: null });
});
