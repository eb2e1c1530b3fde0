/*
 * Runs a real headless shell against a page served on loopback and follows an agent's input from
 * the debug session, through the guest's input-event reports, into the tab authority. Each report
 * goes to userInput, which decides whose input it was, and the mouse and wheel watches then tell
 * what arrived. At the end, input sent outside the debug session has to pause the tab.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { testShell } from '../../../../test/desktop/test-shell.ts';
import type { PageContents } from '../../../desktop/types.ts';
import { actor, openTabs, WINDOW } from './tab-authority.fixture.ts';

const PAGE = `<!doctype html><title>page</title><body style="margin: 0; height: 3000px">
  <iframe style="position: absolute; left: 0; top: 100px" srcdoc="<body style='height: 1000px'>frame"></iframe>`;

test('in a real page an agent clicks and scrolls, also in frames, until the user does', async (t) => {
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(PAGE));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const view = await (await shell.openWindow(page)).createView('persist:browser');
  view.place({ x: 0, y: 0, width: 640, height: 480 });
  const guest: PageContents = view.contents;
  await guest.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const debug = await guest.debug();
  // The second callback runs only after a first frame has been produced, so the page is laid out
  // before input is sent to it.
  const painted = 'new Promise((ok) => requestAnimationFrame(() => requestAnimationFrame(ok)))';
  await debug.send('Runtime.evaluate', { expression: painted, awaitPromise: true });

  const { tabs } = openTabs();
  tabs.guestAttached(guest, WINDOW, true);
  tabs.bindTab(WINDOW, { tabId: 'browser:1', webContentsId: guest.id });
  const tab = tabs.tabOfGuest(guest.id)!;
  tabs.acquireControl(tab, actor());
  // Make this promise before sending the input and await it after, or the report may come before
  // anyone listens. userInput runs before it resolves, so the watch has already counted the event.
  const heard = (type: string) =>
    new Promise<void>((resolve) => {
      const leave = guest.on('input-event', (input) => {
        tabs.userInput(guest.id, input);
        if (input.type !== type) return;
        leave();
        resolve();
      });
    });

  // The frame begins at y = 100: 50 clicks the page itself, 120 the frame.
  for (const y of [50, 120]) {
    const watch = tabs.watchMouse(guest.id);
    for (const [event, type, command] of [
      ['pointerdown', 'mouseDown', 'mousePressed'],
      ['pointerup', 'mouseUp', 'mouseReleased'],
    ] as const) {
      // Press and release are armed one by one, since an unannounced one counts as the user's and
      // pauses the tab.
      tabs.armMouse(guest.id, type);
      const reported = heard(event);
      await debug.send('Input.dispatchMouseEvent', { type: command, x: 20, y, button: 'left', clickCount: 1 });
      await reported;
    }
    assert.deepEqual(watch.delivery(), { pressed: true, released: true, elsewhere: 0 });
    // While this watch is open, another one in the same window throws.
    watch.stop();
  }
  const wheel = tabs.watchWheel(guest.id);
  const turned = heard('wheel');
  await debug.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 300, y: 300, deltaX: 0, deltaY: 200 });
  await turned;
  assert.deepEqual(wheel.delivery(), { started: true, ended: true, elsewhere: 0 });
  assert.equal(tab.controlMode, 'agent-active');

  const pressed = heard('pointerdown');
  guest.sendInput({ type: 'mouseDown', x: 300, y: 300, button: 'left', clickCount: 1 });
  await pressed;
  assert.equal(tab.controlMode, 'human-paused');
});
