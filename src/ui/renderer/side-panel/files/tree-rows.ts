/*
 * Turns the nested tree into the flat list of rows on screen and works out where keyboard input
 * leads in it. `visibleRows` gives the rows in display order, and both `stepOfKey` and `TypeAhead`
 * search that list from the focused row. Neither moves focus or opens anything: they return a step
 * or a path for the caller to carry out.
 */
import type { FileTreeNode } from './workspace-file-tree-nodes.ts';

/** A row that is on screen, for whoever goes through the tree by key. */
export interface TreeRow {
  node: FileTreeNode;
  parentPath: string;
  isFolder: boolean;
}

export function visibleRows(
  nodes: readonly FileTreeNode[],
  expanded: ReadonlySet<string>,
  parentPath: string,
): TreeRow[] {
  return nodes.flatMap((node) => {
    const isFolder = node.type === 'directory';
    // Children of a closed folder are left out, even if folders below it are still marked as
    // expanded.
    const below = isFolder && expanded.has(node.path) ? visibleRows(node.children, expanded, node.path) : [];
    return [{ node, parentPath, isFolder }, ...below];
  });
}

export type TreeStep = { focus: string } | { toggle: TreeRow } | { open: TreeRow };

/** What a key means on a row; nothing when it is somebody else's. */
export function stepOfKey(
  key: string,
  rows: readonly TreeRow[],
  focusedPath: string | undefined,
  expanded: ReadonlySet<string>,
  root: string,
): TreeStep | 'stay' | undefined {
  // An unknown or missing focused path gives -1, which is raised to 0, so the first row stands in.
  const at = Math.max(
    0,
    rows.findIndex(({ node }) => node.path === focusedPath),
  );
  const row = rows[at];
  if (!row) return undefined;
  const { node, parentPath, isFolder } = row;
  const isOpen = isFolder && expanded.has(node.path);
  const focus = (other: TreeRow | undefined) => (other ? { focus: other.node.path } : ('stay' as const));
  switch (key) {
    case 'ArrowDown':
      return focus(rows[at + 1]);
    case 'ArrowUp':
      return focus(rows[at - 1]);
    case 'Home':
      return focus(rows[0]);
    case 'End':
      return focus(rows.at(-1));
    case 'ArrowRight':
      if (isFolder && !isOpen) return { toggle: row };
      // An expanded folder may have no child rows. The next row is then a sibling or something
      // higher up, so its parent is checked before focus moves.
      return isOpen && rows[at + 1]?.parentPath === node.path ? focus(rows[at + 1]) : 'stay';
    case 'ArrowLeft':
      if (isOpen) return { toggle: row };
      // Top rows carry `root` as their parent, and the root has no row of its own to go to.
      return parentPath === root ? 'stay' : { focus: parentPath };
    case 'Enter':
    case ' ':
      return isFolder ? { toggle: row } : { open: row };
    default:
      return undefined;
  }
}

const FORGET_AFTER_MS = 500;

/** Goes to the row whose name begins with what is typed in quick succession. */
export class TypeAhead {
  #typed = '';
  #timer: ReturnType<typeof setTimeout> | undefined;

  find(character: string, rows: readonly TreeRow[], focusedPath: string | undefined): string | undefined {
    this.#typed += character.toLowerCase();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => (this.#typed = ''), FORGET_AFTER_MS);
    const at = Math.max(
      0,
      rows.findIndex(({ node }) => node.path === focusedPath),
    );
    // A single letter starts after the focused row, so pressing it again after the pause goes to
    // the next match; a longer text may still fit the current row. With alpha, beta, bravo and
    // focus on alpha, `b` finds beta, and a quick `r` makes `br`, which starts at beta and finds
    // bravo.
    const start = this.#typed.length > 1 ? at : at + 1;
    // The rows before the start are put at the end, so the search wraps around.
    const around = [...rows.slice(start), ...rows.slice(0, start)];
    return around.find(({ node }) => node.name.toLowerCase().startsWith(this.#typed))?.node.path;
  }
}
