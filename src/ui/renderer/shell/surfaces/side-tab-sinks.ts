import { Emitter } from '../../../../shared/event.ts';
import type { SideTabRecord, SurfaceKind } from '../../../../shared/main-layout.ts';

// The side panel of a chat keeps terminals and pages of its own. Each one offers them here, under the id of its pane, so
// that a tab can move between the panels and the main area.
export interface SideTabSink {
  /** Shows the tab and answers true when it is one of the panel's own. */
  activate(tabId: string): boolean;
  adopt(tab: { id: string; kind: SurfaceKind; ordinal: number }, url: string | null): void;
  snapshot(): readonly SideTabRecord[];
  release(tabId: string): { kind: SurfaceKind; ordinal: number } | undefined;
  open(): void;
}

declare module '../window-services.ts' {
  interface WindowServices {
    sideTabSinks: SideTabSinks;
  }
}

export class SideTabSinks {
  readonly #sinks = new Map<string, SideTabSink>();
  readonly #changed = new Emitter<void>();

  readonly onChanged = this.#changed.event;

  /** The panel also calls `changed` whenever its list of tabs does, so that the window remembers them. */
  register = (paneId: string, sink: SideTabSink): (() => void) => {
    this.#sinks.set(paneId, sink);
    return () => {
      if (this.#sinks.get(paneId) === sink) this.#sinks.delete(paneId);
    };
  };

  get = (paneId: string): SideTabSink | undefined => this.#sinks.get(paneId);

  changed = (): void => this.#changed.fire();
}
