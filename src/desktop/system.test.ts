/*
 * Checks the helpers that touch the operating system without depending on the machine they run on.
 * Lookups and programs are replaced by functions passed in, files are written to temporary folders
 * that are removed afterwards, and time is moved by hand. Each test builds its own state, so their
 * order does not matter.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { askWhereToSave } from './downloads.ts';
import { findBrowser } from './find-browser.ts';
import { createDesktopEntries } from './login-item.ts';
import { createSystemOpener } from './open-externally.ts';
import { fromBrowserUrl, toBrowserUrl } from './origins.ts';
import { ClockPowerMonitor } from './power-monitor.ts';

// Each row gives the platform, the environment, the files that can run and the expected find,
// which is the first of those files when undefined. In the first row "chromium" could be run by
// way of "." in PATH, yet must be passed over. In the second, QOR_BROWSER wins over PATH.
for (const [platform, env, there, expected] of [
  ['linux', { PATH: '.:/usr/bin:/opt/bin' }, ['chromium', '/opt/bin/google-chrome'], '/opt/bin/google-chrome'],
  ['linux', { PATH: '/usr/bin', QOR_BROWSER: '/own/browser' }, ['/own/browser', '/usr/bin/chromium'], '/own/browser'],
  ['darwin', { HOME: '/Users/a' }, ['/Users/a/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'], undefined],
  ['win32', { LOCALAPPDATA: 'C:\\L' }, ['C:\\L\\Google\\Chrome\\Application\\chrome.exe'], undefined],
  ['win32', {}, ['D:\\registered\\msedge.exe'], undefined],
] as const)
  test(`on ${platform} the browser ${expected ?? there[0]} is found`, () => {
    const registeredProgram = (name: string) => (name === 'msedge.exe' ? 'D:\\registered\\msedge.exe' : undefined);
    const canRun = (file: string) => (there as readonly string[]).includes(file);
    assert.equal(findBrowser(undefined, { platform, env, canRun, registeredProgram }), expected ?? there[0]);
  });

test('addresses of our own schemes come back from the browser as they went', () => {
  // 258 characters, more than the 63 that one label of a host name may have. The address must
  // therefore be split into several labels and joined again.
  const long = `s-${'6a'.repeat(128)}`;
  for (const url of [
    'qor-content://package/font.woff2?v=1',
    'qor-mcp-app://s-61/?t=token',
    `qor-mcp-app://${long}/?t=a%20b`,
  ])
    assert.equal(fromBrowserUrl(toBrowserUrl(url)), url);
  for (const label of new URL(toBrowserUrl(`qor-mcp-app://${long}/`)).hostname.split('.')) assert.ok(label.length < 64);
});

test('only web addresses and full paths are handed to the system, as one argument', async () => {
  const ran: (readonly string[])[] = [];
  // Notes each call instead of running it, and answers with empty output.
  const run = async (program: string, args: readonly string[]) => (ran.push([program, ...args]), '');
  const opener = createSystemOpener('linux', run);
  await assert.rejects(opener.openExternal('file:///etc/passwd'), { code: 'disallowed-protocol' });
  await assert.rejects(opener.openPath('--help'), { code: 'open-failed' });
  await opener.openExternal('https://example.org/a b;rm');
  await createSystemOpener('win32', run).openExternal('https://example.org/&calc');
  // Being the first entry, it also proves that the two refused calls above ran nothing. The space
  // is encoded, and the semicolon stays within the one argument.
  assert.deepEqual(ran[0], ['xdg-open', 'https://example.org/a%20b;rm']);
  assert.deepEqual(ran[1]?.slice(1), ['url.dll,FileProtocolHandler', 'https://example.org/&calc']);
  const missing = createSystemOpener('linux', async () =>
    Promise.reject(Object.assign(new Error(), { code: 'ENOENT' })),
  );
  await assert.rejects(missing.openExternal('https://example.org/'), /"xdg-open" is not installed/);
});

test('the login item is written, read and removed', async (t) => {
  const home = await mkdtemp(path.join(tmpdir(), 'qor-login-'));
  t.after(() => rm(home, { recursive: true }));
  const entries = createDesktopEntries({ command: ['/opt/my "Qor"/qor'], platform: 'linux', home, env: {} });
  assert.deepEqual(await entries.getLoginItem(), { openAtLogin: false });
  await entries.setLoginItem({ openAtLogin: true });
  assert.deepEqual(await entries.getLoginItem(), { openAtLogin: true });
  const entry = await readFile(path.join(home, '.config/autostart/qor.desktop'), 'utf8');
  // The pattern expects two backslashes before each quote: one level of escaping for the quoted
  // argument, another for the string value of a desktop entry.
  assert.match(entry, /^Exec="\/opt\/my \\\\"Qor\\\\"\/qor"$/m);
  await entries.setLoginItem({ openAtLogin: false });
  assert.deepEqual(await entries.getLoginItem(), { openAtLogin: false });
});

test('the browser keeps all that it remembers when it is told to ask where files go', async (t) => {
  const profile = await mkdtemp(path.join(tmpdir(), 'qor-profile-'));
  t.after(() => rm(profile, { recursive: true }));
  const file = path.join(profile, 'Default/Preferences');
  await mkdir(path.dirname(file));
  await writeFile(file, '{"web_apps":1,"download":{"default_directory":"/d"}}');
  await askWhereToSave(profile);
  const { ino } = await stat(file);
  await askWhereToSave(profile); // as every later start does
  // The same inode shows that the second call did not put a new file in place of one that was
  // already right.
  assert.equal((await stat(file)).ino, ino);
  const download = { default_directory: '/d', prompt_for_download: true };
  assert.deepEqual(JSON.parse(await readFile(file, 'utf8')), { web_apps: 1, download });
});

test('a clock that jumps tells that the machine has slept', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let now = 0;
  const monitor = new ClockPowerMonitor(() => now);
  let resumed = 0;
  monitor.onResume(() => resumed++);
  // The timers move 10 seconds each round, the clock by the listed amount. 14 seconds pass as a
  // late tick, 600 count as sleep, and the normal round after that must not count again: one
  // resume in all.
  for (const passed of [10_000, 14_000, 600_000, 10_000]) {
    now += passed;
    t.mock.timers.tick(10_000);
  }
  monitor.stop();
  assert.equal(resumed, 1);
});
