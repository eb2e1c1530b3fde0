/*
 * Turns a key press on a tree row into the action it stands for, without running it. Moves are
 * worked out from the flat list of rows and their levels; the rest comes from the handlers of the
 * row. The caller runs what it gets, and undefined means that the key was not taken.
 */
import type { TreeRow } from './tree-rows.ts';

/** What a row answers to. Without one of them the key is left to others. */
export interface RowHandlers {
  open?: (() => void) | undefined;
  toggle?: (() => void) | undefined;
  openBeside?: (() => void) | undefined;
  rename?: (() => void) | undefined;
  menu?: (() => void) | undefined;
  expanded?: boolean | undefined;
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'altKey' | 'shiftKey'>;

export const isTreeItem = ({ type }: TreeRow): boolean => type !== 'header' && type !== 'empty';

/** What a key does on the row at `index`, or nothing. */
export function treeKeyAction(
  { key, altKey, shiftKey }: KeyPress,
  rows: readonly TreeRow[],
  index: number,
  handlers: RowHandlers,
  focusRow: (index: number) => void,
): (() => void) | undefined {
  const { open, toggle, openBeside, rename, menu, expanded } = handlers;
  // A search that finds nothing gives -1. The focus then stays on the row, but the key still
  // counts as taken.
  const goTo = (target: number) => () => focusRow(target === -1 ? index : target);
  const next = rows.findIndex((row, at) => at > index && isTreeItem(row));
  switch (key) {
    case 'ArrowDown':
      return goTo(next);
    case 'ArrowUp':
      return goTo(rows.slice(0, index).findLastIndex(isTreeItem));
    case 'Home':
      return goTo(rows.findIndex(isTreeItem));
    case 'End':
      return goTo(rows.findLastIndex(isTreeItem));
    case 'ArrowRight':
      // An open row passes on to the next item, a closed one opens. A row without a toggle leaves
      // the key alone.
      return expanded ? goTo(next) : toggle;
    case 'ArrowLeft': {
      if (expanded) return toggle;
      const { level } = rows[index]!;
      // The nearest earlier item of a lower level is the parent: with levels 1, 2, 3, 2 the last
      // row goes to the first, past both rows between.
      const above = rows.slice(0, index).findLastIndex((row) => isTreeItem(row) && row.level < level);
      return above === -1 ? undefined : goTo(above);
    }
    case 'Enter':
      return altKey ? openBeside : open;
    case ' ':
      return open;
    case 'F2':
      return rename;
    case 'ContextMenu':
      return menu;
    case 'F10':
      return shiftKey ? menu : undefined;
    default:
      return undefined;
  }
}
