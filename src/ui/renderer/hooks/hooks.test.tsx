/*
 * Exercises the renderer's hooks and their helpers against fakes for the settings source, the
 * clipboard, animation frames and the menu bridge. Delays are stepped by hand with mocked timers.
 * The menu tests share `fakeMenus`, which has to be called before a hook is rendered, and the
 * tests of context menus build their events with `contextEvent`.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import type { MouseEvent } from 'react';
import type { AppSettings } from '../../../shared/app-settings.ts';
import { useDynamicMenu, useNativeContextMenu } from './native-menus.ts';
import { clampSplitPercent, panelLayoutFor } from './panel-layout.ts';
import { patchSettings } from './patch-settings.ts';
import {
  labelWithShortcut,
  matchesShortcut,
  setShortcutCapture,
  setShortcutSettings,
  useShortcutLabel,
} from './shortcut-store.ts';
import { useCopyToClipboard } from './use-copy-to-clipboard.ts';
import { usePresence } from './use-presence.ts';
import { useSettingsListener } from './use-settings-listener.ts';

afterEach(() => {
  // Unmounts what `renderHook` mounted, so that effects are cleaned up before the next test.
  cleanup();
  mock.timers.reset();
});

test('split and panel measures', () => {
  // Anything but a finite number gives 45, and the string '50' is not converted. Then 10 rises to
  // 22, 90.5 falls to 78, and 45.5 rounds up to 46.
  assert.deepEqual([NaN, '50', 10, 90.5, 45.5].map(clampSplitPercent), [45, 45, 22, 78, 46]);
  // The minimum wins over the space left beside the transcript. At 1200 the panel may take 880, so
  // 320 is kept free; at 700 that would leave 380, and the maximum stays at 464.
  assert.deepEqual(panelLayoutFor(700, false), { mode: 'docked', min: 464, max: 464 });
  assert.deepEqual(panelLayoutFor(1200, false), { mode: 'docked', min: 464, max: 880 });
  // An overlay in less than 464 lowers its minimum to the space there is.
  assert.deepEqual(panelLayoutFor(300, true), { mode: 'overlay', min: 300, max: 300 });
  // An infinite width gives the docked layout even when an overlay is asked for.
  assert.deepEqual(panelLayoutFor(Infinity, true), { mode: 'docked', min: 464, max: Infinity });
});

/**
 * Just the language is filled in, which is enough to tell one snapshot from another.
 */
const settingsOf = (language: string) => ({ appearance: { language } }) as unknown as AppSettings;

test('a pushed snapshot of the settings wins over an older first answer', async () => {
  // Resolved by hand, so that the push can arrive before the first answer.
  const first = Promise.withResolvers<AppSettings>();
  let push = (_settings: AppSettings) => {};
  const api = {
    getSettings: () => first.promise,
    onSettingsUpdated: (handler: typeof push) => {
      push = handler;
      // Unsubscribing puts a function that does nothing in place of the handler, so the push after
      // `unmount` shows whether the hook let go.
      return () => (push = () => {});
    },
  };
  const seen: AppSettings[] = [];
  const { unmount } = renderHook(() => useSettingsListener(api, (settings) => seen.push(settings)));
  push(settingsOf('ko'));
  first.resolve(settingsOf('en'));
  await first.promise;
  unmount();
  push(settingsOf('en'));
  // Neither the late first answer nor the push after unmounting may be added to the list.
  assert.deepEqual(seen, [settingsOf('ko')]);
});

test('a refused change of settings is a failure', async () => {
  // The refusal is a resolved answer with `ok: false`, not a rejected promise; `patchSettings` has
  // to turn it into a throw that carries the code.
  const refuse = { updateSettings: async () => ({ ok: false as const, error: 'settings-unreadable' }) };
  await assert.rejects(patchSettings(refuse, {}), { code: 'settings-unreadable' });
});

