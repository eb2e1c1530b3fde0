/*
 * Holds the open flags and the width of the sidebar as one snapshot. A change replaces the
 * snapshot and then fires the emitter, upon which `useSyncExternalStore` reads it again. `open`
 * and `width` also go to the save callback, `openOver` does not.
 */
import { useSyncExternalStore } from 'react';
import type { AppSettingsPatch } from '../../../shared/app-settings.ts';
import { Emitter } from '../../../shared/event.ts';
import type { SidebarState as SavedState } from '../../../shared/settings/system.ts';
import { useWindowService } from './window-services.ts';

export interface SidebarSnapshot {
  open: boolean;
  /** Over the panes, in a window too narrow for both: opened for one choice, and not remembered. */
  openOver: boolean;
  width: number;
}

declare module './window-services.ts' {
  interface WindowServices {
    sidebar: SidebarState;
  }
}

export class SidebarState {
  readonly #changed = new Emitter<void>();
  readonly #save: (change: NonNullable<AppSettingsPatch['system']>) => void;
  #snapshot: SidebarSnapshot;

  /**
   * Has to stand below `#changed`, as field initialisers run from top to bottom.
   */
  readonly subscribe = this.#changed.event;

  constructor(
    saved: { sidebarState?: SavedState; sidebarWidth: number },
    save: (change: NonNullable<AppSettingsPatch['system']>) => void,
  ) {
    // Only 'collapsed' starts folded; a missing value counts as open.
    this.#snapshot = { open: saved.sidebarState !== 'collapsed', openOver: false, width: saved.sidebarWidth };
    this.#save = save;
  }

  readonly getSnapshot = (): SidebarSnapshot => this.#snapshot;

  toggle = (over: boolean): void => {
    const { open, openOver } = this.#snapshot;
    if (over) {
      this.#change({ openOver: !openOver });
      return;
    }
    this.#change({ open: !open });
    // `open` is the value from before the change, so an open sidebar is saved as 'collapsed'.
    this.#save({ sidebarState: open ? 'collapsed' : 'open' });
  };

  closeOver = (): void => {
    if (this.#snapshot.openOver) this.#change({ openOver: false });
  };

  setWidth = (width: number): void => {
    if (width === this.#snapshot.width) return;
    this.#change({ width });
    this.#save({ sidebarWidth: width });
  };

  /**
   * A fresh object is needed because React compares snapshots by identity. It is set before
   * firing, so listeners read the new state.
   */
  #change(change: Partial<SidebarSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}

export function useSidebar(): SidebarSnapshot {
  const sidebar = useWindowService('sidebar');
  return useSyncExternalStore(sidebar.subscribe, sidebar.getSnapshot);
}
