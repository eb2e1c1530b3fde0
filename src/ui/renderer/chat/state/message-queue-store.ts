import { definedFields } from '../../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { Emitter } from '../../../../shared/event.ts';
import { STAGED_ORIGINS } from '../../../../shared/staged-origins.ts';

// What the user wrote while the agent was busy. An item leaves only when its message arrived: until then a delivery holds
// it under a reservation, and a refused delivery gives it back.
export const MAX_ITEMS = 50;
export const MAX_ITEM_CHARS = 8000;
export const DEFAULT_TTL_MS = 30 * 60_000;

export interface QueuedMessage {
  readonly id: string;
  readonly text: string;
  /** The app that proposed it, if the user did not write it. */
  readonly appSource?: string;
  readonly selected: boolean;
  readonly createdAt: number;
  readonly expiresAt: number;
  /** Part of a delivery that is under way. */
  readonly handoffReservationId?: string;
  /** The running turn has it, as part of exactly this text, but has not read it yet. */
  readonly handedOffAs?: string;
}

export interface QueueReservation {
  readonly id: string;
  readonly items: readonly QueuedMessage[];
}

export const isPending = (item: QueuedMessage): boolean =>
  item.handoffReservationId === undefined && item.handedOffAs === undefined;

export const joinedText = (items: readonly Pick<QueuedMessage, 'text'>[]): string =>
  items.map(({ text }) => text).join('\n');

export class MessageQueueStore {
  readonly #listeners = new Set<() => void>();
  readonly #expired = new Emitter<readonly QueuedMessage[]>();
  #items: readonly QueuedMessage[] = [];
  #lastId = 0;

  /** They waited too long to go out by themselves. */
  readonly onExpired = this.#expired.event;

  add(text: string, appSource?: string): QueuedMessage {
    if (appSource !== undefined && !STAGED_ORIGINS['app-emitted'].sourcePattern.test(appSource)) {
      throw new Error('MessageQueueStore.add: invalid app source');
    }
    const item = { ...checkedText(text, 'add'), ...(appSource !== undefined && { appSource }) };
    this.#prune();
    if (this.#items.length >= MAX_ITEMS) throw new Error(`MessageQueueStore.add: queue full (${MAX_ITEMS})`);
    const createdAt = Date.now();
    const added = {
      id: this.#newId('queued'),
      ...item,
      selected: false,
      createdAt,
      expiresAt: createdAt + DEFAULT_TTL_MS,
    };
    this.#replace([...this.#items, added]);
    return added;
  }

  update(id: string, text: string): boolean {
    const changed = checkedText(text, 'update');
    return this.#changePending(
      (item) => item.id === id && item.text !== changed.text,
      (item) => ({ ...item, ...changed, expiresAt: Date.now() + DEFAULT_TTL_MS }),
    );
  }

  remove(id: string): void {
    this.#take((item) => item.id === id);
  }

  move(id: string, delta: number): void {
    this.#prune();
    const from = this.#items.findIndex((item) => item.id === id);
    const item = this.#items[from];
    const other = this.#items[from + delta];
    if (!item || !other || !isPending(item) || !isPending(other)) return;
    this.#replace(this.#items.with(from, other).with(from + delta, item));
  }

