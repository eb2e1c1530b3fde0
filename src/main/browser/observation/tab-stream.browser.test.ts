import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import sharp from 'sharp';
import { Emitter } from '../../../shared/event.ts';
import { testShell } from '../../../../test/desktop/test-shell.ts';
import { type StreamedPicture, TabStream } from './tab-stream.ts';

// Each address is a colour with a word on it; "/white" says nothing.
const pageOf = (colour: string) =>
  `<!doctype html><body style="background:${colour}"><h1>${colour === 'white' ? '' : 'A word'}</h1>`;

test('pictures of a page follow it, one for each that was shown, and the white between two pages is left out', async (t) => {
  const server = createServer((request, response) => {
    response.setHeader('content-type', 'text/html').end(pageOf(request.url!.slice(1)));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const view = await (await shell.openWindow(page)).createView('agent');
  view.place({ x: 0, y: 0, width: 800, height: 600 });
  await view.contents.load(`${site}/red`);

  const shown = new Emitter<StreamedPicture>();
  const events: string[] = [];
  const stream = new TabStream(view.contents, {
    picture(picture) {
      events.push('picture');
      shown.fire(picture);
    },
    updating: () => events.push('updating'),
    failed: (error) => assert.fail(String(error)),
  });
  await using _ = { [Symbol.asyncDispose]: () => stream.stop() };
  const next = () => new Promise<StreamedPicture>((resolve) => void shown.event(resolve));
  const colourOf = async ({ data }: StreamedPicture) => {
    const image = sharp(Buffer.from(data, 'base64'));
    const { channels } = await image.stats();
    return channels.map(({ mean }) => Math.round(mean / 64));
  };
  /** The page may be pictured more than once before it stands. */
  const until = async (expected: number[]) => {
    for (let picture = await next(); ; picture = await next()) {
      const colour = await colourOf(picture);
      if (colour.join() === expected.join()) return picture;
      assert.notDeepEqual(colour, [4, 4, 4], 'a white picture');
      stream.rendered(picture.frame);
    }
  };

  const red = await until([4, 0, 0]);
  assert.deepEqual([red.width, red.height], [533, 400]);
  const blue = until([0, 0, 4]);
  await view.contents.load(`${site}/blue`);
  const before = events.filter((event) => event === 'picture').length;
  stream.rendered(red.frame);
  const { frame } = await blue;
  assert.ok(events.includes('updating') && before === red.frame, events.join());

  const white = next();
  stream.rendered(frame);
  await view.contents.load(`${site}/white`);
  assert.deepEqual(await colourOf(await white), [4, 4, 4]);
});
