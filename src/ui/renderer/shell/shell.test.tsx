/*
 * Tests of the parts around the panes: the title bar, the boot failure screen, the slot lists and
 * the guided tour. The window's bridge and the platform record are globals that the hooks set up
 * and clear around each test. Handlers registered by the components are captured in variables, so
 * a test can play the part of the window or of the main process and report a change itself.
 * Table-driven cases cover the platforms and the kinds of failure.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { setLocale } from '../../../i18n/runtime.ts';
import type { QorApi } from '../qor-api.ts';
import { SettingsUnavailableError, showBootFailure } from './boot-failure.ts';
import { CustomTitleBar, type CustomTitleBarProps } from './custom-title-bar.tsx';
import { collectSlots } from './slot-lists.ts';
import { PaneLayout } from './panes/pane-layout.ts';
import Tour, { SpotlightTour } from './tour/spotlight-tour.tsx';
import { type TourEnd, TourStore } from './tour/tour-store.ts';
import { WindowServicesContext } from './window-services.ts';

const calls: string[] = [];
/**
 * Stands in until a title bar is mounted and registers its own handler.
 */
let setMaximized = (_on: boolean) => {};
let setFullscreen = (_on: boolean) => {};

beforeEach(() => {
  calls.length = 0;
  Object.assign(globalThis, {
    qorWindow: {
      minimize: () => calls.push('minimize'),
      toggleMaximize: () => calls.push('toggleMaximize'),
      close: () => calls.push('close'),
      // Captures the handler and returns the unsubscriber, which leaves 'released' in calls so
      // that a test can count the cleanups.
      onMaximizedChanged: (handler: typeof setMaximized) => ((setMaximized = handler), () => calls.push('released')),
      onFullscreenChanged: (handler: typeof setFullscreen) => ((setFullscreen = handler), () => calls.push('released')),
    },
  });
});
// Platform and locale are global and would leak into the next test. Components are unmounted
// first, while the platform record they were drawn with is still in place.
afterEach(() => {
  cleanup();
  mock.restoreAll();
  setLocale('en');
  Object.assign(globalThis, { qorPlatform: undefined });
});

const linux = { isDarwin: false, windowControls: 'leading' };

// Each row gives the expected left and right padding and the button titles in their drawn order.
// Leading controls reserve 136 pixels on the left, and a lead clearance of 200 takes the place of
// that. Without a platform record the plain bar has no buttons.
for (const [name, platform, props, testId, [left, right], buttons] of [
  ['macOS', { isDarwin: true, windowControls: 'native' }, {}, 'custom-titlebar-darwin', [80, 12], []],
  ['Linux', linux, {}, 'custom-titlebar', [136, 12], ['Close', 'Minimize', 'Maximize']],
  [
    'Windows',
    { isDarwin: false, windowControls: 'trailing' },
    {},
    'custom-titlebar',
    [12, 0],
    ['Minimize', 'Maximize', 'Close'],
  ],
  ['a wider sidebar', linux, { leadClearance: 200 }, 'custom-titlebar', [200, 12], ['Close', 'Minimize', 'Maximize']],
  ['a page without a window', undefined, {}, 'custom-titlebar-plain', [12, 12], []],
] as const) {
  test(`the title bar of ${name}`, () => {
    Object.assign(globalThis, { qorPlatform: platform });
    render(<CustomTitleBar {...(props as CustomTitleBarProps)}>tools</CustomTitleBar>);
    const band = screen.getByTestId(testId);
    assert.deepEqual([band.style.paddingLeft, band.style.paddingRight], [`${left}px`, `${right}px`]);
    assert.deepEqual(
      screen.queryAllByRole('button').map((button) => button.title),
      buttons,
    );
  });
}

