/*
 * Starts real browsers and checks how they end: killed from outside, left by an earlier run,
 * orphaned by a killed main process, or stopped while starting. Processes are recognised by the
 * profile folder in their command line, so each test sees just its own. The last tests start
 * programs that cannot serve as the browser and check the error that comes back.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { inPage, testShell } from './test-shell.ts';

/**
 * A killed process stays in the list as a zombie, with a state of Z, until its parent collects it.
 * Such lines are left out, or the waiting loops below could go on after the process has ended.
 */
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
  // The browser's helper processes carry a --type= argument, so the line without one is its main
  // process. Each line begins with the pid, which parseInt reads up to the first space.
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
  // Both shells use one profile folder, so the second start has to wait until the first is stopped
  // 300 ms later.
  const later = await testShell(t, {}, { userDataPath: earlier.home });
  await earlier.shell.start({ headless: true });
  const starting = later.shell.start({ headless: true });
  setTimeout(() => void earlier.shell.stop(), 300);
  await starting;
  assert.equal(await inPage(await later.shell.openWindow(later.page), 'document.title'), 'page');
});

test('no browser process outlives a main process that was killed, at whatever moment', async (t) => {
  // Runs in a Node process of its own, because the test must be able to kill it. The import is
  // resolved here to a full URL, as code given by -e has no file to resolve from. With -e there is
  // also no script path, so argv[1] is the folder.
  const program = `
    import { createDesktopShell } from ${JSON.stringify(import.meta.resolve('../../src/desktop/shell.ts'))};
    const options = { userDataPath: process.argv[1], documentsPath: process.argv[1], name: 'Qor', version: '1.0.0' };
    const shell = createDesktopShell(options);
    await shell.start({ headless: true, onSpawned: () => console.log('spawned') });
    await shell.openWindow({ page: '/blank' });
    console.log('open');`;
  // A browser that has just begun does not notice that it is alone.
  const moments = ['open', 0, 50, 100, 150, 200, 300, 500];
  await Promise.all(
    moments.map(async (moment) => {
      const home = await mkdtemp(path.join(tmpdir(), 'qor-killed-'));
      t.after(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
      const main = spawn(process.execPath, ['--input-type=module', '-e', program, home], {
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      const said = createInterface({ input: main.stdout })[Symbol.asyncIterator]();
      await said.next();
      // The Node process has the folder among its arguments too and counts as one, so more than
      // one means that a browser is there.
      assert.ok(running(home).length > 1);
      if (moment === 'open') await said.next();
      else await delay(Number(moment));
      // SIGKILL cannot be caught, so the main process gets no chance to clean up, and the browser
      // has to end without its help.
      main.kill('SIGKILL');
      while (running(home).length > 0) await delay(100);
    }),
  );
});

test('a stop during the start ends the browser that was starting', async (t) => {
  const { shell, home } = await testShell(t);
  const spawned = Promise.withResolvers<void>();
  // The rejection is expected from the outset, so it is already handled when stop() causes it.
  const starting = assert.rejects(shell.start({ headless: true, onSpawned: spawned.resolve }), { code: 'not-started' });
  await spawned.promise;
  await shell.stop();
  await starting;
  while (running(home).length > 0) await delay(20);
});

for (const [name, browser, expected] of [
  [
    'that is not there',
    '/nowhere/browser',
    { code: 'browser-not-found', message: /"\/nowhere\/browser".*Install Chromium/ },
  ],
  ['that cannot show our windows', '/bin/false', { code: 'browser-unsuitable', message: /Install Chromium/ }],
  ['that ends content', '/bin/true', { code: 'browser-unsuitable', message: /ended at once.*Install Chromium/ }],
] as const)
  test(`a browser ${name} is answered with what to install`, async (t) => {
    // Each case passes the path of its program as the browser, and the start must fail with the
    // code and message listed for it.
    const { shell } = await testShell(t, {}, { browser });
    await assert.rejects(shell.start({ headless: true }), expected);
  });
