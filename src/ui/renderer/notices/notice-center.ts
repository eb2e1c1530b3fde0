/*
 * Holds the notices of a window in memory and tells subscribers when they change. New notices go
 * through `upsert`, which builds the record, sorts and trims the list, gathers the text to be
 * spoken and then fires; the other changes to the list go through `#change`. The list is replaced
 * and not altered in place, because `useSyncExternalStore` compares snapshots by identity. Spoken
 * text collects in a pending list until `acknowledgeAnnouncements` is called after drawing.
 */
import { Emitter } from '../../../shared/event.ts';
import { hasCardOfItsOwn, type Notice, type NoticeAction, type NoticeInput } from './notice.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    noticeCenter: NoticeCenter;
  }
}

/**
 * Banners on screen come on top of this number.
 */
const MAX_RECORDS = 50;
const MAX_RECEIVED_IDS = 50;

// The notices of this window since it opened, and what a screen reader is told of them. Several that come before the page
// draws again are announced in one breath.
export class NoticeCenter {
  readonly #changed = new Emitter<void>();
  /**
   * A set iterates in the order of insertion, which `receive` relies on to find the oldest id.
   */
  readonly #receivedIds = new Set<string>();
  readonly #bannerIds = new Set<string>();
  #records: readonly Notice[] = [];
  #latest: Notice | null = null;
  #latestPolite: Notice | null = null;
  #latestError: Notice | null = null;
  /**
   * Announced but not yet acknowledged, the oldest first.
   */
  #pending: readonly Notice[] = [];
  #open = false;
  #pushed = 0;
  #announced = 0;

  /**
   * Initialized from `#changed`, so that field must stay declared above this one.
   */
  readonly subscribe = this.#changed.event;

  readonly getSnapshot = (): readonly Notice[] => this.#records;
  readonly getLatest = (): Notice | null => this.#latest;
  readonly getLatestPolite = (): Notice | null => this.#latestPolite;
  readonly getLatestError = (): Notice | null => this.#latestError;

  /**
   * Keeps what came after the given number, so a notice that arrives between drawing and the
   * effect is still joined to the next text. It fires nothing, and the last announcements stay
   * readable.
   */
  acknowledgeAnnouncements = (announcementId: number): void => {
    this.#pending = this.#pending.filter((notice) => notice.announcementId > announcementId);
  };

  push = (input: NoticeInput): string => this.upsert(`notice:${++this.#pushed}`, input);

  /**
   * An id that exists is replaced: the record gets a new announcement number, is spoken again, and
   * is unread unless the list is open. A notice with a card of its own changes nothing, yet its id
   * is returned.
   */
  upsert = (id: string, input: NoticeInput): string => {
    if (hasCardOfItsOwn(input.notification)) return id;
    const createdAt = input.createdAt ?? Date.now();
    const notice: Notice = {
      ...input,
      id,
      announcementId: ++this.#announced,
      createdAt,
      expiresAt: createdAt,
      read: this.#open,
      source: input.source ?? input.notification?.kind ?? 'window',
    };
    // The new record goes in front because the sort is stable: of two with the same `createdAt`,
    // the later arrival stays first.
    this.#records = this.#trim([notice, ...this.#records.filter((record) => record.id !== id)]);
    this.#latest = notice;
    // Must come before `#announce`, which builds its text from the pending list.
    this.#pending = [...this.#pending, notice];
    this.#announce(notice);
    this.#changed.fire();
    return id;
  };

  upsertBanner = (id: string, input: NoticeInput): string => {
    // Registered before `upsert`, since the trimming there already asks which ids are banners.
    this.#bannerIds.add(id);
    return this.upsert(id, { ...input, source: 'banner' });
  };

  /** Puts back what was there when a banner left the page for a moment. */
  restoreBanner = (id: string, records: readonly Notice[]): void => {
    this.#bannerIds.add(id);
    // Records still in the list win over the saved ones. Those put back keep their number and read
    // mark, and are not announced again.
    const missing = records.filter((record) => !this.#find(record.id));
    if (missing.length > 0) this.#change(this.#trim([...this.#records, ...missing]));
  };

  /** The banner has gone: its notice stays, but nothing can be done with it any more. */
  hideBanner = (id: string): void => {
    // Deleted before the trimming below, so that this notice now counts towards the fifty and may
    // drop out at once.
    const wasBanner = this.#bannerIds.delete(id);
    const hasActions = Boolean(this.#find(id)?.actions?.length);
    if (!wasBanner && !hasActions) return;
    const records = this.#trim(
      hasActions
        ? this.#records.map((record) => (record.id === id ? { ...record, actions: [] } : record))
        : this.#records,
    );
    // Rows are compared by identity, so a banner without actions that keeps its place causes no
    // redraw.
    const isSame = records.length === this.#records.length && records.every((row, at) => row === this.#records[at]);
    if (!isSame) this.#change(records);
  };

  /** For notices that may be delivered twice. */
  receive = (id: string, input: NoticeInput): string => {
    // The id is remembered apart from the record, so a notice that was cleared does not come back
    // with a second delivery.
    if (this.#receivedIds.has(id)) return id;
    this.#receivedIds.add(id);
    const [oldest] = this.#receivedIds;
    if (this.#receivedIds.size > MAX_RECEIVED_IDS) this.#receivedIds.delete(oldest!);
    return this.upsert(id, input);
  };

  updateActions = (id: string, actions: readonly NoticeAction[]): void => {
    const record = this.#find(id);
    if (!record || areSameActions(record.actions ?? [], actions)) return;
    this.#change(this.#records.map((row) => (row === record ? { ...row, actions } : row)));
  };

  markRead = (): void => {
    // Also true of an empty list, so opening it then fires nothing.
    if (this.#records.every(({ read }) => read)) return;
    this.#change(this.#records.map((record) => ({ ...record, read: true })));
  };

  setOpen = (open: boolean): void => {
    this.#open = open;
    if (open) this.markRead();
  };

  clear = (id: string): void => this.#change(this.#records.filter((record) => record.id !== id));
  clearAll = (): void => this.#change([]);

  #find(id: string): Notice | undefined {
    return this.#records.find((record) => record.id === id);
  }

  /** The newest first. A banner that is on screen is never pushed out. */
  #trim(records: readonly Notice[]): readonly Notice[] {
    let others = 0;
    return records
      .toSorted((a, b) => b.createdAt - a.createdAt)
      .filter(({ id }) => this.#bannerIds.has(id) || ++others <= MAX_RECORDS);
  }

  #announce(notice: Notice): void {
    const isError = notice.severity === 'error';
    // Errors are joined with errors, and the three other severities with one another. The stored
    // records keep their own messages; the joined text is in a copy.
    const alike = this.#pending.filter(({ severity }) => (severity === 'error') === isError);
    const announcement = { ...notice, message: alike.map(({ message }) => message).join('\n') };
    if (isError) this.#latestError = announcement;
    else this.#latestPolite = announcement;
  }

  #change(records: readonly Notice[]): void {
    this.#records = records;
    this.#changed.fire();
  }
}

/**
 * `run` is not compared: a list that differs in its closures alone counts as the same and leaves
 * the stored one in place. Lengths are compared first, so `b[at]` exists.
 */
const areSameActions = (a: readonly NoticeAction[], b: readonly NoticeAction[]): boolean =>
  a.length === b.length &&
  a.every(({ key, label, disabled }, at) => {
    const other = b[at]!;
    return key === other.key && label === other.label && disabled === other.disabled;
  });
