import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MenuItem } from '../../../desktop/dialogs.ts';
import { en } from '../../../i18n/messages/en.ts';
import { UI } from '../../../shared/ipc-channels.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { buildDynamicMenuItems, parseDynamicMenuRequest } from './dynamic-menu.ts';
import { NATIVE_CONTEXT_COMMANDS, parseNativeContextMenuRequest } from './native-context-menu.ts';
import { registerNativeMenuIpc } from './register-native-menu-ipc.ts';

const place = { requestId: '0c9f-1', x: 10, y: 20 };

function openDomain() {
  const windows = openTestWindows();
  const shown: (readonly MenuItem[])[] = [];
  const popupMenu = async (items: readonly MenuItem[], x: number, y: number) => {
    // A mismatch here rejects the popup's promise, which the handler catches and logs. The test
    // then fails on the menu that is missing from `shown`.
    assert.deepEqual([x, y], [10, 20]);
    shown.push(items);
  };
  const windowOf = () => ({ dialogs: { popupMenu } }) as never;
  registerNativeMenuIpc({ ...windows.context, windowOf });
  return { ...windows, shown };
}

test('the window hears what was chosen, in the words of its request', async () => {
  const { ask, shown, main } = openDomain();
  // The repeated command must appear only once, so the menu has two items and index 1 is
  // `workspace.reveal`.
  const commands = ['workspace.open', 'workspace.reveal', 'workspace.open'];
  assert.deepEqual(await ask(UI.nativeContextMenu, { ...place, kind: 'workspace-entry', commands }), { ok: true });
  assert.deepEqual(
    shown[0]?.map(({ label }) => label),
    ['Open', 'Show in file manager'],
  );
  shown[0]?.[1]?.click?.();
  // The empty first section must leave no separator in front. What remains is One, separator, Two,
  // so index 2 below is the item with id `b`.
  const sections = [{ items: [] }, { items: [{ id: 'a', label: 'One' }] }, { items: [{ id: 'b', label: 'Two' }] }];
  assert.deepEqual(await ask(UI.dynamicMenu, { ...place, sections }), { ok: true });
  assert.deepEqual(
    shown[1]?.map(({ label, type }) => label ?? type),
    ['One', 'separator', 'Two'],
  );
  shown[1]?.[2]?.click?.();
  assert.deepEqual(main.heard, [
    { channel: UI.nativeContextAction, payload: { requestId: place.requestId, command: 'workspace.reveal' } },
    { channel: UI.dynamicMenuAction, payload: { requestId: place.requestId, id: 'b' } },
  ]);
});

test('a request that is not clean shows nothing', async () => {
  const { askRaw, shown } = openDomain();
  const entry = { ...place, kind: 'workspace-entry', commands: ['workspace.open'] };
  // One flaw per request: no record at all, a command of another kind, no commands, a kind that is
  // only an inherited property name, half a pixel, and characters that a request id may not have.
  for (const request of [
    undefined,
    { ...entry, commands: ['workspace.open', 'conversation.open'] },
    { ...entry, commands: [] },
    { ...entry, kind: 'toString' },
    { ...entry, x: 1.5 },
    { ...entry, requestId: '<b>' },
  ])
    assert.deepEqual(await askRaw(UI.nativeContextMenu, [request]), {
      ok: false,
      error: 'invalid-native-context-menu',
    });
  // All three leave the menu without an item: there is no list, the label is empty after cleaning,
  // or the submenu's only entry has an empty id and takes its parent with it.
  for (const items of [undefined, [{ id: 'a', label: '\u202e ' }], [{ id: 'a', label: 'A', submenu: [{ id: '' }] }]])
    assert.deepEqual(await askRaw(UI.dynamicMenu, [{ ...place, sections: [{ items }] }]), {
      ok: false,
      error: 'invalid-dynamic-menu',
    });
  assert.deepEqual(shown, []);
});

test('items are cleaned, end at a depth, and are counted with those inside them', () => {
  const build = (items: unknown, left = 100) => buildDynamicMenuItems(items, () => {}, 1, { left });
  // `click` is a new function for every item and could not be compared, so it is taken off first.
  const told = (items: unknown) => build(items).map(({ click: _click, ...item }) => item);
  assert.deepEqual(
    told([{ id: 'a', label: ' A\n\u200bb ', sublabel: 7, accelerator: '<b>', enabled: 0, checked: 'true' }]),
    [{ label: 'A b', enabled: true }],
  );
  assert.deepEqual(
    told([{ id: 'a', label: 'A', sublabel: 'x', accelerator: 'Alt+Enter', enabled: false, checked: false }]),
    [
      {
        label: 'A',
        sublabel: 'x',
        accelerator: process.platform === 'darwin' ? '⌥↩' : 'Alt+Enter',
        enabled: false,
        type: 'radio',
        checked: false,
      },
    ],
  );
  const many = Array.from({ length: 8 }, (_, id) => ({ id: `${id}`, label: `${id}` }));
  assert.equal(build(many, 3).length, 3);
  // Of the four, the two children take two and M takes one, which leaves one for the item `0`.
  assert.deepEqual(
    build([{ id: 'm', label: 'M', submenu: many.slice(0, 2) }, ...many], 4).map(({ label }) => label),
    ['M', '0'],
  );
  const deep = (levels: number): object => ({
    id: 'd',
    label: 'D',
    ...(levels > 1 && { submenu: [deep(levels - 1)] }),
  });
  // Four levels are kept. With five, the innermost list is refused, and the lack of children then
  // removes the parents one after another up to the top.
  assert.deepEqual([build([deep(4)]).length, build([deep(5)]).length], [1, 0]);
  assert.equal(parseDynamicMenuRequest({ ...place, sections: [7, { items: many }] }, () => {})?.items.length, 8);
});

test('every command that a page may name has a text', () => {
  for (const [kind, commands] of NATIVE_CONTEXT_COMMANDS) {
    assert.deepEqual(
      commands.filter((command) => !Object.hasOwn(en, `be_contextMenu.${command}`)),
      [],
    );
    // This also holds the command lists to the limit for one request: a kind with more commands
    // than that would be refused here.
    assert.ok(parseNativeContextMenuRequest({ ...place, kind, commands }));
  }
});
