import type { WindowServices } from '../shell/window-services.ts';

/** What the toolbar opens where it is there. */
export interface ToolbarNeighbours {
  devTools: { open: () => void };
}

export const toolbarNeighboursOf = (services: Partial<WindowServices>): Partial<ToolbarNeighbours> =>
  services as Partial<ToolbarNeighbours>;
