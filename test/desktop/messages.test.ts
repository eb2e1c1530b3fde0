import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Sender } from '../../src/desktop/types.ts';
import { inPage, testShell } from './test-shell.ts';

test('a page asks through its bridge, and hears events in the order in which they were sent', async (t) => {
  const { shell, page } = await testShell(t);
  const { messages } = shell;
  const senders: Sender[] = [];
  messages.handle('echo', (sender, ...args) => {
    senders.push(sender);
    return args;
  });
  messages.handle('refuse', () => {
    throw new Error('not today');
  });
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);

  const echoed = await inPage(
    window,
    `link.invoke('echo', 'x', undefined, { when: new Date(5), list: [undefined] }, new Float32Array([1.5]))
      .then(([text, none, { when, list }, floats]) => [text, none === undefined, when.getTime(), list.length, floats[0]])`,
  );
  assert.deepEqual(echoed, ['x', true, 5, 1, 1.5]);
  assert.equal(senders[0]?.contents, window.contents);
  assert.equal(senders[0]?.frame.isMain, true);
  assert.match(senders[0]?.frame.url ?? '', /^isolated-app:.*\/index\.html$/);
  assert.equal(await inPage(window, `link.invoke('refuse').catch((error) => error.message)`), 'not today');
  assert.match(await inPage(window, `link.invoke('unknown').catch((error) => error.message)`), /Nothing handles/);

  await inPage(
    window,
    `heard = []; all = new Promise((ok) => link.on('count', (n) => heard.push(n) === 20000 && ok())); 0`,
  );
  for (let n = 0; n < 20_000; n++) window.contents.send('count', n);
  assert.equal(await inPage(window, `all.then(() => heard.every((n, at) => n === at))`), true);
});

test('the sender is who the browser says, and the page has no other way to the main process', async (t) => {
  const { shell, page } = await testShell(t, { '/frame.html': '<!doctype html><title>frame</title>' });
  const asked = Promise.withResolvers<Sender>();
  shell.messages.on('who', (sender) => asked.resolve(sender));
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const seen = `['hostLink', 'exposeInPage', '__qorHost', '__qorReceive'].filter((name) => name in window)`;
  assert.deepEqual(await inPage(window, seen), []);

  // A sub-frame gets no bridge. Should its isolated world be taken over, its messages still name the frame.
  const session = await window.contents.debug();
  const world = Promise.withResolvers<number>();
  session.onEvent((method, { context }) => {
    if (method !== 'Runtime.executionContextCreated') return;
    const { frameId } = context.auxData;
    if (context.name === 'qor-bridge' && frameId !== mainFrame) world.resolve(context.id);
  });
  const mainFrame = (await session.send('Page.getFrameTree')).frameTree.frame.id;
  await session.send('Runtime.enable');
  await inPage(
    window,
    `new Promise((ok) => { const f = document.createElement('iframe'); f.onload = ok; f.src = 'frame.html'; document.body.append(f) })
      .then(() => 0)`,
  );
  const forged = { expression: `__qorHost('["send","who",[]]')`, contextId: await world.promise };
  await session.send('Runtime.evaluate', forged);
  const sender = await asked.promise;
  assert.equal(sender.frame.isMain, false);
  assert.match(sender.frame.url, /frame\.html$/);

  for (const [method, params] of [
    ['Runtime.evaluate', { expression: '1', userGesture: true }],
    ['Input.dispatchMouseEvent', { type: 'mousePressed', x: 1, y: 1 }],
  ] as const)
    await assert.rejects(session.send(method, params), { code: 'gesture-refused' });
});
