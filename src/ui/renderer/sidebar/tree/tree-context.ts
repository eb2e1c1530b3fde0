import { createContext, use } from 'react';
import type { TreeActions } from './tree-actions.ts';

/** What the rows share. It stays the same as long as the tree stands, so that a row is drawn anew for its own sake alone. */
export interface TreeContextValue {
  actions: TreeActions;
  /** A focus that is free goes back to the row. */
  endRename: (key: string, focusIsFree: boolean) => void;
  toggleSession: (sessionId: string) => void;
  /** Opens the menu of the row that the element stands in. */
  openMenu: (element: HTMLElement) => void;
}

const TreeContext = createContext<TreeContextValue | undefined>(undefined);
export const TreeContextProvider = TreeContext.Provider;

export function useTreeContext(): TreeContextValue {
  const tree = use(TreeContext);
  if (!tree) throw new Error('useTreeContext: the row stands in no tree.');
  return tree;
}