test('the window decides what the title bar shows, not the click', async () => {
  Object.assign(globalThis, { qorPlatform: linux });
  const { rerender, unmount } = render(
    <CustomTitleBar>
      <button type="button">Back</button>
    </CustomTitleBar>,
  );
  // The click only asks the window to toggle. The title changes once the window reports that it is
  // maximised.
  fireEvent.click(screen.getByTestId('titlebar-maximize'));
  assert.equal(screen.getByTestId('titlebar-maximize').title, 'Maximize');
  act(() => setMaximized(true));
  assert.equal(screen.getByTestId('titlebar-maximize').title, 'Restore');
  // Double clicks on buttons inside the bar must not toggle the window. Of the two calls recorded,
  // one comes from the earlier click and one from the double click on the bar itself.
  fireEvent.doubleClick(screen.getByText('Back'));
  fireEvent.doubleClick(screen.getByTestId('titlebar-close'));
  fireEvent.doubleClick(screen.getByTestId('custom-titlebar'));
  assert.deepEqual(calls, ['toggleMaximize', 'toggleMaximize']);

  // Fullscreen takes the bar away with its content. When told to stay visible, it comes back as
  // the plain one, which cannot drag the window.
  act(() => setFullscreen(true));
  assert.equal(screen.queryByText('Back'), null);
  rerender(<CustomTitleBar keepVisibleInFullscreen>tools</CustomTitleBar>);
  assert.equal(screen.getByTestId('custom-titlebar-plain').className.includes('drag-region'), false);
  unmount();
  // One for each of the two subscriptions, maximised and fullscreen.
  assert.equal(calls.filter((call) => call === 'released').length, 2);
});

test('a platform record that disagrees with itself is an error', () => {
  // React logs errors thrown while rendering, and this one is expected.
  mock.method(console, 'error', () => {});
  Object.assign(globalThis, { qorPlatform: { isDarwin: true, windowControls: 'trailing' } });
  assert.throws(() => render(<CustomTitleBar />), /disagrees with itself/);
});

/**
 * Has settings and nothing else, enough for the failure screen to learn its language.
 */
const apiWith = (language: string) =>
  ({ getSettings: async () => ({ appearance: { language } }) }) as unknown as QorApi;

// Each row gives the error, the bridge, the expected first and second line, and the page language.
// Without a bridge, or with one whose settings cannot be read, the screen is in English.
for (const [name, error, api, message, detail, lang] of [
  ['settings', new SettingsUnavailableError(new Error('disk')), undefined, /read its settings/, undefined, 'en'],
  [
    'settings with a known code',
    new SettingsUnavailableError(new Error('rate-limited')),
    undefined,
    /read its settings/,
    /Too many requests/,
    'en',
  ],
  ['the catalogue', new Error('x'), undefined, /model catalog/, /not available yet/, 'en'],
  ['the catalogue, in Korean', new Error('x'), apiWith('ko-KR'), /모델 카탈로그/, /./, 'ko'],
  [
    'the catalogue, language unknown',
    new Error('x'),
    { getSettings: async () => Promise.reject(new Error('gone')) } as unknown as QorApi,
    /model catalog/,
    /./,
    'en',
  ],
] as const) {
  test(`the screen that says that ${name} failed`, async () => {
    mock.method(console, 'error', () => {});
    const container = document.createElement('div');
    await showBootFailure(container, error, api);
    // The rest must be empty, so the screen holds at most two paragraphs: the message and, where
    // there is one, the detail.
    const [first, second, ...more] = [...container.querySelectorAll('p')].map((line) => line.textContent);
    assert.match(first!, message);
    if (detail) assert.match(second!, detail);
    else assert.equal(second, undefined);
    assert.deepEqual([more, document.documentElement.lang], [[], lang]);
    assert.ok(container.querySelector('[role=alert] button')?.textContent);
  });
}

