import type { WindowServices } from '../shell/window-services.ts';
import type { SessionRow } from './sessions/sessions-list.ts';

type Watched<T> = { subscribe: (listener: () => void) => () => void; getSnapshot: () => T };

// What the sidebar asks of other parts of the window that may not be there. Without one, whatever needs it is left out.
// One that declares its own service takes its row out of here.
export interface SidebarNeighbours {
  workBoard: { openItem: (itemId: number) => void };
  subAgentConversations: { open: (row: SessionRow) => void };
  sideChats: { open: (originSessionId: string, sessionId: string) => void };
  /** Tab ids of terminals that ended, and of those that want to be looked at. */
  terminalStates: Watched<{ exited: ReadonlySet<string>; attention: ReadonlySet<string> }>;
}

export const sidebarNeighboursOf = (services: Partial<WindowServices>): Partial<SidebarNeighbours> =>
  services as Partial<SidebarNeighbours>;

const nothing = new Map();
export const noPageTitles: WindowServices['pageTitles'] = { subscribe: () => () => {}, getSnapshot: () => nothing };

const noStates = { exited: new Set<string>(), attention: new Set<string>() };
export const noTerminalStates: SidebarNeighbours['terminalStates'] = {
  subscribe: () => () => {},
  getSnapshot: () => noStates,
};
