import { type UpdateState, updateViewNeedsUser } from '../../../marketplace/update-state.ts';
import { Emitter } from '../../../shared/event.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    pluginUpdates: PluginUpdates;
  }
}

export interface PluginUpdate {
  key: { sourceId: string; kind: string; name: string };
  displayName: string;
  to: string;
  required?: boolean;
  state: UpdateState;
  escalated?: boolean;
}

interface UpdateStatus {
  packages: readonly PluginUpdate[];
}

/** The part of the marketplace that tells of updates. A window without a marketplace has none. */
export interface UpdateEvents {
  updateStatus: () => Promise<{ ok: true; value: UpdateStatus } | { ok: false }>;
  onUpdateStatus: (listener: (status: UpdateStatus) => void) => () => void;
}

// Updates of installed packages. Those that the user has put off come back with their next version.
export class PluginUpdates {
  readonly #changed = new Emitter<void>();
  #skipped: ReadonlySet<string> = new Set();
  #updates: readonly PluginUpdate[] = [];

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): readonly PluginUpdate[] => this.#updates;

  constructor(events: UpdateEvents | undefined) {
    if (!events) return;
    let wasPushed = false;
    events.onUpdateStatus(({ packages }) => {
      wasPushed = true;
      this.#show(packages);
    });
    void events.updateStatus().then((answer) => {
      if (answer.ok && !wasPushed) this.#show(answer.value.packages);
    });
  }

  /** Required updates stay: they cannot be put off. */
  skip = (): void => {
    const waiting = this.#updates.filter((update) => !update.required && updateViewNeedsUser(update));
    this.#skipped = new Set([...this.#skipped, ...waiting.map(versionOf)]);
    this.#show(this.#updates);
  };

  #show(updates: readonly PluginUpdate[]): void {
    this.#updates = updates.filter((update) => !this.#skipped.has(versionOf(update)));
    this.#changed.fire();
  }
}

const versionOf = ({ key, to }: PluginUpdate): string => JSON.stringify([key.sourceId, key.kind, key.name, to]);
