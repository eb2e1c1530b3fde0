/*
 * Checks how the program starts and ends: with saved settings, after a kill, through crashes of
 * the page and the browser, in the middle of starting, with processes that refuse to stop, with a
 * damaged settings file, and with several starts at once. Most tests finish by checking the exit
 * code, that no process is left, or both. Where a second start must find what the first one left,
 * both share one home directory.
 */
import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { launchQor, startQor } from './application.ts';

test('the window opens as it was left, answers, and a quit ends every process', async (t) => {
  const appearance = { schemaVersion: 3, mode: 'dark', darkScheme: 'nord', language: 'ko' } as const;
  const qor = await startQor(t, { settings: { appearance } });
  // The Korean title shows that the saved language reached the window; waitFor gives back the
  // value its expression ended with.
  assert.equal(await qor.waitFor(`document.querySelector('[data-testid=titlebar-close]')?.title`), '닫기');
  assert.equal(await qor.evaluate('document.documentElement.dataset.scheme'), 'nord');
  assert.equal(await qor.evaluate(`qorApi.getSettings().then(({ appearance }) => appearance.darkScheme)`), 'nord');
  assert.match(await qor.evaluate(`qorApi.logs.tail().then(({ lines }) => lines.join())`), /boot: /);

  assert.ok((await qor.processes()).length > 2, 'a browser runs beside the program');
  await qor.click('[data-testid=titlebar-close]');
  assert.deepEqual(await qor.ended, { code: 0, signal: null });
  await qor.allProcessesEnded();
});

test('when the program is killed, its browser ends too, and the next start finds all in order', async (t) => {
  const first = await startQor(t);
  // SIGKILL cannot be caught, so the program has no chance to stop its browser, which must end
  // without being told.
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
  // Only crashes in quick succession count, and a busy machine takes its time to show the page again.
  const isGivenUp = qor.logged('render-process-gone reload suppressed to avoid crash loop').then(() => true);
  // Each round waits up to 200 ms for the log line and, if the delay wins with false, crashes the
  // page again. Crashes thus follow closely enough to count together, however long the page takes
  // to return.
  while (!(await Promise.race([isGivenUp, delay(200, false)]))) qor.command('Page.crash').catch(() => {});
});

test('when the browser crashes the window opens again, and what the program does goes on', async (t) => {
  const qor = await startQor(t);
  const commands = await Promise.all(
    (await qor.processes()).map(async (id) => ({ id, command: await readFile(`/proc/${id}/cmdline`, 'utf8') })),
  );
  // Several processes belong to the browser; the one with this switch on its command line is
  // picked, and the rest of the program is left running.
  const browser = commands.find(({ command }) => command.includes('--remote-debugging-pipe'))!;
  process.kill(browser.id, 'SIGKILL');
  await qor.logged('the browser of the windows crashed');
  assert.equal(await qor.waitFor(`document.querySelector('#root > *') && 'again'`), 'again');
  assert.deepEqual(await qor.quit(), { code: 0, signal: null });
});

test('whoever leaves during the start leaves nothing behind', async (t) => {
  // The moments are meant to fall into different stages of the start, so the quit meets a program
  // that is ready to different degrees.
  for (const moment of [150, 300, 600, 1000]) {
    const home = await mkdtemp(join(tmpdir(), 'qor-e2e-'));
    t.after(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
    const qor = launchQor(home);
    await delay(moment);
    const { code, signal } = await qor.quit();
    // A process that has not yet installed a handler is ended by SIGTERM itself and then has no
    // exit code, so both endings are right.
    assert.ok(code === 0 || signal === 'SIGTERM', `after ${moment} ms: ${code}\n${qor.logs}`);
    await qor.allProcessesEnded();
  }
});

test('a quit ends a page in an endless loop and a command that is deaf to signals', async (t) => {
  const qor = await startQor(t, { environment: { SHELL: '/bin/bash' } });
  const shown = `document.querySelector('[data-testid=pty-terminal] .xterm-rows')?.innerText`;
  await qor.click('[data-testid="sidebar-launch-terminal"]');
  await qor.waitFor(`/[#$]\\s*$/m.test(${shown})`);
  // The shell turns $((40+2)) into 42, so "deaf-42" can come only from the running command and not
  // from the typed line. By then the trap is set, and the loop ignores all three signals.
  await qor.type(`bash -c "trap '' HUP INT TERM; echo deaf-$((40+2)); while :; do sleep 1; done"`);
  await qor.press('Enter');
  await qor.waitFor(`${shown}.includes('deaf-42')`);
  // The timer lets this call return before the page locks up; a loop started directly would never
  // give an answer.
  await qor.evaluate('void setTimeout(() => { for (;;); }, 0)');
  // The second quit comes while the first is still at work and must not disturb it.
  void qor.quit();
  assert.deepEqual(await qor.quit(), { code: 0, signal: null });
  await qor.allProcessesEnded();
});

test('a damaged settings file is told of and left as it is, whatever the user changes', async (t) => {
  const first = await startQor(t, { settings: { appearance: { schemaVersion: 3, mode: 'dark' } } as never });
  await first.quit();
  const file = join(first.home, 'qor/config/settings.json');
  await writeFile(file, '{"appearance": {"mo');
  const qor = await startQor(t, { home: first.home });
  await qor.waitFor(`document.querySelector('[data-testid=status-toast]')?.innerText.includes('settings.json')`);
  // A refusal becomes plain text here, so it can be matched like an ordinary answer.
  const answer = await qor.evaluate(`qorApi.updateSettings({ appearance: { mode: 'light' } }).catch(String)`);
  assert.match(JSON.stringify(answer), /settings file cannot be read/);
  await qor.quit();
  assert.equal(await readFile(file, 'utf8'), '{"appearance": {"mo');
});

test('of several starts at one moment one opens the window, and the others leave it to that one', async (t) => {
  const home = await mkdtemp(join(tmpdir(), 'qor-e2e-'));
  t.after(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const starts = [launchQor(home), launchQor(home), launchQor(home)];
  // Each promise yields its own program, so a race tells which one ended and not just how.
  const ends = starts.map((qor) => qor.ended.then(() => qor));
  const early = new Set([await Promise.race(ends)]);
  // The second race leaves out the program already found. If the one at index 1 ended first, only
  // 0 and 2 compete, and whichever remains is the owner of the window.
  early.add(await Promise.race(ends.filter((_, index) => !early.has(starts[index]!))));
  for (const qor of early) assert.deepEqual(await qor.ended, { code: 0, signal: null }, qor.logs);
  const owner = starts.find((qor) => !early.has(qor))!;
  await owner.waitFor(`document.querySelector('#root > *')`);
  assert.deepEqual(await owner.quit(), { code: 0, signal: null });
  await owner.allProcessesEnded();
});
