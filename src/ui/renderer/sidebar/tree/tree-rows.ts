/*
 * Flattens the tree into the list of rows that is drawn, for one project or for all of them. Both
 * ways look up the entries of a root, then scopeRows walks them in order and addEntry and
 * addChildren go down into what hangs below. Depth survives only as the level of a row, from which
 * the guides and the arrow keys find their way back to the parent. The order is the one buildTree
 * made; nothing is sorted here.
 */
import { projectRootKey } from '../../../../shared/project-names.ts';
import type { OpenProject } from '../projects/open-projects.ts';
import { type TimeBucket, timeBucket } from './time-buckets.ts';
import type { SessionEntry, Tree, TreeEntry } from './tree-entries.ts';

/** The list of the selected project, or one group of the list of all projects. */
export type TreeScope = 'project' | `group:${string}`;

export type TreeRow =
  | { type: 'header'; key: string; level: number; bucket: TimeBucket }
  | { type: 'group'; key: string; level: number; project: OpenProject; expanded: boolean; count: number }
  | { type: 'entry'; key: string; level: number; entry: TreeEntry }
  | { type: 'pane-chat'; key: string; level: number; entry: SessionEntry }
  | { type: 'more'; key: string; level: number; scope: TreeScope; hidden: number }
  | { type: 'empty'; key: string; level: number };

interface RowsInput {
  tree: Tree;
  hiddenRoots: Readonly<Record<string, number>>;
  /** Conversations whose runs are listed. */
  expanded: ReadonlySet<string>;
  pinned: ReadonlySet<string>;
  now: number;
}

/**
 * Roots are compared by this key, not as text, so /atlas/ and /atlas are one project. A missing
 * root becomes the empty key.
 */
const keyOf = (root: string | undefined) => projectRootKey(root) ?? '';

/**
 * For group scopes only: group:/atlas gives /atlas. The scope 'project' holds no root, so callers
 * must rule it out first.
 */
export const scopeRoot = (scope: TreeScope): string => scope.slice('group:'.length);

/** The rows of one project, in sections by time. */
export function projectRows(project: OpenProject | undefined, input: RowsInput): TreeRow[] {
  const root = project?.projectRoot ?? '';
  const entries = entriesOf(root, input);
  // A project whose conversations are all hidden is not empty: it still gets the row that offers
  // more.
  if (entries.length + hiddenIn(root, input) === 0) return [{ type: 'empty', key: 'empty:project', level: 1 }];
  return scopeRows('project', root, entries, 1, input, true);
}

/** Every project as a group of its own. */
export function allProjectRows(
  projects: readonly OpenProject[],
  isProjectExpanded: (root: string) => boolean,
  input: RowsInput,
): TreeRow[] {
  return projects.flatMap((project): TreeRow[] => {
    const { projectRoot: root } = project;
    const entries = entriesOf(root, input);
    const expanded = isProjectExpanded(root);
    // Counted even while the group is closed, and hidden conversations are included, so the number
    // does not change when more of them are listed.
    const count = entries.length + hiddenIn(root, input);
    const group: TreeRow = { type: 'group', key: `project:${root}`, level: 1, project, expanded, count };
    if (!expanded) return [group];
    if (count === 0) return [group, { type: 'empty', key: `empty:${root}`, level: 2 }];
    return [group, ...scopeRows(`group:${root}`, root, entries, 2, input, false)];
  });
}

const entriesOf = (root: string, { tree }: RowsInput) => tree.entriesByProject.get(keyOf(root)) ?? [];

// The listing names a project as this window did, or as the conversation spells it.
function hiddenIn(root: string, { hiddenRoots }: RowsInput): number {
  const key = keyOf(root);
  // The same project may be there under several spellings, so matching counts are added up instead
  // of stopping at the first.
  return Object.entries(hiddenRoots).reduce((sum, [other, count]) => (keyOf(other) === key ? sum + count : sum), 0);
}

function scopeRows(
  scope: TreeScope,
  root: string,
  entries: readonly TreeEntry[],
  level: number,
  input: RowsInput,
  withHeaders: boolean,
): TreeRow[] {
  const rows: TreeRow[] = [];
  let last: TimeBucket | undefined;
  // Entries must come with the pinned ones first and then the newest, as buildTree sorts them.
  // Each section is then one unbroken stretch; in another order a header, and with it its row key,
  // would appear twice.
  for (const entry of entries) {
    const pinned = entry.kind === 'session' && input.pinned.has(entry.session.id);
    const bucket = pinned ? 'pinned' : timeBucket(entry.at, input.now);
    if (withHeaders && bucket !== last) rows.push({ type: 'header', key: `header:${scope}:${bucket}`, level, bucket });
    // Kept up to date even without headers, where it has no effect.
    last = bucket;
    addEntry(rows, entry, level, input);
  }
  const hidden = hiddenIn(root, input);
  if (hidden > 0) rows.push({ type: 'more', key: `more:${scope}`, level, scope, hidden });
  return rows;
}

function addEntry(rows: TreeRow[], entry: TreeEntry, level: number, input: RowsInput): void {
  rows.push({ type: 'entry', key: entry.key, level, entry });
  if (entry.kind === 'session') {
    addChildren(rows, entry, level + 1, input);
    return;
  }
  // Chats of an open page or terminal are listed without asking whether it is expanded. Only their
  // own runs, two levels below the surface, depend on that.
  for (const chat of input.tree.paneChats.get(entry.surface.tabId) ?? []) {
    rows.push({ type: 'pane-chat', key: chat.key, level: level + 1, entry: chat });
    addChildren(rows, chat, level + 2, input);
  }
}

function addChildren(rows: TreeRow[], { session, children }: SessionEntry, level: number, input: RowsInput): void {
  // Runs below a closed conversation are left out even if they are themselves marked as expanded;
  // they come back as they were once it opens. The recursion ends because buildTree refuses
  // parents that form a circle.
  if (!input.expanded.has(session.id)) return;
  for (const child of children) addEntry(rows, child, level, input);
}

/** A chat that was put away with its page or terminal still says what it belonged to. */
export function formerPaneOf(row: TreeRow): 'terminal' | 'page' | undefined {
  // A chat still under its open pane has the type pane-chat and stops here, as its position
  // already shows where it belongs.
  if (row.type !== 'entry' || row.entry.kind !== 'session') return undefined;
  const { family, paneTabId, archivedAt } = row.entry.session;
  if (family !== 'side-chat' || !paneTabId || !archivedAt) return undefined;
  return paneTabId.startsWith('terminal:') ? 'terminal' : 'page';
}

/** In rem. The rows out of sight are not drawn, so their heights must be known. */
export function rowHeight(row: TreeRow): number {
  // These must match what is drawn: 2.5 is the h-10 of a header and 2 the h-8 of a plain row. A
  // chat with a former pane is given more room.
  if (row.type === 'header') return 2.5;
  return formerPaneOf(row) ? 3.25 : 2;
}
