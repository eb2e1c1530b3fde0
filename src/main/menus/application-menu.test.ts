/*
 * Checks the menus as plain data, so neither a window nor a desktop is needed: one test reads the
 * labels of the plugins menu, the other gathers the accelerators of the whole menu on two
 * platforms.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SHORTCUT_SETTINGS } from '../../shared/shortcuts.ts';
import { buildApplicationMenu, buildPluginsMenu } from './application-menu.ts';

test('the menu of plugins leads home and to the views in the sidebar, and is empty while there are no plugins', () => {
  const view = (pluginId: string, slot: string, title?: object) => ({
    pluginId,
    extension: { id: 'main', slot, title },
  });
  // The view in the floating slot has to drop out, and the view of notes has no title, so its
  // plugin id serves as the label.
  const views = [view('mail', 'sidebar', { en: 'Inbox' }), view('dock', 'floating'), view('notes', 'sidebar')];
  const labels = (menu: ReturnType<typeof buildPluginsMenu>) => menu.items.map(({ label }) => label);
  assert.deepEqual(labels(buildPluginsMenu(views)), ['Home', 'Inbox', 'notes']);
  assert.deepEqual(labels(buildPluginsMenu()), []);
});

test('the keys of the menu are those in force', () => {
  const shortcuts = { ...DEFAULT_SHORTCUT_SETTINGS, bindings: { 'menu.newWindow': 'Alt+N' } };
  const given = { name: 'Qor', version: '1.0.0', quit: () => {}, shortcuts };
  for (const platform of ['linux', 'darwin'] as const) {
    const menu = buildApplicationMenu({ ...given, platform });
    // Alt+N comes from the binding above. Hidden items count too, since an item is skipped only
    // when its accelerator is null or absent.
    assert.deepEqual(
      menu.flatMap(({ items }) => items.flatMap(({ accelerator }) => accelerator ?? [])),
      [
        'CommandOrControl+,',
        'Alt+N',
        ...['CommandOrControl+=', 'CommandOrControl+Shift+=', 'CommandOrControl+numadd'],
        ...['CommandOrControl+-', 'CommandOrControl+Shift+-', 'CommandOrControl+numsub', 'CommandOrControl+num0'],
      ],
    );
    assert.equal(menu[0]?.items[0]?.label, platform === 'darwin' ? 'About Qor' : 'Open settings');
  }
});
