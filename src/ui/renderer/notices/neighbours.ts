import type { ComponentType } from 'react';
import type { WindowServices } from '../shell/window-services.ts';

// Work that waits for the user's approval stands above the notices. Without a board nothing waits there.
export interface NoticeNeighbours {
  workApprovals: {
    subscribe: (listener: () => void) => () => void;
    /** How many wait. */
    getSnapshot: () => number;
    view: ComponentType<{ onDone: () => void }>;
  };
}

export const noticeNeighboursOf = (services: Partial<WindowServices>): Partial<NoticeNeighbours> =>
  services as Partial<NoticeNeighbours>;
