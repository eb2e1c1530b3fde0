import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { access, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { Contents } from '../../src/desktop/contents.ts';
import type { SchemeRequest, Sender } from '../../src/desktop/types.ts';
import { inPage, overlayShown, testShell } from './test-shell.ts';

const bounds = { x: 10, y: 10, width: 300, height: 240 };

test('a window asks before it closes, catches its keys, and opens nothing foreign by itself', async (t) => {
  const { shell, page } = await testShell(t);
  shell.setAccelerators(['CommandOrControl+W', 'nonsense+']);
  await shell.start({ headless: true });
  const opened: string[] = [];
  const window = await shell.openWindow({
    ...page,
    width: 900,
    height: 500,
    minHeight: 600,
    prepare: (early) => early.contents.on('open-requested', ({ url }) => opened.push(url)),
  });
  assert.deepEqual([window.bounds().width, window.bounds().height], [900, 600]);

  await inPage(
    window,
    `open('https://example.org/a'); const a = document.createElement('a'); a.href = 'https://example.org/b'; document.body.append(a); a.click()`,
  );
  await inPage(window, `link.invoke('nothing').catch(() => 0)`); // what was told before has arrived
  assert.deepEqual(opened, ['https://example.org/a', 'https://example.org/b']);

  const pressed = new Promise((resolve) => window.on('accelerator', resolve));
  const control = process.platform === 'darwin' ? 4 : 2;
  const key = { key: 'w', code: 'KeyW', windowsVirtualKeyCode: 87, modifiers: control };
  await (window.contents as Contents).session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  assert.equal(await pressed, 'CommandOrControl+W');

  // Other keys come to the page first. What it leaves is not the browser's, except what text fields need.
  const watch = `addEventListener('keydown', (event) => {
    const before = event.defaultPrevented;
    setTimeout(() => seen.push([event.key, before, event.defaultPrevented]));
  })`;
  await inPage(window, `seen = []; ${watch}; 0`);
  for (const letter of ['n', 'c']) {
    const press = { key: letter, windowsVirtualKeyCode: letter.toUpperCase().charCodeAt(0), modifiers: control };
    await (window.contents as Contents).session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press });
  }
  assert.deepEqual(await inPage(window, 'new Promise((ok) => setTimeout(() => ok(seen)))'), [
    ['n', false, true],
    ['c', false, false],
  ]);

  let holds = true;
  let asked = 0;
  window.on('close', (event) => {
    asked++;
    if (holds) event.preventDefault();
  });
  window.close();
  assert.deepEqual([asked, window.destroyed], [1, false]);
  // Leaving for another document is no way of closing, whoever asked for it.
  for (const reload of [async () => window.contents.reload(), () => inPage(window, 'location.reload(); 0')]) {
    const reloaded = new Promise((resolve) => window.contents.on('did-finish-load', () => resolve(undefined)));
    await reload();
    await reloaded;
    await (window.contents as Contents).session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'a' });
  }
  assert.equal(asked, 1);
  // The desktop's own way of closing leaves the decision to the page, which a key has touched by now.
  const askedAgain = new Promise<void>((resolve) => window.on('close', () => resolve()));
  await (window.contents as Contents).session.send('Page.close');
  await askedAgain;
  await inPage(window, '0');
  assert.deepEqual([asked, window.destroyed], [2, false]);
  holds = false;
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  window.close();
  await closed;
  assert.deepEqual(shell.windows(), []);
  assert.equal(await inPage(await shell.openWindow(page), 'document.title'), 'page'); // it goes on without a window
});