test('slots come in their order, and a name is taken once', () => {
  const view = () => null;
  const one = { overlays: [{ key: 'b', order: 2, view }] };
  const two = {
    overlays: [
      { key: 'c', order: 2, view },
      { key: 'a', order: 3, view },
    ],
  };
  // 'b' and 'c' share order 2 and come out by name, although the list with 'c' was handed in
  // first.
  assert.deepEqual(
    collectSlots([two, one]).overlays.map(({ key }) => key),
    ['b', 'c', 'a'],
  );
  assert.throws(() => collectSlots([one, one]), /Two slots of 'overlays' are called 'b'/);
});

test('the tour follows what the user does and records how it ended', async () => {
  const user = userEvent.setup();
  const saved: string[] = [];
  // Replaced once the store registers its start handler, after which start plays the main process
  // that begins a tour.
  let begin = (_start: { scenarioId: string }) => {};
  const start = (scenarioId: string) => begin({ scenarioId });
  const save = async (text: string) => {
    saved.push(text);
    return { ok: true as const };
  };
  const store = new TourStore({
    onStart: (handler) => ((begin = handler), () => {}),
    markComplete: (id) => save(`complete ${id}`),
    dismiss: (id) => save(`dismiss ${id}`),
  });
  const ends: TourEnd[] = [];
  store.onEnded((how) => ends.push(how));
  render(
    <>
      <textarea data-tour-anchor="composer-input" />
      <SpotlightTour store={store} />
    </>,
  );
  const card = () => screen.queryByTestId('spotlight-tour:card')?.textContent ?? '';
  // A scenario the tour does not know shows no card.
  act(() => start('another'));
  assert.equal(card(), '');
  act(() => start('first-boot'));
  assert.match(card(), /1 \/ 6/);
  // Typing in the anchored field moves the tour on from step 1 to 2 without the Next button.
  await user.type(document.querySelector('textarea')!, 'h');
  assert.match(card(), /2 \/ 6/);
  await user.click(screen.getByText('Next'));
  // Next has led to step 3, and the shortcut itself moves on to 4. Two more clicks reach step 6,
  // where Done ends the tour.
  await user.keyboard('{Control>}k{/Control}');
  assert.match(card(), /4 \/ 6/);
  await user.click(screen.getByText('Next'));
  await user.click(screen.getByText('Next'));
  await user.click(screen.getByText('Done'));
  // Started again after completion, to show that Escape ends a tour as dismissed and that this is
  // saved under its own call.
  act(() => start('first-boot'));
  await user.keyboard('{Escape}');
  assert.equal(card(), '');
  assert.deepEqual(
    [ends, saved],
    [
      ['completed', 'dismissed'],
      ['complete first-boot', 'dismiss first-boot'],
    ],
  );
});

test('the tour waits at its step while no pane shows a chat', () => {
  const paneLayout = new PaneLayout();
  const tour = new TourStore(undefined);
  render(
    <WindowServicesContext value={{ paneLayout, tour }}>
      <Tour />
    </WindowServicesContext>,
  );
  const card = () => screen.queryByTestId('spotlight-tour:card')?.textContent ?? '';
  const { focusedId } = paneLayout.getSnapshot();
  // Steps count from zero here, so 2 is shown as '3 / 6'.
  act(() => tour.goTo(2));
  assert.match(card(), /3 \/ 6/);
  // The only pane leaves its chat, so the card goes, but the store keeps its step for when a chat
  // is back.
  act(() => paneLayout.setPaneContent(focusedId, { view: 'settings' }));
  assert.equal(card(), '');
  act(() => void paneLayout.split(focusedId, 'row')); // a chat beside the settings
  assert.match(card(), /3 \/ 6/);
  // Maximising the settings hides the chat beside them, and a chat that is not on show does not
  // count. Turning the maximised pane to home brings the card back at the same step.
  act(() => paneLayout.toggleMaximize(focusedId));
  assert.equal(card(), '');
  act(() => paneLayout.setPaneContent(focusedId, { view: 'home' }));
  assert.match(card(), /3 \/ 6/);
});
