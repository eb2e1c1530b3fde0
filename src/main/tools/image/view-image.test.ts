/*
 * Runs the view_image tool over pictures drawn with sharp, and calls the slot queue and the byte
 * preparation beneath it directly. Most tests put a file into the bench, call view and check the
 * reported facts or the error. The last two need no files: they take image slots and stop a
 * running preparation by signal.
 */
import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import type { ToolExecutionContext } from '../../tool-execution/contracts.ts';
import { toolBench } from '../tools.fixture.ts';
import { acquireImageSlot, prepareImageBytes } from './prepare-image.ts';
import { ViewImageTool } from './view-image.ts';

const { base, put, at, project } = toolBench();
const tool = new ViewImageTool();

/**
 * The tool answers in JSON, so the fields of a success, or the error text of a refusal, can be
 * read straight from the result. An output that is not an object stays in output alone. Entries in
 * more replace the defaults of the context.
 */
async function view(input: object, more: Partial<ToolExecutionContext> = {}) {
  const context = { cwd: project, abortSignal: new AbortController().signal, metadata: {}, ...more };
  const { output, isError, image } = await tool.execute({ ...input }, context);
  return { image, isError, output, ...(output.startsWith('{') ? JSON.parse(output) : {}) };
}

/**
 * Leaves the encoding to the test. A single colour compresses so well that even very large
 * pictures make small files.
 */
const drawn = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'red' } });

test('a picture is turned the right way up and comes no larger than asked', async () => {
  // Orientation 6 asks for a quarter turn, so 3000 by 1000 is seen as 1000 by 3000. Fitting the
  // longer side into 2048 gives 1000 * 2048 / 3000, rounded to 683. The original width is still
  // reported as stored.
  put('a.jpg', await drawn(3000, 1000).jpeg().withMetadata({ orientation: 6 }).toBuffer());
  const { image, output, ...seen } = await view({ path: 'a.jpg' });
  assert.deepEqual([seen.width, seen.height, seen.originalWidth, seen.originalFormat], [683, 2048, 3000, 'jpeg']);
  assert.deepEqual([seen.resized, seen.orientationApplied, seen.frameCount], [true, true, 1]);
  assert.ok(output.startsWith(`{"path":"${at('a.jpg')}"`) && output.endsWith('"loaded":true}'));
  const { format, width } = await sharp(Buffer.from(image!.data, 'base64')).metadata();
  assert.deepEqual([format, width], ['png', 683]);
  assert.equal((await view({ path: 'a.jpg', maxDimension: 100 })).height, 100);
});

test('a picture shrinks until it fits into the bytes', async () => {
  // Noise hardly compresses: 300 by 300 pixels in three channels are 270,000 raw bytes, so the
  // limit of 20,000 forces a smaller picture. A plain colour would fit at full size.
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const create = { width: 300, height: 300, channels: 3, background: 'red', noise } as const;
  put('noise.png', await sharp({ create }).png().toBuffer());
  const { bytes, width, isError } = await view({ path: 'noise.png', maxBytes: 20_000 });
  assert.ok(!isError && bytes <= 20_000 && width < 300);
  assert.match((await view({ path: 'noise.png', maxBytes: 10 })).error, /^view_image: image-output-limit: /);
});

test('what is no readable picture is refused by the child, and the host stays', async () => {
  put('text.png', 'no picture');
  // 60 bytes still hold the PNG signature and header chunk, 33 bytes together, so the format is
  // recognised and only the decoding fails.
  put('cut.png', (await drawn(50, 50).png().toBuffer()).subarray(0, 60));
  put('vector.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  put('large.png', await drawn(5000, 4000).png().toBuffer());
  for (const [path, error] of [
    ['text.png', /unsupported-image-format/],
    ['vector.svg', /unsupported-image-format/],
    ['cut.png', /invalid-image/],
    ['large.png', /pixel/],
    ['none.png', /invalid-image: ENOENT/],
  ] as const) {
    assert.match((await view({ path })).error, error);
  }
  // The schema turns this side down before the file matters, so the call rejects instead of
  // answering with an error as above.
  await assert.rejects(view({ path: 'a.jpg', maxDimension: 5000 }));
  await assert.rejects(prepareImageBytes(new Uint8Array(), {}), { message: /^image-input-limit/ });
});

test('a picture outside the folders of the call stays there, also behind a link', async () => {
  await drawn(5, 5).png().toFile(join(base, 'outside.png'));
  symlinkSync(join(base, 'outside.png'), at('link.png'));
  // The link lies inside the project and its picture is valid, so only the place it leads to can
  // cause the refusal.
  const answer = await view({ path: 'link.png' }, { blockReadsOutsideWorkingDirectories: true });
  assert.equal(answer.isError, true);
  assert.match(answer.output, /Sandbox/);
});

test('pictures wait for their turn, and the line has an end', async () => {
  const { signal } = new AbortController();
  const release = await acquireImageSlot(signal);
  const order: number[] = [];
  const stop = new AbortController();
  // Each callback runs up to its first await at once, so the eight queue in the order of their
  // numbers and fill the line. The ninth request below is then refused while the slot is still
  // held.
  const waiting = Array.from({ length: 8 }, async (_none, number) => {
    const done = await acquireImageSlot(number === 3 ? stop.signal : signal);
    order.push(number);
    done();
  });
  await assert.rejects(acquireImageSlot(signal), { message: /^image-busy: / });
  stop.abort(new Error('stopped'));
  await assert.rejects(waiting[3]!, { message: 'stopped' });
  release();
  // Number 3 has already rejected, which Promise.all would throw again.
  await Promise.allSettled(waiting);
  assert.deepEqual(order, [0, 1, 2, 4, 5, 6, 7]);
});

test('a stopped call ends its child', async () => {
  const stop = new AbortController();
  const picture = await drawn(4000, 4000).png().toBuffer();
  const prepared = prepareImageBytes(picture, {}, stop.signal);
  // Waits for a later turn of the event loop, so the preparation has begun when the signal comes.
  setImmediate(() => stop.abort());
  await assert.rejects(prepared, { message: 'image-cancelled: Image preparation was cancelled.' });
  // A further picture still gets its turn after the cancellation, and a small one is not enlarged.
  assert.equal((await prepareImageBytes(await drawn(4, 4).png().toBuffer(), {})).width, 4);
});