test('addresses of our own schemes are answered, and a navigation waits for leave', async (t) => {
  const { shell, page } = await testShell(t);
  const asked: SchemeRequest[] = [];
  const answer = async (request: SchemeRequest) => {
    asked.push(request);
    return { status: 200, headers: { 'content-type': 'text/html' }, body: '<title>card</title>' };
  };
  shell.handleScheme('qor-content', answer);
  shell.handleScheme('qor-mcp-app', answer);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  assert.equal(
    await inPage(window, `fetch('/__qor-content/package/a.txt').then((r) => r.text())`),
    '<title>card</title>',
  );
  const card = `qor-mcp-app://s-${'61'.repeat(128)}/?t=token`;
  const { contents } = await window.createView('qor-mcp-app:s-61');
  await contents.load(card);
  assert.equal(contents.url(), card);
  assert.deepEqual(
    asked.map(({ url }) => url).filter((url) => !url.endsWith('favicon.ico')),
    ['qor-content://package/a.txt', card],
  );

  const decisions = [Promise.resolve(false), Promise.resolve(true)];
  const seen: string[] = [];
  const unasked = Promise.withResolvers<void>();
  contents.on('will-navigate', (request) => {
    seen.push(request.url);
    request.hold(decisions.shift() ?? Promise.resolve(true));
    unasked.resolve();
  });
  const session = await contents.debug();
  const go = (query: string) => session.send('Runtime.evaluate', { expression: `location.search = '${query}'` });
  await go('?refused');
  await unasked.promise;
  const allowed = new Promise((resolve) => contents.on('did-navigate', ({ url }) => resolve(url)));
  await go('?allowed');
  assert.match(String(await allowed), /\?allowed$/);
  assert.match(seen.join(' '), /^\S+\?refused \S+\?allowed$/);
});

test('a panel has a page with a bridge of its own, and the user hears of an error without a window', async (t) => {
  const { shell, page } = await testShell(t, { '/panel.html': '<!doctype html><title>panel</title>' });
  const bridge = page.bridge;
  await shell.start({ headless: true });
  await assert.rejects(shell.openPanel({ page: '/panel.html', bounds }), { code: 'no-window' });

  const error = shell.showError('No disk', 'It is full.');
  const shown = async () => shell.windows()[0] && overlayShown(shell.windows()[0]!).then(() => true);
  while (!(await shown().catch(() => false))) await delay(10); // its page is still on the way
  shell.windows()[0]?.destroy();
  await assert.rejects(error, { code: 'page-gone' });

  const window = await shell.openWindow(page);
  const asked = Promise.withResolvers<Sender>();
  shell.messages.on('hello', (sender) => asked.resolve(sender));
  const panel = await shell.openPanel({ page: '/panel.html', bridge, bridgeSetup: `hostLink.send('hello');`, bounds });
  const sender = await asked.promise;
  assert.equal(sender.contents, panel.contents);
  assert.match(sender.frame.url, /^isolated-app:.*\/panel\.html$/);
  assert.equal(sender.frame.isMain, true);
  const closed = new Promise<void>((resolve) => panel.onClosed(resolve));
  window.destroy();
  await closed;
});

test('the application starts anew only when the old process has ended', async (t) => {
  const home = await mkdtemp(path.join(tmpdir(), 'qor-relaunch-'));
  t.after(() => rm(home, { recursive: true }));
  const [alive, result] = [path.join(home, 'alive'), path.join(home, 'result')];
  await writeFile(alive, '');
  const next = `const fs = require('node:fs'); fs.writeFileSync('${result}.new', String(fs.existsSync('${alive}'))); fs.renameSync('${result}.new', '${result}')`;
  const program = `
    import { rmSync } from 'node:fs';
    import { startAgainAfterExit } from ${JSON.stringify(import.meta.resolve('../../src/desktop/relaunch.ts'))};
    startAgainAfterExit([process.execPath, '-e', ${JSON.stringify(next)}]);
    setTimeout(() => { rmSync(${JSON.stringify(alive)}); process.exit(0); }, 300);`;
  assert.equal(spawnSync(process.execPath, ['--input-type=module', '-e', program]).status, 0);
  while (
    await access(result).then(
      () => false,
      () => true,
    )
  )
    await delay(20);
  assert.equal(await readFile(result, 'utf8'), 'false');
});
