/*
 * Serves two announcements from a local server and starts the program twice on the same home. The
 * first run dismisses one announcement and sees the other take its place; the second run must go
 * on with that other one. The dismissal has to be in the settings before the first run ends, or
 * the second would have nothing to remember.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { startQor } from './application.ts';

test('what the makers announce is shown until the user has dismissed it, also after the next start', async (t) => {
  // Both carry the same date, so the date does not decide that 8 comes before 7.
  const news = [7, 8].map((id) => ({
    id,
    title: `News ${id}`,
    body: 'Read this',
    level: 'info',
    created_at: '2027-01-01',
  }));
  const server = createServer((request, response) => {
    // Whatever else is asked for gets the index, which names /news as the place of the list.
    const answer = request.url === '/news' ? news : { schemaVersion: 1, announcements: '/news' };
    response.setHeader('connection', 'close').end(JSON.stringify(answer));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the address can be read only after this event.
  await once(server, 'listening');
  t.after(() => server.close());
  const environment = { QOR_SERVICE_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
  const title = `document.querySelector('[data-testid=marketplace-announcement-title]')?.textContent`;

  const first = await startQor(t, { environment });
  assert.match(await first.waitFor(title), /^News 8/);
  await first.click('[data-testid=marketplace-announcement-dismiss]');
  // The old title may still stand there for a moment. The second half makes the text the answer
  // instead of true.
  assert.match(await first.waitFor(`${title}?.startsWith('News 7') && ${title}`), /^News 7/);
  // Ids are kept as text here: the 8 of the list becomes '8'.
  await first.evaluate(`(async () => {
    while (!(await qorApi.getSettings()).marketplace.dismissedAnnouncementIds?.includes('8'));
  })()`);
  await first.quit();

  const second = await startQor(t, { environment, home: first.home });
  assert.match(await second.waitFor(title), /^News 7/);
});
