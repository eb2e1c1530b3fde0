/*
 * Checks parseMainLayout from both sides, starting from one valid layout. One test looks at what
 * is silently or loudly dropped from a layout that is accepted, a table of broken variants pins
 * the exact reason for each refusal, and the last test covers the optional limits. The small
 * builders above the tests exist so that a variant can change a single part and keep the rest
 * valid.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseMainLayout } from './main-layout.ts';

const terminal = { kind: 'terminal', tabId: 'terminal:0123abcd-1', ordinal: 1, cwd: null, url: null };
const page = { kind: 'browser', tabId: 'browser:0123abcd-2', ordinal: 1, cwd: null, url: 'https://a.example/' };
const root = { projectRoot: '/work' };
const leaf = (chatGroupId: string) => ({ kind: 'leaf', chatGroupId });
const split = (sizes: number[], children: unknown[] = [leaf('main'), leaf('group-1')]) => ({
  kind: 'split',
  axis: 'row',
  children,
  sizes,
});
/**
 * Valid, though at the edges of the rules: the sizes sum to 1.0005, within the tolerance of 0.001,
 * main is listed twice in panelOpenIds, and the open terminal is the one that pane main shows,
 * with the same projectRoot.
 */
const layout = {
  version: 2,
  tree: split([0.5, 0.5005]),
  focusedId: 'main',
  surfaces: { main: { ...terminal, ...root } },
  panelOpenIds: ['main', 'main'],
  sideTabs: { 'group-1': [page] },
  openSurfaces: [{ ...terminal, ...root, usedAt: 5 }],
};

test('a layout comes back clean: no unknown fields, no repeated panes, no impossible times', (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  // Of the two fields that do not survive, usedAt causes a warning because it is not an integer,
  // and shade vanishes without one. The side tabs are emptied below because the same page there
  // would make the layout be refused.
  const owned = { ...page, ...root, binding: { owner: { sessionId: 's' } }, usedAt: 1.5, shade: 'red' };
  const parsed = parseMainLayout({ ...layout, sideTabs: {}, openSurfaces: [owned], extra: 1 });
  const { usedAt: _usedAt, shade: _shade, ...kept } = owned;
  const expected = { ...layout, sideTabs: {}, openSurfaces: [kept], panelOpenIds: ['main'], thumbnailOpenIds: [] };
  assert.deepEqual(parsed, { ok: true, layout: expected });
  assert.deepEqual(warn.mock.calls[0]?.arguments, [
    '[main-layout] dropped openSurfaces[0].usedAt 1.5: not a time in milliseconds',
  ]);
});

const withTree = (tree: unknown) => ({ ...layout, tree });
const shows = (surface: unknown) => ({ ...layout, surfaces: { main: surface } });
// Parsing stops at the first fault, so a row that breaks several rules reports the one checked
// earliest.
for (const [value, reason] of [
  [[], 'the layout is not an object'],
  [{ ...layout, version: '2' }, 'version "2" is not 2'],
  [withTree(split([0.5, 0.502])), 'tree.sizes sum to 1.002, not 1'],
  [withTree(split([1], [leaf('main')])), 'tree.children must hold at least two panes'],
  [withTree(split([0.5, 0.5], [leaf('main'), leaf('main')])), 'pane main appears twice in the tree'],
  [
    withTree(split([0.5, 0.5], [leaf('main'), leaf('group-01')])),
    'tree.children[1].chatGroupId "group-01" is not a pane id',
  ],
  [{ ...layout, focusedId: 'group-2' }, 'focusedId names pane "group-2", which is not in the tree'],
  [shows(terminal), 'surfaces.main.projectRoot must be an absolute path'],
  [shows({ ...terminal, ...root, url: undefined }), "surfaces.main.url must be null or a page's address"],
  [shows({ ...page, ...root, url: 'file:///etc/passwd' }), 'surfaces.main.url must be http or https'],
  [shows({ ...terminal, ...root, binding: { owner: { sessionId: 's' } } }), 'surfaces.main.binding.owner is invalid'],
  [{ ...layout, sideTabs: { main: [terminal] } }, 'sideTabs.main[0].tabId terminal:0123abcd-1 is used twice'],
  [{ ...layout, openSurfaces: [{ ...page, ...root }] }, 'openSurfaces[0].tabId browser:0123abcd-2 is also a side tab'],
  [
    { ...layout, openSurfaces: [{ ...terminal, projectRoot: '/other' }] },
    'openSurfaces[0].projectRoot differs from the pane showing terminal:0123abcd-1',
  ],
] as const) {
  test(`a layout is refused: ${reason}`, () => assert.deepEqual(parseMainLayout(value), { ok: false, reason }));
}

test('a window holds so many panes, and always the first', () => {
  const reasonOf = (maxPanes: number, primaryPaneId: string) => {
    const parsed = parseMainLayout(layout, { maxPanes, primaryPaneId });
    // Gives true for an accepted layout and the reason for a refused one, so one comparison covers
    // both outcomes.
    return parsed.ok || parsed.reason;
  };
  assert.equal(reasonOf(1, 'main'), 'the tree has 2 panes, more than 1');
  assert.equal(reasonOf(2, 'group-3'), 'the tree has no group-3 pane');
  assert.equal(reasonOf(2, 'main'), true);
});