test('labels and matches follow a rebind; recording silences every shortcut', () => {
  // The same press is tried twice, so the difference between the two results comes from the
  // recording state alone.
  const press = { key: 'j', code: 'KeyJ', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };
  const { result } = renderHook(() => useShortcutLabel('app.search'));
  assert.equal(result.current, 'Ctrl+F');
  // `act` lets the mounted label render again before it is read.
  act(() => setShortcutSettings({ bindings: { 'app.search': 'Control+J' }, toggleWindow: null, enabled: false }));
  assert.equal(result.current, 'Ctrl+J');
  assert.equal(labelWithShortcut('Search', 'app.search'), 'Search  Ctrl+J');
  // `toggleWindow` is null, so there is no shortcut to append and the label comes back as it was.
  assert.equal(labelWithShortcut('Show', 'system.toggleWindow'), 'Show');
  assert.equal(matchesShortcut('app.search', press), true);
  setShortcutCapture(true);
  assert.equal(matchesShortcut('app.search', press), false);
  // The recording state lives outside the hook, so unmounting would not switch it off.
  setShortcutCapture(false);
});

test('copying twice keeps the mark until the second delay ends', async () => {
  // Promises still settle by themselves, which is why each copy is awaited inside `act`.
  mock.timers.enable({ apis: ['setTimeout'] });
  let refuse = false;
  const clipboard = { writeText: async () => (refuse ? Promise.reject(new Error('denied')) : undefined) };
  Object.defineProperty(navigator, 'clipboard', { value: clipboard, configurable: true });
  const { result } = renderHook(() => useCopyToClipboard());
  await act(() => result.current.copy('a'));
  act(() => mock.timers.tick(1000));
  await act(() => result.current.copy('b'));
  act(() => mock.timers.tick(1000));
  // The second copy, made at 1000 ms, starts the delay anew: the mark is still there at 2000 ms
  // and gone at 2500 ms, which is 1500 ms after that copy.
  assert.equal(result.current.copied, true);
  act(() => mock.timers.tick(500));
  assert.equal(result.current.copied, false);
  await act(() => result.current.copy('c'));
  refuse = true;
  await act(() => result.current.copy('d'));
  // The refused write must take away the mark that the successful copy just before it had set.
  assert.equal(result.current.copied, false);
});

test('a closing panel stays until it has moved out, unless it is opened again', () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  // A frame becomes a mocked timer of 16 ms, so a tick of 16 draws one frame.
  const frames = mock.method(globalThis, 'requestAnimationFrame', (draw: () => void) => setTimeout(draw, 16));
  const { result, rerender } = renderHook(({ open }) => usePresence(open), { initialProps: { open: true } });
  // The panel is present at once but not yet expanded, which gives the movement a state to start
  // from; two frames later it is expanded.
  assert.deepEqual([result.current.present, result.current.expanded], [true, false]);
  act(() => mock.timers.tick(16));
  act(() => mock.timers.tick(16));
  assert.equal(result.current.expanded, true);
  rerender({ open: false });
  act(() => mock.timers.tick(200));
  assert.deepEqual([result.current.present, result.current.expanded], [true, false]);
  // Opening again 200 ms into the closing has to cancel the removal. Another 200 ms then pass, 400
  // in all since the closing began, and the panel is still present.
  rerender({ open: true });
  act(() => mock.timers.tick(200));
  assert.equal(result.current.present, true);
  rerender({ open: false });
  act(() => mock.timers.tick(300));
  assert.equal(result.current.present, false);
  // `afterEach` resets just the timers, so this replacement has to be undone here.
  frames.mock.restore();
});

/**
 * Puts a fake menu bridge on the global `qor`. It returns the recorded requests and two functions
 * that play the desktop reporting a choice.
 */
