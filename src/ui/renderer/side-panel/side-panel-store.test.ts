/*
 * Exercises the side panel's store without rendering, through its public methods and the sink that
 * moves tabs between places. The helper stands in for the window: it records each request to open
 * or close and reports it straight back to the store. Tabs are compared as short strings of mode
 * and content, so an assertion shows both order and pinning.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TerminalNumbers } from '../shell/surfaces/tab-ids.ts';
import { SidePanelStore } from './side-panel-store.ts';

function openPanel(restored: ConstructorParameters<typeof SidePanelStore>[0]['restored'] = []) {
  const asked: boolean[] = [];
  let changes = 0;
  const panel = new SidePanelStore({
    setOpen: (open) => {
      asked.push(open);
      // The store does not change its own open state on openPanel or closePanel; it waits for
      // noteOpen. Without this echo panelHidden would never change.
      panel.noteOpen(open);
    },
    onTabsChanged: () => (changes += 1),
    restored,
    terminals: new TerminalNumbers(),
  });
  const tabs = () => panel.getSnapshot().tabs.map(({ kind, mode, content }) => `${mode}:${content?.targetId ?? kind}`);
  const active = () => panel.getSnapshot().tabs.find(({ id }) => id === panel.getSnapshot().activeTabId);
  return { panel, asked, tabs, active, changes: () => changes };
}

const preview = (targetId: string) => ({ source: 'preview', targetId }) as const;

test('what is looked at in passing takes one tab; what is kept stays', () => {
  const { panel, tabs, active } = openPanel();
  panel.openKind('file');
  panel.openInEphemeral(preview('a'));
  panel.openInEphemeral(preview('b'));
  assert.deepEqual(tabs(), ['pinned:file', 'ephemeral:b']);
  panel.pin(active()!.id);
  panel.openInEphemeral(preview('c'));
  // The content b is already in a pinned tab, so that tab is selected and stays pinned, and c
  // keeps the ephemeral place.
  panel.openInEphemeral(preview('b'));
  assert.deepEqual([tabs(), active()?.content], [['pinned:file', 'pinned:b', 'ephemeral:c'], preview('b')]);
  panel.openKind('file');
  assert.equal(active()?.kind, 'file');
  // Closing index 0 of file, b, c leaves b at index 0, which becomes active. Closing the last tab
  // of all gives null.
  panel.close(active()!.id);
  assert.deepEqual(active()?.content, preview('b'), 'its neighbour follows');
  panel.close(active()!.id);
  panel.close(active()!.id);
  assert.equal(panel.getSnapshot().activeTabId, null);
});

test('a terminal moves out and in again with its number, and is remembered; other tabs stay where they are', () => {
  const saved = { tabId: 'terminal:00000000-7', kind: 'terminal', ordinal: 4, cwd: '/p', url: null } as const;
  const { panel, changes } = openPanel([saved]);
  panel.openKind('terminal', '/q');
  panel.openKind('file');
  const fileTab = panel.getSnapshot().activeTabId!;
  const [first, second] = panel.sink.snapshot();
  assert.deepEqual([first, second!.ordinal, second!.cwd], [saved, 5, '/q']);
  assert.deepEqual(panel.sink.release(saved.tabId), { kind: 'terminal', ordinal: 4 });
  assert.equal(panel.sink.release(fileTab), undefined);
  assert.equal(panel.sink.activate(saved.tabId), false);
  panel.sink.adopt({ id: saved.tabId, kind: 'terminal', ordinal: 4 }, null);
  // Four changes: two tabs opened, one released, one adopted. Restoring, the refused release and
  // the failed activation count for nothing.
  assert.deepEqual([panel.getSnapshot().activeTabId, changes()], [saved.tabId, 4]);
});

test('each conversation has its own targets, and who closed the panel is not asked again', () => {
  const { panel, asked } = openPanel();
  const target = {
    id: 'd',
    kind: 'file',
    path: '/p/a',
    title: 'a',
    sourceLabel: '',
    createdOrder: 0,
    canOpenExternal: false,
  };
  panel.follow('one');
  panel.addTarget('one', target);
  panel.addTarget('two', { ...target, id: 'e' });
  // The same id replaces the earlier target instead of adding a second row.
  panel.addTarget('one', { ...target, title: 'new' });
  const shown = () => panel.getSnapshot().targets.map(({ id, title }) => `${id} ${title}`);
  assert.deepEqual(shown(), ['d new']);
  panel.follow('two');
  assert.deepEqual(shown(), ['e a']);
  // The store starts out as closed, but panelHidden turns true only when an open panel is closed.
  assert.equal(panel.getSnapshot().panelHidden, false, 'it was never closed');
  panel.openPanel();
  panel.closePanel();
  assert.deepEqual([asked, panel.getSnapshot().panelHidden], [[true, false], true]);
});
