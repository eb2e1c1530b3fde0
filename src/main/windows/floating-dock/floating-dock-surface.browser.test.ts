/*
 * Runs the dock surface against a real shell with a small page of its own in place of the dock's.
 * The page sends back what it hears as `slot-gone` events, so one list of events shows both what
 * arrived and in which order. Then the dock is closed from outside, shown again and hidden, to
 * tell a loss from a wish.
 */
import assert from 'node:assert/strict';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { test } from 'node:test';
import { testShell } from '../../../../test/desktop/test-shell.ts';
import type { AppPanel } from '../../../desktop/types.ts';
import { DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { emitHostEvent } from '../../host-events/host-events.ts';
import { FloatingDockSurface } from './floating-dock-surface.ts';
import { followHostTheme } from './host-theme.ts';

// Stands for the dock's page: whatever it hears, it tells as the loss of a card of that name.
const PAGE = `
  for (const name of ['Theme', 'Mount', 'Resize', 'Retitle', 'Unmount', 'Activity'])
    qorDock['on' + name]((payload) => qorDock.reportSlotGone(name + ' ' + (payload?.panelId ?? payload?.theme?.bundleId ?? payload?.summary)));
  qorDock.onUnmount(({ panelId }) => qorDock.readAuthStatus(panelId).catch(({ message }) => qorDock.reportSlotGone(message)));`;

test('the dock hears all in order, theme first, and says when it has gone', async (t) => {
  const { shell, home, page } = await testShell(t);
  const documents = path.join(home, 'documents/floating-dock');
  await mkdir(documents);
  await writeFile(path.join(documents, 'index.html'), '<!doctype html><script src="page.js"></script>');
  await writeFile(path.join(documents, 'page.js'), PAGE);
  await shell.start({ headless: true });
  await shell.openWindow(page);
  const bridge = path.join(import.meta.dirname, '../../../bridge/floating-dock.ts');
  let opening: Promise<AppPanel> | undefined;
  const themes = followHostTheme();
  // Comes after `followHostTheme`, which has to be listening, and before the dock exists, so the
  // dock must take the theme from `currentTheme` and not from a change.
  emitHostEvent('host.theme.changed', { bundleId: 'nord', shell: 'dark', tokens: {} });
  const dock = new FloatingDockSurface({
    shell: {
      messages: shell.messages,
      workArea: () => shell.workArea(),
      // Keeps the promise of the latest panel, for the test to close it, and swaps in the bridge's
      // source. `show` gets here without awaiting anything, so `opening` is set once it returns.
      openPanel: (options) => (opening = shell.openPanel({ ...options, bridge })),
    },
    themes,
    settings: { get: (section) => DEFAULT_SETTINGS[section], onChanged: () => () => {} },
  });
  const events: string[] = [];
  let waiting: { count: number; resolve: () => void } | undefined;
  // Resolves when the list reaches exactly `count` entries, counted from the start of the test. It
  // must be called before the event that completes the count, and one wait at a time is held.
  const heard = (count: number) => new Promise<void>((resolve) => (waiting = { count, resolve }));
  dock.onSurfaceEvent((event) => {
    events.push(event.kind === 'slot-gone' ? event.panelId : event.kind);
    if (events.length === waiting?.count) waiting.resolve();
  });

  const slot = { pluginId: 'mail', payload: {}, title: 'Mail' };
  const bounds = { x: 10, y: 10, width: 300, height: 240 };
  dock.mountSlot('lost', slot, 100); // nothing is shown yet
  const first = heard(6);
  dock.show(bounds);
  dock.mountSlot('a', slot, 120);
  dock.setActivity({ conversation: 'c', summary: 'works' });
  dock.unmountSlot('a');
  await first;
  // The theme comes twice, since both `show` and `mountSlot` send it. The last entry is the
  // refusal of `readAuthStatus`, which the page asks for on unmount. `lost` is nowhere, as it was
  // mounted before `show`.
  assert.deepEqual(events, [
    'Theme nord',
    'Theme nord',
    'Mount a',
    'Activity works',
    'Unmount a',
    'Dock panel has no auth status source',
  ]);
  // Six events are there already, so the seventh is the closing.
  const closing = heard(7);
  (await opening)!.close();
  await closing;
  assert.equal(events.at(-1), 'dock-closed');

  dock.show(bounds);
  const second = (await opening)!;
  const gone = new Promise<void>((resolve) => second.onClosed(resolve));
  dock.hide();
  await gone;
  // `hide` forgets the panel before closing it, so the count stays at the one loss from before.
  assert.equal(events.filter((event) => event === 'dock-closed').length, 1, 'hiding it is no loss');
});
