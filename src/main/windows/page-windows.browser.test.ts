/*
 * Drives the windows of a headless shell against a small HTTP server on this machine, to check
 * link windows, partition viewers and sign-in windows. Each test begins with `start`, which hands
 * out a shell that records each window it opens, with a promise for the guest page inside. The
 * test then acts on the recorded window or guest, and compares what the opener answers, throws or
 * reports. The registered main window is shared state: the last test has to begin before one
 * exists.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { inPage, testShell } from '../../../test/desktop/test-shell.ts';
import type { AppWindow, PageContents } from '../../desktop/types.ts';
import { registerAppWindow } from './app-windows.ts';
import { type AuthPartitionViewerEvent, openAuthPartitionViewer } from './auth-partition-viewer.ts';
import { clearAuthPartition } from './auth-partitions.ts';
import { openLinkWindow } from './link-window.ts';
import { OAuthLoginAttempt } from './oauth-login-attempt.ts';
import { openAuthWindow, openOAuthLogin } from './sign-in-windows.ts';

const documentsPath = path.join(import.meta.dirname, '../../../dist/pages');

async function start(t: TestContext, pages: Record<string, string> = {}) {
  // A path listed in `pages` is answered with a redirect. Everything else gets a titled page and a
  // cookie without an expiry, which a browser would drop at its end.
  const site = createServer(({ url = '' }, response) => {
    const location = pages[url];
    if (location) return void response.writeHead(302, { location }).end();
    response.setHeader('set-cookie', 'session=kept; Path=/');
    response.setHeader('content-type', 'text/html').end(`<title>site ${url}</title>`);
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  // `close` only stops new connections. Those that a page keeps open have to be ended too, or the
  // server would live on after the test.
  t.after(() => {
    site.close();
    site.closeAllConnections();
  });
  const { shell } = await testShell(t, {}, { documentsPath });
  await shell.start({ headless: true });
  const opened: { window: AppWindow; guest: Promise<PageContents> }[] = [];
  // A spread copies own properties only, so `partition` is named and bound to the real shell.
  // `openExternal` does nothing here, so that no test opens a browser.
  const watched = {
    ...shell,
    system: { ...shell.system, openExternal: async () => {} },
    partition: shell.partition.bind(shell),
    openWindow: (options: Parameters<typeof shell.openWindow>[0]) =>
      shell.openWindow({
        ...options,
        // The guest listener is set while the window is being prepared. Set after `openWindow` has
        // answered, it could miss a guest that attached earlier, and the promise would never
        // resolve.
        prepare(window) {
          options.prepare?.(window);
          const guest = new Promise<PageContents>((resolve) =>
            window.on('did-attach-guest', ({ contents }) => resolve(contents)),
          );
          opened.push({ window, guest });
        },
      }),
  };
  return { shell: watched, opened, url: `http://127.0.0.1:${(site.address() as AddressInfo).port}` };
}

/**
 * A window that is already destroyed sends no further `closed`, so it is asked first.
 */
const closing = (window: AppWindow): Promise<void> =>
  new Promise((resolve) => (window.destroyed ? resolve() : window.on('closed', resolve)));

test('a link window shows its page and no other, and its title runs nothing', async (t) => {
  const { shell, opened, url } = await start(t);
  // Put into the page as markup, this title would end a script element, run a second one and add
  // an image whose error handler runs.
  const windowTitle = `</script><script>ran = 1</script><img src=x onerror="ran = 2">`;
  await openLinkWindow(shell, { url: `${url}/linked`, windowTitle });
  const [{ window, guest }] = opened as [(typeof opened)[0]];
  assert.equal((await guest).url(), `${url}/linked`);
  const shown = `({ ran: typeof ran, title: document.querySelector('h1').textContent, images: document.images.length })`;
  assert.deepEqual(await inPage(window, shown), { ran: 'undefined', title: windowTitle, images: 0 });
  // The page itself tries to add a second guest with another address and partition, and reports
  // which of the two events it gets.
  const another = `new Promise((resolve) => {
    const guest = Object.assign(document.createElement('qor-guest'), { src: '${url}/other', partition: 'persist:other' });
    guest.addEventListener('refused', () => resolve('refused'));
    guest.addEventListener('attached', () => resolve('attached'));
    document.body.append(guest);
  })`;
  assert.equal(await inPage(window, another), 'refused');
  // Nothing is expected to listen on port 1, so the load fails. The window that was opened for it,
  // the second one recorded, has to close as well.
  await assert.rejects(
    openLinkWindow(shell, { url: 'http://127.0.0.1:1/' }),
    /^CodedError: link-window load failed \(.+\)$/,
  );
  await closing(opened[1]!.window);
});

