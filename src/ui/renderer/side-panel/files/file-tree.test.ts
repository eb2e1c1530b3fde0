/*
 * Checks how a project's file tree is built from folder listings, touched files and counted
 * changes, how keys and typed letters move through its rows, how repeated touches of a file merge,
 * and how paths are read out of tool data. Most tests come from tables: build fills in default
 * sources, shape folds a tree into one line, and each row states the expected text. The open set
 * is made once at module level and shared by the keyboard and type-ahead tests.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { FileChangeRow } from '../../chat/transcript/changes/turn-changes.ts';
import { pathsMentioned, searchHitsOfResult } from './paths-mentioned.ts';
import { mergeTouchedFile, type TouchedFile } from './touched-files.ts';
import { stepOfKey, TypeAhead, visibleRows } from './tree-rows.ts';
import { buildWorkspaceFileTree, type FileTreeNode, type FileTreeSources } from './workspace-file-tree-nodes.ts';

const root = '/p';
/**
 * The id is the path itself, and more overrides any field. A path without a slash works too:
 * lastIndexOf gives -1, so the label starts at 0.
 */
const file = (path: string, operation: TouchedFile['operation'], more: Partial<TouchedFile> = {}): TouchedFile => {
  const label = path.slice(path.lastIndexOf('/') + 1);
  return { id: path, path, operation, label, sourceLabel: 'tool', status: 'done', canOpenExternal: false, ...more };
};
const entry = (path: string, type = 'file') => ({ name: path.slice(path.lastIndexOf('/') + 1), path, type });
/**
 * The entries are not in display order, while the expected trees put folders before files. The
 * link is expected in none of them.
 */
const listed = new Map([
  [root, [entry('/p/b.ts'), entry('/p/link', 'link'), entry('/p/empty', 'directory'), entry('/p/a', 'directory')]],
  ['/p/a', [entry('/p/a/x.ts')]],
]);
/**
 * The merge is shallow, so a source given by a test replaces the default as a whole.
 */
const build = (sources: Partial<FileTreeSources>) =>
  buildWorkspaceFileTree({
    ...{ root, roots: [root, '/q'], childrenByPath: listed, files: [], changes: [], filter: 'all', query: '' },
    ...sources,
  });

/** A tree in one line: folders with what is in them, "+" for a change, "r" for a file that was read. */
const shape = (nodes: readonly FileTreeNode[]): string =>
  nodes
    .map(({ name, type, children, change, session, changedDescendants }) => {
      const marks = `${change ? '+' : ''}${session ? 'r' : ''}`;
      // A count of 0 is left out: a2(...) is folder a with two changed files somewhere below it,
      // and empty() has none.
      return type === 'directory' ? `${name}${changedDescendants || ''}(${shape(children)})` : name + marks;
    })
    .join(' ');

/**
 * 'a/x.ts' and '/p/a/x.ts' name one file under the root, shown once as x.ts+r. '/q/other.ts' lies
 * in another known root and is expected in neither list, while '/etc/hosts' is under no root and
 * belongs to outsideNodes.
 */
const files = [
  file('a/x.ts', 'read'),
  file('/p/a/x.ts', 'modify'),
  file('/p/a/deep/new.ts', 'create', { sourceLabel: 'apply_patch' }),
  file('b.ts', 'read'),
  file('/q/other.ts', 'modify'),
  file('/etc/hosts', 'read'),
];

// In the last row the query is trimmed, matched without regard to case and compared with the
// source label, so ' Apply_P ' finds new.ts through 'apply_patch'.
for (const [name, sources, nodes, outside] of [
  ['the listed files alone', {}, 'a(x.ts) empty() b.ts', ''],
  ['what the agent did', { files }, 'a2(deep1(new.ts+) x.ts+r) empty() b.tsr', 'hostsr'],
  ['changes', { files, filter: 'changed' }, 'a2(deep1(new.ts+) x.ts+r)', ''],
  ['files that were read', { files, filter: 'touched' }, 'a2(x.ts+r) b.tsr', 'hostsr'],
  ['a search for a tool', { files, query: ' Apply_P ' }, 'a2(deep1(new.ts+))', ''],
] as const) {
  test(`the tree shows ${name}`, () => {
    const tree = build(sources as Partial<FileTreeSources>);
    assert.deepEqual([shape(tree.nodes), shape(tree.outsideNodes)], [nodes, outside]);
  });
}

test('a file that was written and only read since keeps its write, and the review of its lines', () => {
  // The change has an absolute path and the touches a relative one; all three must meet in a
  // single node.
  const counted = { path: '/p/b.ts', displayPath: 'b.ts', operation: 'modify', added: 3, removed: 1 } as FileChangeRow;
  const read = [file('b.ts', 'write'), file('b.ts', 'read')];
  const [node] = build({ files: read, changes: [counted], filter: 'changed' }).nodes;
  assert.deepEqual([node!.file?.operation, node!.change?.added, node!.session], ['write', 3, true]);
});