function fakeMenus() {
  const requests: { requestId: string; x: number; y: number; [member: string]: unknown }[] = [];
  let act1 = (_choice: { requestId: string; command: string }) => {};
  let act2 = (_choice: { requestId: string; id: string }) => {};
  const show = async (request: (typeof requests)[number]) => {
    requests.push(request);
    return { ok: true };
  };
  const ui = {
    showNativeContextMenu: show,
    showDynamicMenu: show,
    // A new subscriber takes the place of the one before, and unsubscribing does nothing.
    onNativeContextMenuAction: (handler: typeof act1) => ((act1 = handler), () => {}),
    onDynamicMenuAction: (handler: typeof act2) => ((act2 = handler), () => {}),
  };
  Object.assign(globalThis, { qor: { ui } });
  return {
    requests,
    command: (choice: Parameters<typeof act1>[0]) => act1(choice),
    item: (choice: Parameters<typeof act2>[0]) => act2(choice),
  };
}

/**
 * Records whether the event was stopped or prevented. The default position of 0, 0 is how the hook
 * recognises a menu opened from the keyboard.
 */
function contextEvent(element: HTMLElement, x = 0, y = 0) {
  const done: string[] = [];
  const event = {
    currentTarget: element,
    clientX: x,
    clientY: y,
    stopPropagation: () => done.push('stopped'),
    preventDefault: () => done.push('prevented'),
  };
  return { event: event as unknown as MouseEvent, done };
}

test('only the latest context menu of a view acts, and one from the keyboard opens at its row', () => {
  const menus = fakeMenus();
  const row = document.body.appendChild(document.createElement('div'));
  // A fixed place for the row; its 12.4 must reach the bridge as 12.
  row.getBoundingClientRect = () => ({ left: 12.4, top: 30 }) as DOMRect;
  const { result } = renderHook(() => useNativeContextMenu());
  const chosen: string[] = [];
  const open = (name: string) =>
    result.current(contextEvent(row).event, 'project', { rename: () => chosen.push(name), remove: () => {} });
  assert.equal(open('first'), true);
  assert.equal(open('second'), true);
  const [first, second] = menus.requests;
  assert.deepEqual([first?.x, first?.y, first?.commands], [12, 30, ['rename', 'remove']]);
  // The second request has replaced the first, so this choice is dropped. The second menu's choice
  // runs once, and its repeat finds nothing pending.
  menus.command({ requestId: first!.requestId, command: 'rename' });
  menus.command({ requestId: second!.requestId, command: 'rename' });
  menus.command({ requestId: second!.requestId, command: 'rename' });
  assert.deepEqual(chosen, ['second']);
});

test('selected text keeps its ordinary menu', () => {
  const { requests } = fakeMenus();
  const row = document.body.appendChild(document.createElement('div'));
  row.textContent = 'selected words';
  document.getSelection()!.selectAllChildren(row);
  const { result } = renderHook(() => useNativeContextMenu());
  const { event, done } = contextEvent(row, 5, 5);
  assert.equal(result.current(event, 'project', { rename: () => {} }), false);
  // The event is stopped, so handlers further out do not see it, but not prevented, so the
  // ordinary menu can still open. No request reaches the bridge.
  assert.deepEqual([done, requests], [['stopped'], []]);
  // The selection belongs to the document and would outlast this test.
  document.getSelection()!.removeAllRanges();
});

test('a dynamic menu carries its items and runs the chosen one, also in a submenu', async () => {
  const menus = fakeMenus();
  const { result } = renderHook(() => useDynamicMenu());
  const chosen: string[] = [];
  const item = (id: string) => ({ id, label: id, onSelect: () => chosen.push(id) });
  await result.current({ x: 1.6, y: 2 }, [{ items: [{ id: 'more', label: 'More', submenu: [item('deep')] }] }]);
  const [request] = menus.requests;
  // `onSelect` is absent at both levels, because functions stay in the page; 1.6 is rounded to 2.
  assert.deepEqual(
    [request!.x, request!.sections],
    [2, [{ items: [{ id: 'more', label: 'More', submenu: [{ id: 'deep', label: 'deep' }] }] }]],
  );
  // The id of the inner item is enough; the choice does not name `more`.
  menus.item({ requestId: request!.requestId, id: 'deep' });
  assert.deepEqual(chosen, ['deep']);
});
