import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';

// A terminal or a page can be asked for in two places at once, but its screen exists once. The first place that mounts it
// has it; the others wait, and one of them takes over when that place goes.

export type SurfaceLocation = 'side-panel' | `pane:${string}`;

interface Owner {
  token: object;
  location: SurfaceLocation;
}

const owners = new Map<string, Owner>();
const changed = new Emitter<void>();

class MountSite {
  readonly #tabId: string;
  #location: SurfaceLocation;

  constructor(tabId: string, location: SurfaceLocation) {
    this.#tabId = tabId;
    this.#location = location;
  }

  get owned(): boolean {
    return owners.get(this.#tabId)?.token === this;
  }

  moveTo(location: SurfaceLocation): void {
    if (location === this.#location) return;
    this.#location = location;
    if (this.owned) this.#take();
  }

  mount = (): (() => void) => {
    const takeIfFree = () => {
      if (!owners.has(this.#tabId)) this.#take();
    };
    const stop = changed.event(takeIfFree);
    takeIfFree();
    return () => {
      stop();
      if (!this.owned) return;
      owners.delete(this.#tabId);
      changed.fire();
    };
  };

  #take(): void {
    owners.set(this.#tabId, { token: this, location: this.#location });
    changed.fire();
  }
}

export interface SurfaceMount {
  owned: boolean;
  ownerLocation: SurfaceLocation | null;
}

export function useSurfaceMount(tabId: string, location: SurfaceLocation): SurfaceMount {
  const [site, setSite] = useState(() => ({ tabId, mount: new MountSite(tabId, location) }));
  if (site.tabId !== tabId) setSite({ tabId, mount: new MountSite(tabId, location) });
  const { mount } = site;
  useEffect(() => mount.mount(), [mount]);
  useEffect(() => mount.moveTo(location), [mount, location]);
  const owner = useSyncExternalStore(
    changed.event,
    useCallback(() => owners.get(tabId), [tabId]),
  );
  return { owned: owner?.token === mount, ownerLocation: owner?.location ?? null };
}
