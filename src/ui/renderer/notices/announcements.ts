/*
 * Holds the announcements still to be shown as a store for useSyncExternalStore, and writes
 * dismissals to the settings. New lists and dismissals both go through #show, which filters,
 * replaces the snapshot and then fires. A dismissal hides at once, and its saving follows in a
 * queue.
 */
import type { Announcement } from '../../../shared/announcement.ts';
import { Emitter } from '../../../shared/event.ts';
import { patchSettings } from '../hooks/patch-settings.ts';
import type { QorApi } from '../qor-api.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    announcements: Announcements;
  }
}

export interface AnnouncementEvents {
  onMarketplaceAnnouncements: (handler: (announcements: readonly Announcement[]) => void) => () => void;
}

// What the makers have to say, until the user has read it.
export class Announcements {
  readonly #api: Pick<QorApi, 'getSettings' | 'updateSettings'>;
  readonly #changed = new Emitter<void>();
  /**
   * Filters later lists too, so an announcement dismissed here stays away even if it is delivered
   * again before the saving is done.
   */
  readonly #dismissed = new Set<number>();
  #visible: readonly Announcement[] = [];
  #saving: Promise<unknown> = Promise.resolve();

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): readonly Announcement[] => this.#visible;

  constructor(api: Pick<QorApi, 'getSettings' | 'updateSettings'> & Partial<AnnouncementEvents>) {
    this.#api = api;
    // Where the bridge lacks this event, the list stays empty.
    api.onMarketplaceAnnouncements?.(this.#show);
  }

  dismiss = (id: number): void => {
    // Must come before #show, which filters by this set.
    this.#dismissed.add(id);
    this.#show(this.#visible);
    // The list is written whole: two that go at once must not write from the same old list.
    this.#saving = this.#saving
      .then(() => this.#remember(id))
      .catch((error: unknown) => console.warn('[qor] an announcement will come back after a restart:', error));
  };

  #show = (announcements: readonly Announcement[]): void => {
    this.#visible = announcements.filter(({ id }) => !this.#dismissed.has(id));
    this.#changed.fire();
  };

  async #remember(id: number): Promise<void> {
    // Read afresh for each save. Ids are stored as strings and the set drops repeats: ["3"] with
    // id 3 stays ["3"].
    const { dismissedAnnouncementIds = [] } = (await this.#api.getSettings()).marketplace;
    await patchSettings(this.#api, {
      marketplace: { dismissedAnnouncementIds: [...new Set([...dismissedAnnouncementIds, String(id)])] },
    });
  }
}
