/*
 * Renders the whole toolbar with fake services and checks it through test ids, titles and spoken
 * labels. A fake ResizeObserver lets a test set the width, which decides between the inline
 * controls and the menu. The cases cover folding, navigation, the pill of the start and the plugin
 * updates.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { BootstrapStatus } from '../../../contract/types/app.ts';
import { type AppSettings, DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { WindowServicesContext } from '../shell/window-services.ts';
import { MainToolbar, type MainToolbarProps } from './main-toolbar.tsx';
import { Zoom } from './zoom.ts';

// The runner puts no afterEach on the global object for the library to find, so unmounting is
// registered by hand. Otherwise elements of one test would still be found by the next.
afterEach(cleanup);

/**
 * Points at the observer that was constructed last, so a test must render before it calls this.
 */
let resize: (width: number) => void = () => {};
class FakeResizeObserver {
  constructor(report: (entries: unknown[]) => void) {
    // Wrapped in act, so that React has applied the new layout before the next assertion looks at
    // it.
    resize = (width) => act(() => report([{ contentRect: { width } }]));
  }
  /**
   * Reports nothing by itself: the toolbar has no measured width until a test calls resize.
   */
  observe() {}
  disconnect() {}
}
Object.assign(globalThis, { ResizeObserver: FakeResizeObserver });

/**
 * Only the first segment has a target, which makes it a button; the last one is the current page.
 */
const nowhere: MainToolbarProps['viewNav'] = {
  canGoBack: true,
  canGoForward: false,
  backLabel: 'Routines',
  onBack: () => {},
  onForward: () => {},
  segments: [
    { key: 'settings', label: 'Settings', target: { view: 'settings' } },
    { key: 'llm', label: 'Models' },
  ],
  onSelectSegment: () => {},
};

/**
 * Renders the toolbar with defaults that props may override.
 */
function open(props: Partial<MainToolbarProps> = {}, zoomLevel = 0) {
  const api = { updateSettings: async () => ({}) as AppSettings, onSettingsUpdated: () => () => {} };
  const toolbar = (more: Partial<MainToolbarProps>) => (
    <WindowServicesContext value={{ zoom: new Zoom(api, zoomLevel), startSettings: DEFAULT_SETTINGS }}>
      <MainToolbar viewNav={nowhere} notificationHistory={<button type="button">bell</button>} {...more} />
    </WindowServicesContext>
  );
  const view = render(toolbar(props));
  // Builds the props anew from the defaults: what was passed to open is not carried over, so an
  // update must repeat what it still needs.
  return { update: (more: Partial<MainToolbarProps>) => view.rerender(toolbar(more)) };
}

test('below 768 px the controls fold into one menu that counts what wants to be seen', async () => {
  const user = userEvent.setup();
  const heard: string[] = [];
  open(
    {
      appUpdateState: { kind: 'available', version: '2.0.0' },
      onDownloadAppUpdate: () => heard.push('download'),
      onSkipAppUpdate: () => heard.push('skip'),
    },
    1,
  );
  // Both sides of the limit are tried: 768 is still wide, 767 is narrow.
  resize(768);
  await user.click(screen.getByTestId('app-update-badge-available'));
  assert.ok(screen.getByTestId('toolbar-status-controls'));
  resize(767);
  // The zoom level of 1 adds nothing to the count; the available update is the 1.
  assert.equal(screen.getByTestId('toolbar-status-overflow-count').textContent, '1');
  await user.click(screen.getByTestId('toolbar-status-overflow'));
  // A row of the menu shows the spoken label as its text, where the inline pill would show
  // "v2.0.0".
  assert.equal(screen.getByTestId('app-update-badge-available').textContent, 'Download Qor 2.0.0');
  await user.click(screen.getByTestId('zoom-indicator')); // opens on top of the menu, which stays
  assert.ok(screen.getByTestId('toolbar-status-menu'));
  await user.click(screen.getByLabelText('Zoom in (Cmd/Ctrl+=)'));
  // Takes away the zoom controls and leaves the menu below, whose skip row is needed next.
  await user.keyboard('{Escape}');
  await user.click(screen.getByTestId('app-update-skip'));
  // The download was heard from the inline pill and the skip from the menu row, so both forms are
  // proved to call their handlers.
  assert.deepEqual(heard, ['download', 'skip']);
});

