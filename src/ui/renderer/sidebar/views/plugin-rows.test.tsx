/*
 * Opens the sidebar with three plugins in different states and checks the plugin menu by its text,
 * its focus and where a choice leads.
 */
import { act, cleanup, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { openSidebar } from '../sidebar.fixture.tsx';

afterEach(cleanup);

// The calendar has no name, so its id is shown, and its unknown icon name adds no text. The text
// icon of Notes is cut to four characters, which gives NOTE + Notes + Off.
test('plugins are listed with their views first, then those that need the user', async () => {
  const user = userEvent.setup();
  const { services, settings } = await openSidebar({
    answers: {
      'qor:plugins:cards': () => [
        { id: 'mail', name: 'Mail', loadStatus: 'loaded' },
        { id: 'notes', name: 'Notes', iconText: 'NOTES', loadStatus: 'disabled' },
        { id: 'calendar', loadStatus: 'failed', icon: 'NoSuchIcon' },
      ],
    },
  });
  Object.assign(services.api, {
    listPluginUiExtensions: async () => [
      { pluginId: 'mail', icon: 'Mail', extension: { id: 'inbox', title: { en: 'Inbox', ko: '받은 편지함' } } },
    ],
  });
  await act(() => services.pluginViews.refresh());
  act(() => services.pluginViews.setAuthStatuses(new Map([['mail', { kind: 'unauthed' }]])));
  await user.click(screen.getByTestId('sidebar-group-plugins'));
  const rows = await screen.findAllByRole('menuitem');
  assert.deepEqual(
    rows.map((row) => row.textContent),
    ['Inbox', 'calendarRepair', 'NOTENotesOff'],
  );
  assert.ok(screen.getByLabelText('Sign-in required'));
  assert.equal(document.activeElement, rows[0]);
  // The focus starts on the first of three rows, so ArrowUp wraps to index 2.
  await user.keyboard('{ArrowUp}');
  assert.equal(document.activeElement, rows[2]);
  // End lands on the disabled Notes, and Enter there opens the settings at the plugin tab.
  await user.keyboard('{Home}{End}{Enter}');
  assert.equal(screen.queryByRole('menu'), null);
  assert.deepEqual([settings().settingsTab, services.paneLayout.contentOf('main').view], ['plugin-config', 'settings']);
});
