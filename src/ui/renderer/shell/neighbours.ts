import type { WindowServices } from './window-services.ts';

// The stores of other parts of the window that the frame works with. Each is asked for when it is needed, since some come
// later in the row of services. One that declares its own service takes its row out of here.
export interface Neighbours {
  approvals: { subscribe: (listener: () => void) => () => void; getSnapshot: () => readonly { sessionId?: string }[] };
  /** Which view draws the requests of a conversation. */
  claims: {
    subscribe: (listener: () => void) => () => void;
    readVersion: () => number;
    ownerOf(item: { sessionId: string }): string | null;
  };
}

export const neighboursOf = (services: WindowServices): Partial<Neighbours> => services as Partial<Neighbours>;
