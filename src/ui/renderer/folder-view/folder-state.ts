/*
 * Holds the rules for the open columns as pure functions: each action gives a new state and leaves
 * the old one untouched. Choosing a folder or retrying only puts up a loading column; the caller
 * must fetch the listing and send it back as "loaded". There is one choice per column up to the
 * last, so a last column without a choice is the folder opened by the choice before it.
 */
import type { IpcResult } from '../../../contract/ipc-result.ts';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';

// The folders that are open beside each other: what is chosen in one column opens the next.
export interface FolderColumnState {
  dir: string;
  status: 'loading' | 'ok' | 'error';
  entries: readonly WorkspaceEntry[];
  truncated: boolean;
  /** Protected entries that are not listed. */
  hidden: number;
  error?: string;
}

export interface FolderState {
  columns: readonly FolderColumnState[];
  /** What is chosen in each column, up to the last choice. */
  selected: readonly WorkspaceEntry[];
  /** Folders that could not be read for want of permission. */
  locked: ReadonlySet<string>;
}

/**
 * Parts missing from a good listing are filled in by fill: no entries, not truncated, none hidden.
 */
export type Listing = IpcResult<Partial<Pick<FolderColumnState, 'entries' | 'truncated' | 'hidden'>>>;

export type FolderAction =
  | { type: 'loaded'; dir: string; result: Listing }
  | { type: 'select'; column: number; entry: WorkspaceEntry }
  | { type: 'retry'; dir: string }
  | { type: 'truncate'; column: number };

const freshColumn = (dir: string): FolderColumnState => ({
  dir,
  status: 'loading',
  entries: [],
  truncated: false,
  hidden: 0,
});

export const openFolder = (dir: string): FolderState => ({
  columns: [freshColumn(dir)],
  selected: [],
  locked: new Set(),
});

export function reduceFolder(state: FolderState, action: FolderAction): FolderState {
  const { columns, selected } = state;
  switch (action.type) {
    case 'loaded':
      return fill(state, action.dir, action.result);
    case 'select': {
      const { column, entry } = action;
      // An unknown column gives back the same state object.
      if (!columns[column]) return state;
      // With /p, /p/a and /p/a/b open, choosing /p/ab in column 0 keeps /p and adds /p/ab; the
      // choices shrink to /p/ab alone.
      const kept = columns.slice(0, column + 1);
      return {
        ...state,
        columns: entry.type === 'directory' ? [...kept, freshColumn(entry.path)] : kept,
        selected: [...selected.slice(0, column), entry],
      };
    }
    case 'retry':
      return {
        ...state,
        columns: columns.map((column) => (column.dir === action.dir ? freshColumn(column.dir) : column)),
      };
    case 'truncate':
      // The column stays but loses its own choice: truncating at 0 leaves the root with nothing
      // chosen.
      if (!columns[action.column]) return state;
      return { ...state, columns: columns.slice(0, action.column + 1), selected: selected.slice(0, action.column) };
  }
}

/** A column that has been closed meanwhile stays closed. */
function fill(state: FolderState, dir: string, result: Listing): FolderState {
  const index = state.columns.findIndex((column) => column.dir === dir);
  if (index === -1) return state;
  const { entries = [], truncated, hidden = 0 } = result.ok ? result : {};
  const filled: FolderColumnState = { dir, status: 'ok', entries, truncated: truncated === true, hidden };
  const column = result.ok ? filled : { ...filled, status: 'error' as const, error: result.error || 'read-failed' };
  const locked = new Set(state.locked);
  // Any other outcome unlocks the folder, even a different error.
  if (column.error === 'permission-denied') locked.add(dir);
  else locked.delete(dir);
  return { ...state, columns: state.columns.with(index, column), locked };
}
