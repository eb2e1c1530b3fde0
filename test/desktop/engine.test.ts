import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { inPage, testShell } from './test-shell.ts';

const running = (profile: string): string[] =>
  execFileSync('ps', ['-eo', 'pid,stat,args', '-ww'], { encoding: 'utf8', maxBuffer: 1e8 })
    .split('\n')
    .filter((line) => line.includes(profile) && !/^\s*\d+ Z/.test(line));

test('when the browser dies the application hears it, and can open its windows again', async (t) => {
  const { shell, page, home } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  const gone = new Promise<{ restart(): Promise<void> }>((resolve) => shell.onEngineGone(resolve));
  const main = running(home).find((line) => !line.includes('--type='));
  process.kill(Number.parseInt(main ?? '', 10), 'SIGKILL');
  await closed;
  window.contents.send('late'); // nobody is there any more, and nothing fails
  assert.deepEqual(shell.windows(), []);
  await (await gone).restart();
  assert.equal(await inPage(await shell.openWindow(page), 'document.title'), 'page');
});

test('a start waits for the browser that an earlier run left behind', async (t) => {
  const earlier = await testShell(t);
  const later = await testShell(t, {}, { userDataPath: earlier.home });
  await earlier.shell.start({ headless: true });
  const starting = later.shell.start({ headless: true });
  setTimeout(() => void earlier.shell.stop(), 300);
  await starting;
  assert.equal(await inPage(await later.shell.openWindow(later.page), 'document.title'), 'page');
});

test('no browser process outlives a main process that was killed', async (t) => {
  const home = await mkdtemp(path.join(tmpdir(), 'qor-killed-'));
  t.after(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const program = `
    import { createDesktopShell } from ${JSON.stringify(import.meta.resolve('../../src/desktop/shell.ts'))};
    const options = { userDataPath: process.argv[1], documentsPath: process.argv[1], name: 'Qor', version: '1.0.0' };
    const shell = createDesktopShell(options);
    await shell.start({ headless: true });
    await shell.openWindow({ page: '/blank' });
    console.log('open');`;
  const main = spawn(process.execPath, ['--input-type=module', '-e', program, home], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(main.stdout, 'data');
  assert.ok(running(home).length > 2);
  main.kill('SIGKILL');
  for (const end = Date.now() + 8000; running(home).length && Date.now() < end;) await delay(50);
  assert.deepEqual(running(home), []);
});

for (const [name, browser, expected] of [
  [
    'that is not there',
    '/nowhere/browser',
    { code: 'browser-not-found', message: /"\/nowhere\/browser".*Install Chromium/ },
  ],
  ['that cannot show our windows', '/bin/false', { code: 'browser-unsuitable', message: /Install Chromium/ }],
] as const)
  test(`a browser ${name} is answered with what to install`, async (t) => {
    const { shell } = await testShell(t, {}, { browser });
    await assert.rejects(shell.start({ headless: true }), expected);
  });
