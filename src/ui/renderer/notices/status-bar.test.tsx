/*
 * Renders the status bar, the bell and the settings pieces with real stores and checks them as a
 * user meets them, by labels, texts and clicks. The stores are built in the tests and passed in
 * through the context, with just the services that the drawn components need. Stub callbacks write
 * to a list, so the order of events can be compared as well.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { WindowServicesContext } from '../shell/window-services.ts';
import { NoticeCenter } from './notice-center.ts';
import { WindowNoticeAnnouncer } from './notice-live-regions.tsx';
import { NotificationHistory } from './notification-history.tsx';
import { SettingsSavedToast, ShowHiddenNoticesControl } from './settings-notices.tsx';
import { StatusBar } from './status-bar.tsx';
import { SuppressedNoticeKinds } from './suppressed-notice-kinds.ts';
import { normalizeToast, type Toast } from './toast.ts';
import { ToastQueue } from './toast-queue.ts';

// The tests share one document and one storage. Without this, elements and silenced kinds would
// carry over into the next test.
afterEach(() => {
  cleanup();
  localStorage.clear();
});

/**
 * Shared by several tests, so they spread it into a new object when they need more fields.
 */
const toast = normalizeToast('t1', { severity: 'info', message: 'Saved' }, 5000);

test('a toast that has gone is drawn until its way out has ended', () => {
  // The count falls to 0 together with the toast, which lets the test see whether the bar still
  // shows the earlier one.
  const bar = (visibleToast: Toast | null) => (
    <StatusBar
      persistent={[]}
      visibleToast={visibleToast}
      pendingCount={visibleToast ? 2 : 0}
      onToastDismiss={() => {}}
    />
  );
  const view = render(bar(null));
  assert.equal(screen.queryByTestId('status-bar'), null);
  view.rerender(bar(toast));
  view.rerender(bar(null));
  const area = screen.getByTestId('status-bar-presence');
  // The toast is already null here, but the bar stays and marks itself as leaving.
  assert.equal(area.dataset.leaving, 'true');
  // The count from before is kept during the way out, though `pendingCount` is now 0.
  assert.ok(screen.getByText('+2'));
  // Animation events bubble, so this one reaches the area too. It must not be taken for the end of
  // the area's own animation.
  fireEvent.animationEnd(screen.getByTestId('status-toast')); // one of its parts
  assert.ok(screen.queryByTestId('status-bar'));
  fireEvent.animationEnd(area);
  assert.equal(screen.queryByTestId('status-bar'), null);
});

test('a toast offers one thing to do: its details, or its action', async () => {
  const user = userEvent.setup();
  const heard: string[] = [];
  const bar = (shown: Toast, onToastClick?: () => void) => (
    <StatusBar
      persistent={[{ id: 'net', severity: 'warning', dot: true, a11yLabel: 'Offline' }]}
      visibleToast={shown}
      pendingCount={0}
      onToastClick={onToastClick}
      onToastDismiss={({ id }) => heard.push(`close ${id}`)}
    />
  );
  // Has both a notification and an action, so the two compete for the one button.
  const withAction = {
    ...toast,
    notification: { kind: 'routine' },
    action: { label: 'Undo', run: () => heard.push('undo') },
  };
  // With a click handler the details win, and the action is not drawn.
  const view = render(bar(withAction, () => heard.push('open')));
  assert.equal(screen.queryByTestId('status-toast-action'), null);
  await user.click(screen.getByText('Show'));
  // Without the handler the action takes the place.
  view.rerender(bar(withAction));
  await user.click(screen.getByTestId('status-toast-action'));
  // Showing the details dismisses nothing; the action runs first and then closes its toast.
  assert.deepEqual(heard, ['open', 'undo', 'close t1']);
  assert.equal(screen.getByTestId('status-bar-dot-net').parentElement?.textContent, 'Offline');
});

test('the bell tells what is new, and its list takes the place of toasts', async () => {
  const user = userEvent.setup();
  const suppressedNoticeKinds = new SuppressedNoticeKinds(localStorage);
  const toasts = new ToastQueue({ silenced: suppressedNoticeKinds });
  const noticeCenter = new NoticeCenter();
  const opened: string[] = [];
  // Pushed before rendering, so the announcer must pick up notices that were there before it
  // subscribed. The notification gives this one an opener; 'Broken' has none and stays plain text.
  noticeCenter.push({ severity: 'info', message: 'Done: all', notification: { kind: 'turn-end' } });
  noticeCenter.push({ severity: 'error', message: 'Broken' });
  // Put into the queue separately, since the center and the toasts don't know of each other here.
  toasts.pushToast({ severity: 'error', message: 'Broken' });
  render(
    <WindowServicesContext value={{ noticeCenter, toasts }}>
      <WindowNoticeAnnouncer />
      <NotificationHistory
        history={noticeCenter}
        openerOf={(notification) => (notification ? () => opened.push(notification.kind) : undefined)}
      />
    </WindowServicesContext>,
  );
  assert.equal(screen.getByTestId('notice-live-polite').textContent, 'Done: all');
  assert.equal(screen.getByTestId('notice-live-assertive').textContent, 'Broken');

  const bell = screen.getByTestId('notification-history');
  // No approvals service is in the context, hence 0 waiting.
  assert.equal(bell.getAttribute('aria-label'), 'Notifications: 0 waiting for you, 2 unread');
  await user.click(bell);
  // The open list holds the toast back without discarding it, as the last line of the test shows.
  assert.equal(toasts.getSnapshot().visibleToast, null);
  assert.equal(
    noticeCenter.getSnapshot().some(({ read }) => !read),
    false,
  );
  // Clears the record in the history alone; the list stays open and the toast of the same text
  // remains queued.
  await user.click(screen.getByLabelText('Clear "Broken"'));
  // A name given as a string must match in full, so the clear button, whose label contains this
  // text, isn't found.
  await user.click(screen.getByRole('button', { name: 'Done: all' }));
  assert.deepEqual(opened, ['turn-end']);
  assert.equal(screen.queryByTestId('notification-history-popover'), null);
  // Following the notice closed the popover, which ended the hold and let the waiting toast
  // return.
  assert.equal(toasts.getSnapshot().visibleToast?.message, 'Broken');
});

test('silenced notices come back from the settings, which say that they were saved', async () => {
  const user = userEvent.setup();
  const suppressedNoticeKinds = new SuppressedNoticeKinds(localStorage);
  // Silenced before rendering, so that the button starts out enabled.
  suppressedNoticeKinds.add('tip');
  render(
    <WindowServicesContext value={{ suppressedNoticeKinds }}>
      <ShowHiddenNoticesControl />
      <SettingsSavedToast toast={toast} onDismiss={() => {}} />
    </WindowServicesContext>,
  );
  const button = screen.getByTestId<HTMLButtonElement>('show-hidden-notices');
  assert.equal(button.disabled, false);
  await user.click(button);
  // The click empties the store, and the subscription disables the button in turn.
  assert.deepEqual([button.disabled, suppressedNoticeKinds.has('tip')], [true, false]);
  // An info toast goes to the polite region, and is drawn visibly as well.
  assert.equal(screen.getByTestId('notice-live-polite').textContent, 'Saved');
  assert.ok(screen.getByTestId('settings-saved-toast'));
});