  toggleSelect(id: string): void {
    this.#changePending(
      (item) => item.id === id,
      (item) => ({ ...item, selected: !item.selected }),
    );
  }

  clearSelection(): void {
    this.#changePending(
      (item) => item.selected,
      (item) => ({ ...item, selected: false }),
    );
  }

  readonly getItems = (): readonly QueuedMessage[] => {
    this.#prune();
    return this.#items;
  };

  /** The list as it stands. Drawing a view must not change it. */
  readonly getSnapshot = (): readonly QueuedMessage[] => this.#items;

  size = (): number => this.getItems().length;
  getPending = (): QueuedMessage[] => this.getItems().filter(isPending);
  selectedCount = (): number => this.getPending().filter(({ selected }) => selected).length;
  hasSelected = (): boolean => this.selectedCount() > 0;

  takeAll(ids?: readonly string[]): QueuedMessage[] {
    return this.#take((item) => !ids || ids.includes(item.id));
  }

  takeSelected(): QueuedMessage[] {
    this.#prune();
    return this.#take((item) => item.selected);
  }

  takeOne(id: string): QueuedMessage | undefined {
    this.#prune();
    return this.#take((item) => item.id === id)[0];
  }

  /** The next messages that can travel as one: side by side in the queue, all of one source, and not too long. */
  reservePending(ids?: readonly string[], maxChars = Infinity): QueueReservation | undefined {
    const candidates = this.getPending().filter((item) => !ids || ids.includes(item.id));
    const [first] = candidates;
    if (!first) return undefined;
    const fits = (item: QueuedMessage, at: number) =>
      item.appSource === first.appSource && joinedText(candidates.slice(0, at + 1)).length <= maxChars;
    const end = candidates.findIndex((item, at) => at > 0 && !fits(item, at));
    const batch = new Set(end === -1 ? candidates : candidates.slice(0, end));
    const reservation = this.#newId('handoff');
    const reserve = (item: QueuedMessage) => ({ ...item, handoffReservationId: reservation });
    this.#replace(this.#items.map((item) => (batch.has(item) ? reserve(item) : item)));
    return { id: reservation, items: this.#items.filter((item) => item.handoffReservationId === reservation) };
  }

  settleReservation(reservationId: string, handedOffAs?: string): void {
    this.#change(
      (item) => item.handoffReservationId === reservationId,
      (item) => (handedOffAs === undefined ? pendingAgain(item) : { ...pendingAgain(item), handedOffAs }),
    );
  }

  releaseReservation(reservationId: string): void {
    this.settleReservation(reservationId);
  }

  commitReservation(reservationId: string): void {
    this.#prune();
    this.#keep((item) => item.handoffReservationId !== reservationId);
  }

  markHandedOff(ids: readonly string[], text: string): void {
    this.#changePending(
      (item) => ids.includes(item.id),
      (item) => ({ ...item, handedOffAs: text }),
    );
  }

  clearDelivered(texts: readonly string[]): void {
    this.#keep((item) => item.handedOffAs === undefined || !texts.includes(item.handedOffAs));
  }

  /** The running turn will not read them any more; with a text, only what was handed over as that. */
  releaseHandedOff(text?: string): void {
    this.#change(
      ({ handedOffAs }) => handedOffAs !== undefined && (text === undefined || handedOffAs === text),
      pendingAgain,
    );
  }

  clear(): void {
    this.#keep(() => false);
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  #newId(kind: string): string {
    this.#lastId += 1;
    return `${kind}-${this.#lastId}`;
  }

  /** Only what waits for the user can be too old; what is on its way is decided by its delivery. */
  #prune(): void {
    const now = Date.now();
    const expired = this.#items.filter((item) => isPending(item) && item.expiresAt <= now);
    if (expired.length === 0) return;
    this.#keep((item) => !expired.includes(item));
    this.#expired.fire(expired);
  }

  #take(isTaken: (item: QueuedMessage) => boolean): QueuedMessage[] {
    const taken = new Set(this.#items.filter((item) => isPending(item) && isTaken(item)));
    this.#keep((item) => !taken.has(item));
    return [...taken];
  }

  #keep(isKept: (item: QueuedMessage) => boolean): void {
    const kept = this.#items.filter(isKept);
    if (kept.length < this.#items.length) this.#replace(kept);
  }

  #changePending(isMeant: (item: QueuedMessage) => boolean, next: (item: QueuedMessage) => QueuedMessage): boolean {
    return this.#change((item) => isPending(item) && isMeant(item), next);
  }

  #change(isMeant: (item: QueuedMessage) => boolean, next: (item: QueuedMessage) => QueuedMessage): boolean {
    if (!this.#items.some(isMeant)) return false;
    this.#replace(this.#items.map((item) => (isMeant(item) ? next(item) : item)));
    return true;
  }

  #replace(items: readonly QueuedMessage[]): void {
    this.#items = items;
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        console.error('[message-queue-store] listener threw:', errorMessageOf(error));
      }
    }
  }
}

/** It was on its way, not forgotten: its time starts anew. */
const pendingAgain = (item: QueuedMessage): QueuedMessage =>
  definedFields({
    ...item,
    handoffReservationId: undefined,
    handedOffAs: undefined,
    expiresAt: Date.now() + DEFAULT_TTL_MS,
  }) as QueuedMessage;

function checkedText(text: string, operation: 'add' | 'update'): { text: string } {
  const trimmed = text.trim();
  if (trimmed === '') throw new Error(`MessageQueueStore.${operation}: empty text rejected`);
  if (trimmed.length > MAX_ITEM_CHARS) {
    throw new Error(`MessageQueueStore.${operation}: item exceeds ${MAX_ITEM_CHARS} chars`);
  }
  return { text: trimmed };
}
