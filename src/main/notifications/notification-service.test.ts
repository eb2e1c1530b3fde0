/*
 * Runs the notification service against a desktop and windows that only write down what reaches
 * them. The tests follow a notice that waits for a window, the choice whether the desktop tells it
 * too, the way back from a click, and a host without windows. Each service is built afresh, so no
 * held notice passes from one case to the next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../contract/channels.ts';
import type { NotificationOptions } from '../desktop-host/create-desktop-host.ts';
import { NotificationService } from './notification-service.ts';

function playDesktop({ isFocused = false, isAllowed = true } = {}) {
  const shown: { options: NotificationOptions; click: () => void }[] = [];
  // Not listening: it is only the window that showWindow answers, so what it receives comes from a
  // click.
  const window = openPage(1);
  const service = new NotificationService({
    desktop: {
      notificationOptions: {
        isReady: () => true,
        isAnyWindowFocused: () => isFocused,
        notificationFactory(options) {
          const entry = { options, click: () => {} };
          return {
            on(event, handler) {
              // Replaces the handler in the same entry that show pushes, so a test can click on
              // what was shown.
              if (event === 'click') entry.click = handler;
            },
            // Pushed on show and not on creation: a notification that is made but never shown does
            // not count.
            show: () => void shown.push(entry),
          };
        },
      },
    },
    isDesktopAllowed: () => isAllowed,
    showWindow: () => window.sender,
  });
  return { service, shown, window };
}

/**
 * The service knows windows by id, so pages within one test need different ones. Setting destroyed
 * plays a window that has closed.
 */
function openPage(id: number) {
  const received: [string, any][] = [];
  const send = (channel: string, payload: unknown) => void received.push([channel, payload]);
  return { received, sender: { contents: { id, kind: 'window' as const, destroyed: false, send } } };
}

const notice = { kind: 'system', title: 'Your settings cannot be read', body: 'Repair them.', sticky: true };

test('what happens before a window listens waits for it, and is told in one window once', async () => {
  const { service } = playDesktop();
  // Not awaited yet, since it settles only when a window takes the notice, and waiting here would
  // never end.
  const delivered = service.deliver(notice);
  const [first, second, closed] = [openPage(1), openPage(2), openPage(3)];
  // A closed window that asks to listen is removed before anything is sent, so the notice stays
  // held for the next.
  closed.sender.contents.destroyed = true;
  service.setListening(closed.sender, true);
  assert.equal(closed.received.length, 0);
  service.setListening(first.sender, true);
  assert.deepEqual(await delivered, { accepted: true });
  // By now the first window has taken the notice and nothing is held, so the second gets only what
  // follows.
  service.setListening(second.sender, true);
  service.fire({ ...notice, title: 'Later' });
  // 'Later' went to both windows; from here on only the second listens, so 'Last' is missing in
  // the first.
  service.setListening(first.sender, false);
  service.fire({ ...notice, title: 'Last' });
  const titles = (page: typeof first) => page.received.map(([, { title }]) => title);
  assert.deepEqual(titles(first), [notice.title, 'Later']);
  assert.deepEqual(titles(second), ['Later', 'Last']);
});

test('the desktop tells who looks elsewhere and wants it, and a click leads back to the place', () => {
  // The columns are focused, allowed, urgent and the number shown. Urgency overrides the focus, as
  // the third case shows, but not the user's refusal, as the last one does.
  for (const [isFocused, isAllowed, bypassFocusGate, count] of [
    [false, true, false, 1],
    [true, true, false, 0],
    [true, true, true, 1],
    [false, false, true, 0],
  ] as const) {
    const { service, shown, window } = playDesktop({ isFocused, isAllowed });
    const contextRef = { sessionId: 's1' };
    service.fire({ kind: 'turn-end', title: 'Done', body: 'All of it', contextRef, bypassFocusGate });
    assert.equal(shown.length, count, `focused: ${isFocused}, allowed: ${isAllowed}, urgent: ${bypassFocusGate}`);
    // Where nothing was shown there is nothing to click, and the list of clicks must stay empty.
    shown[0]?.click();
    const clicks = window.received.filter(([channel]) => channel === CHANNELS.notification.clicked);
    assert.deepEqual(
      clicks.map(([, click]) => click),
      count ? [{ kind: 'turn-end', contextRef }] : [],
    );
  }
});

test('a host without windows says that nobody was told', async () => {
  const service = new NotificationService({ isDesktopAllowed: () => true, showWindow: () => undefined });
  // Without a desktop the answer comes at once and does not wait for a window to listen.
  assert.deepEqual(await service.deliver(notice), { accepted: false });
});
