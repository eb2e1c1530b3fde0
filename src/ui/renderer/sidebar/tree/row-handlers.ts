/*
 * Turns a row of the tree into the handlers that the keyboard may use on it, chosen by the row's
 * type. Commands on projects, conversations and surfaces come from TreeActions, while changes to
 * the tree itself go through the callbacks in Changes.
 */
import type { TreeActions } from './tree-actions.ts';
import { isExpandable } from './tree-entries.ts';
import type { RowHandlers } from './tree-keys.ts';
import type { TreeRow } from './tree-rows.ts';

interface Changes {
  expanded: ReadonlySet<string>;
  toggleSession: (id: string) => void;
  showMore: (row: Extract<TreeRow, { type: 'more' }>) => void;
  rename: (key: string) => void;
}

/** What the keyboard can do with a row. */
export function rowHandlers(row: TreeRow, actions: TreeActions, changes: Changes): RowHandlers {
  const { expanded, toggleSession, showMore, rename } = changes;
  switch (row.type) {
    case 'header':
    case 'empty':
      return {};
    case 'more':
      return { open: () => showMore(row) };
    case 'group': {
      // The row carries its own state, so opening and toggling a group are the same function: a
      // closed one asks for true.
      const toggle = () => actions.toggleProject(row.project.projectRoot, !row.expanded);
      return { open: toggle, toggle, expanded: row.expanded, rename: () => rename(row.key) };
    }
    case 'entry':
    case 'pane-chat': {
      const { entry } = row;
      if (entry.kind === 'surface') {
        return { open: () => actions.openSurface(entry.surface), openBeside: actions.openSurfaceBeside(entry.surface) };
      }
      // An entry that cannot be expanded gets neither `expanded` nor `toggle`.
      const { session } = entry;
      return {
        open: actions.openerOf(session),
        openBeside: actions.openSessionBeside(session),
        rename: actions.canRename(session) ? () => rename(row.key) : undefined,
        ...(isExpandable(entry) && { expanded: expanded.has(session.id), toggle: () => toggleSession(session.id) }),
      };
    }
  }
}