test('back and forward say where they lead, and the path can be walked up', () => {
  open();
  assert.equal(screen.getByTestId('view-path-back').title, 'Back to Routines');
  assert.equal(screen.getByTestId<HTMLButtonElement>('view-path-forward').disabled, true);
  assert.equal(screen.getByTestId('view-path-segment-settings').tagName, 'BUTTON');
  assert.equal(screen.getByTestId('view-path-current-llm').getAttribute('aria-current'), 'page');
});

/**
 * Each row below gives a name, a status, the expected spoken label and the expected count. An
 * undefined label means that no pill is drawn.
 */
const nothingFailed: BootstrapStatus = { phase: 'complete', installed: [], failed: [] };
for (const [name, status, label, count] of [
  ['nothing to tell', null, undefined, 0],
  ['a good start', nothingFailed, undefined, 0],
  ['a running start', { phase: 'start' }, 'Packages are being installed.', 1],
  ['a broken start', { phase: 'error', message: 'x'.repeat(200) }, /^Try again\. .*x…$/, 1],
  [
    'one package that failed',
    { ...nothingFailed, failed: [{ id: 'mail', error: 'offline' }] },
    'Try again. mail could not be installed: offline',
    1,
  ],
  [
    'a start that was left out, also when something failed',
    { ...nothingFailed, failed: [{ id: 'mail', error: 'offline' }], skipped: { reason: 'offline' } },
    'Close this notice. The packages for the start were left out: offline',
    1,
  ],
] as [string, BootstrapStatus | null, string | RegExp | undefined, number][]) {
  test(`the pill of the start: ${name}`, () => {
    // Opened without a measured width, where the pill is inline and carries its text as
    // aria-label.
    open({ bootstrapStatus: { status, onDismiss: () => {}, onRetry: () => {} } });
    const text = screen.queryByTestId('bootstrap-status-pill')?.getAttribute('aria-label');
    // The 200 letters of the broken start must come out cut, so the pattern asks for an ellipsis
    // at the end instead of an exact length.
    if (label instanceof RegExp) assert.match(text!, label);
    else assert.equal(text, label);
    resize(500);
    // The number stays in the page at zero, hidden by a class, so "0" can be read here as well.
    assert.equal(screen.getByTestId('toolbar-status-overflow-count').textContent, String(count));
  });
}

test('only updates that wait for the user are shown, and only those that are not required can be put off', () => {
  const update = { key: { sourceId: 'o', kind: 'plugin', name: 'mail' }, displayName: 'Mail', to: '2.0' };
  // None of these needs the user: a waiting update counts once it is also escalated, as in the
  // next step.
  const quiet = (['automatic', 'applied', 'waiting'] as const).map((state) => ({ ...update, state }));
  const given = (updates: NonNullable<MainToolbarProps['pluginUpdates']>['updates']) => ({
    pluginUpdates: { updates, onReview: () => {}, onSkip: () => {} },
  });
  const { update: change } = open(given(quiet));
  assert.equal(screen.queryByTestId('marketplace-update-action'), null);
  // The title names just the fourth update, so the three quiet ones were filtered out. Being
  // required, it offers no skip.
  change(given([...quiet, { ...update, state: 'waiting', escalated: true, required: true }]));
  assert.equal(screen.getByTestId('marketplace-update-action').title, 'An update waits for you: Mail → 2.0');
  assert.equal(screen.queryByTestId('marketplace-update-skip'), null);
  // A failed update needs the user without being escalated, and as it is not required it can be
  // skipped.
  change(given([{ ...update, state: 'failed' }]));
  assert.ok(screen.getByTestId('marketplace-update-skip'));
});
