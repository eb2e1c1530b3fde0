import { useEffect, useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';

// What each pane calls itself, for those who name a pane that is not on screen.
let titles: ReadonlyMap<string, string> = new Map();
const changed = new Emitter<void>();

export function usePaneTitle(paneId: string, title: string): void {
  useEffect(() => {
    if (titles.get(paneId) === title) return;
    titles = new Map(titles).set(paneId, title);
    changed.fire();
  }, [paneId, title]);
}

export const usePaneTitles = (): ReadonlyMap<string, string> => useSyncExternalStore(changed.event, () => titles);
