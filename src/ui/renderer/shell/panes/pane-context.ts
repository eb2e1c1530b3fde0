import { createContext, use } from 'react';

// What a view may know of the pane it stands in.
export interface PaneContextValue {
  paneId: string;
  focused: boolean;
  /** The pane's own element, to measure. */
  tile: HTMLElement | null;
  /** Where a panel beside the view is placed. */
  panel: HTMLElement | null;
}

export const PaneContext = createContext<PaneContextValue | undefined>(undefined);

export function usePane(): PaneContextValue {
  const pane = use(PaneContext);
  if (!pane) throw new Error('usePane: the view stands in no pane.');
  return pane;
}