test('a partition viewer stays on the hosts of its plugin, and waits for no cleanup', async (t) => {
  // The redirect starts on the allowed host and leaves it only with the answer, so checking the
  // first address alone would let it through.
  const { shell, opened, url } = await start(t, { '/away': 'http://elsewhere.example/secret?code=1' });
  const events: AuthPartitionViewerEvent[] = [];
  const options = {
    url,
    allowedHosts: ['127.0.0.1'],
    pluginId: 'mail',
    audit: (event: AuthPartitionViewerEvent) => events.push(event),
  };
  // The pattern ends right after the path: the query with its token must not show in the message.
  await assert.rejects(
    openAuthPartitionViewer(shell, { ...options, url: 'https://other.example/a?token=1' }),
    /not in the allow-list \(got https:\/\/other\.example\/a\)/,
  );
  // Not awaited yet, so that the viewer is asked for while the partition of the same plugin is
  // still being cleared.
  const clearing = clearAuthPartition(shell, 'persist:plugin-auth:mail');
  await assert.rejects(openAuthPartitionViewer(shell, options), /cleanup is in progress/);
  await clearing;
  await openAuthPartitionViewer(shell, options);
  const guest = await opened[0]!.guest;
  await assert.rejects(guest.load(`${url}/away`));
  assert.equal(guest.url(), `${url}/`);
  // The two refused openings left no event, and the denied address is reported without its query.
  assert.deepEqual(
    events.map(({ type, url: address, deniedHost }) => [type, address, deniedHost]),
    [
      ['open_auth_partition_viewer', `${url}/`, undefined],
      ['open_auth_partition_viewer_navigation_denied', 'http://elsewhere.example/secret', 'elsewhere.example'],
    ],
  );
});

test('a sign-in window gives the cookies that were asked for, and keeps the sign-in for the next start', async (t) => {
  const { shell, opened, url } = await start(t);
  const request = { url, cookieHosts: ['127.0.0.1'], persistPartition: 'persist:plugin-auth:mail' };
  const answer = openAuthWindow(shell, request);
  // `openAuthWindow` answers only after the window closes, so it cannot be awaited here. The loop
  // yields until the window is recorded.
  while (!opened[0]) await new Promise(setImmediate);
  const guest = await opened[0].guest;
  await new Promise((resolve) => guest.on('did-finish-load', () => resolve(undefined)));
  opened[0].window.close();
  const { cookies } = await answer;
  assert.deepEqual(
    cookies.map(({ name, value }) => [name, value]),
    [['session', 'kept']],
  );
  // `expires` counts in seconds. The server gave no expiry, so a time in the future shows that the
  // cookie was given one to outlast a restart.
  assert.ok(cookies[0]!.expires > Date.now() / 1000);
});

test('a sign-in ends once: with the window that the user closes, or elsewhere, which closes the window', async (t) => {
  const { shell, opened, url } = await start(t);
  const attempt = new OAuthLoginAttempt();
  const open = (address: string, options: Parameters<typeof openOAuthLogin>[2]) =>
    openOAuthLogin(shell, address, options);
  assert.deepEqual(await new Promise((resolve) => attempt.open(url, open, 60_000, resolve)), 'failed'); // no main window
  // The attempt before failed without opening a window, so this one is `opened[0]` and the
  // sign-ins follow from index 1.
  registerAppWindow(await shell.openWindow({ page: '/blank' }));

  const second = new OAuthLoginAttempt();
  const cancelled = new Promise((resolve) => second.open(url, open, 60_000, resolve));
  // The attempt is already open, so this call must neither open a window nor have its callback
  // heard.
  second.open(url, open, 60_000, () => assert.fail('opened twice'));
  while (!opened[1]) await new Promise(setImmediate);
  await opened[1].guest;
  opened[1].window.close();
  assert.equal(await cancelled, 'closed');

  const third = new OAuthLoginAttempt();
  // Finishing from elsewhere closes the window without reporting an outcome, so this callback must
  // stay silent.
  third.open(url, open, 60_000, () => assert.fail('it was finished'));
  while (!opened[2]) await new Promise(setImmediate);
  const { window } = opened[2];
  await opened[2].guest;
  third.finish();
  await closing(window);
});