const tree = build({ files }).nodes;
const open = new Set(['/p/a']);
/**
 * Only /p/a is open, so the rows run /p/a, /p/a/deep, /p/a/x.ts, /p/empty, /p/b.ts. The file
 * inside the closed deep folder has no row.
 */
const rows = visibleRows(tree, open, root);

// ArrowLeft goes from a file to its folder, toggles a folder that is open, and stays on b.ts,
// whose parent is the root and has no row. An expected undefined, as for Tab, means that the key
// gives no step.
for (const [key, from, expected] of [
  ['ArrowDown', '/p/a', '/p/a/deep'],
  ['ArrowRight', '/p/a', '/p/a/deep'],
  ['ArrowRight', '/p/empty', 'toggle /p/empty'],
  ['ArrowLeft', '/p/a/x.ts', '/p/a'],
  ['ArrowLeft', '/p/a', 'toggle /p/a'],
  ['ArrowLeft', '/p/b.ts', 'stay'],
  ['ArrowUp', '/p/a', 'stay'],
  ['End', undefined, '/p/b.ts'],
  ['Enter', '/p/b.ts', 'open /p/b.ts'],
  ['Tab', '/p/b.ts', undefined],
] as const) {
  test(`${key} on ${from ?? 'nothing'} leads to ${expected}`, () => {
    const step = stepOfKey(key, rows, from, open, root);
    // A step is undefined, a string such as 'stay', or an object with focus, toggle or open; each
    // becomes text that the table can state.
    const text =
      typeof step !== 'object'
        ? step
        : 'focus' in step
          ? step.focus
          : 'toggle' in step
            ? `toggle ${step.toggle.node.path}`
            : `open ${step.open.node.path}`;
    assert.equal(text, expected);
  });
}

test('letters typed quickly make one word, later ones go on to the next name', () => {
  // Must come before the first find, or tick would have no hold on a timer set there.
  mock.timers.enable({ apis: ['setTimeout'] });
  const names = ['bag', 'bbc', 'cat', 'bus'].map((name) => `/p/${name}`);
  const typed = visibleRows(
    build({ childrenByPath: new Map([[root, names.map((path) => entry(path))]]) }).nodes,
    open,
    root,
  );
  const search = new TypeAhead();
  // The rows are bag, bbc, bus, cat. From cat, b wraps round to bag; the quick B makes the word
  // bb, which fits bbc; after 500 ms the word starts anew, and b goes on from bbc to bus.
  assert.equal(search.find('b', typed, '/p/cat'), '/p/bag');
  assert.equal(search.find('B', typed, '/p/bag'), '/p/bbc');
  mock.timers.tick(500);
  assert.equal(search.find('b', typed, '/p/bbc'), '/p/bus');
  mock.timers.reset();
});

// A create followed by a modify stays a create with its old source label, yet the file moves
// behind b. A read after a modify alters neither operation nor place.
for (const [before, now, operation, source, order] of [
  ['create', 'modify', 'create', 'old', 'b a'],
  ['create', 'delete', 'delete', 'new', 'b a'],
  ['modify', 'read', 'modify', 'old', 'a b'],
  ['read', 'modify', 'modify', 'new', 'b a'],
] as const) {
  test(`a file with "${before}" and then "${now}" is listed as "${operation}"`, () => {
    const list = [file('a', before, { sourceLabel: 'old', previewTargetId: 't' }), file('b', 'read')];
    const ids = new Set<string>();
    mergeTouchedFile(list, file('a', now, { sourceLabel: 'new', canOpenExternal: true }), ids);
    const merged = list.find(({ id }) => id === 'a')!;
    assert.deepEqual([merged.operation, merged.sourceLabel, merged.previewTargetId], [operation, source, 't']);
    assert.deepEqual([list.map(({ id }) => id).join(' '), merged.canOpenExternal, ids.size], [order, true, 0]);
  });
}

test('files are found where they are named, and addresses never are files', () => {
  const patch = '*** Begin Patch\n*** Add File: new.ts\n+a\n*** End Patch';
  const value = {
    note: 'read it',
    file: 'notes.md',
    more: [{ url: 'https://a.org/x.md' }, './a', 'notes.md'],
    Patch: patch,
  };
  // The repeated 'notes.md' is listed once, the prose in note gives nothing, and new.ts comes out
  // of the patch text.
  assert.deepEqual(pathsMentioned(value), ['notes.md', './a', 'new.ts']);
  const hits = { results: [{ path: 'a/b.pdf', page: 3, snippet: ' <em>x</em> ' }, { path: 'words only' }, 7] };
  assert.deepEqual(searchHitsOfResult(JSON.stringify(hits)), [{ path: 'a/b.pdf', page: 3, text: 'x' }]);
  // JSON that is cut off yields an empty list and does not throw.
  assert.deepEqual(searchHitsOfResult('{"hits":'), []);
});
