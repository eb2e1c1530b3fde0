/*
 * Checks the path from conversations and surfaces through buildTree to flat rows and their guides.
 * One set of sample data serves both lists, that of a single project and that of all projects. The
 * rows are compared as short strings, so one assertion covers order, nesting and section headers
 * together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionRow } from '../sessions/sessions-list.ts';
import { buildTree, type TreeSurface } from './tree-entries.ts';
import { treeGuides } from './tree-guides.ts';
import { allProjectRows, formerPaneOf, projectRows, type TreeRow } from './tree-rows.ts';

/**
 * Noon on 20 January, as months count from 0. From here 2 hours ago is still today, 30 hours ago
 * is yesterday at six, and 100 days ago falls in October 2026.
 */
const now = new Date(2027, 0, 20, 12).getTime();
const HOUR = 3_600_000;
const [home, atlas] = [
  { projectRoot: '/home', projectName: 'home', isDefault: true },
  { projectRoot: '/atlas', projectName: 'atlas', isDefault: false },
];
const row = (id: string, hoursAgo: number, more: Partial<SessionRow> = {}): SessionRow => ({
  id,
  title: id,
  modifiedAt: new Date(now - hoursAgo * HOUR).toISOString(),
  sessionKind: 'main',
  family: 'main',
  projectRoot: '/atlas',
  ...more,
});
/**
 * The root ends in a slash and the project's does not; the terminal must still land in the same
 * project.
 */
const terminal: TreeSurface = {
  tabId: 'terminal:0123abcd-1',
  kind: 'terminal',
  ordinal: 1,
  url: null,
  projectRoot: '/atlas/',
  title: undefined,
  faviconDataUrl: undefined,
  openedAt: now - HOUR,
};
const paneChat = { family: 'side-chat', paneTabId: terminal.tabId } as const;
/**
 * circle-1 and circle-2 name each other. The first one read gets its parent, the second is
 * refused, so circle-2 stays at the top with circle-1 under it. The run of-another has its parent
 * in a different project and stands alone in its own.
 */
const sessions = [
  row('old', 24 * 100),
  row('pinned', 24 * 9),
  row('today', 2),
  row('parent', 30),
  row('run', 1, { family: 'subagent', originSessionId: 'parent' }),
  row('deeper', 1, { family: 'subagent', originSessionId: 'run' }),
  row('of-another', 3, { family: 'subagent', originSessionId: 'parent', projectRoot: '/home' }),
  row('circle-1', 5, { family: 'subagent', originSessionId: 'circle-2' }),
  row('circle-2', 6, { family: 'subagent', originSessionId: 'circle-1' }),
  row('chat', 4, paneChat),
  row('closed-chat', 24 * 8, { ...paneChat, paneTabId: 'browser:0123abcd-9', archivedAt: 'x' }),
  row('nowhere', 7, { projectRoot: '/gone' }),
];
const pinned = new Set(['pinned']);
const expanded = new Set(['parent', 'run', 'circle-2']);
const tree = buildTree({ sessions, surfaces: [terminal], projects: [home!, atlas!], pinned });
const input = { tree, hiddenRoots: { '/atlas/': 4 }, expanded, pinned, now };

/**
 * A row becomes its guide words followed by its key, without the session prefix.
 */
const drawn = (rows: TreeRow[]) => {
  const guides = treeGuides(rows);
  return rows.map((each, index) => `${guides[index]!.join(' ')} ${each.key.replace('session:', '')}`.trim());
};

test('a project lists what is in it by time, runs and chats under what they belong to', () => {
  const rows = projectRows(atlas, input);
  assert.deepEqual(drawn(rows), [
    'header:project:pinned',
    'pinned',
    'header:project:today',
    'surface:terminal:0123abcd-1',
    'last chat',
    'today',
    'circle-2',
    'last circle-1',
    'header:project:yesterday',
    'parent',
    'last run',
    'blank last deeper',
    'header:project:month',
    'closed-chat',
    'header:project:2026-10',
    'old',
    'more:project',
  ]);
  // Only closed-chat was put away with its pane, and its tab id does not begin with terminal:, so
  // it counts as a page.
  assert.deepEqual(rows.map(formerPaneOf).filter(Boolean), ['page']);
});

test('the list of all projects has a group for each; what belongs to none is with the default one', () => {
  const rows = allProjectRows([atlas!, home!], (root) => root === '/home', input);
  assert.deepEqual(drawn(rows), ['project:/atlas', 'project:/home', 'mid of-another', 'last nowhere']);
  // Atlas has six conversations at the top and one terminal, plus the 4 hidden ones: 11. Nested
  // runs and the chat of the terminal are not counted.
  assert.deepEqual(
    rows.map((each) => (each.type === 'group' ? each.count : undefined)),
    [11, 2, undefined, undefined],
  );
  // With no projects open there are no entries either, so the group is left with just its empty
  // line.
  const empty = { ...input, tree: buildTree({ sessions: [], surfaces: [], projects: [], pinned }) };
  assert.deepEqual(drawn(allProjectRows([home!], () => true, empty)), ['project:/home', 'last empty:/home']);
});
