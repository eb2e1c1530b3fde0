import { randomUUID } from 'node:crypto';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SessionStore } from '../../sessions/session-store.ts';
import { cutPartial, type TurnPartial } from '../../sessions/turn-journal-record.ts';
import type { TurnHistory, TurnJournalPort } from '../contracts.ts';

const log = createLogger('conversation');

const PARTIAL_INTERVAL_MS = 1_000;

type JournalStore = Pick<
  SessionStore,
  'beginTurnJournal' | 'writeTurnPartial' | 'appendSessionProgress' | 'endTurnJournal' | 'clearTurnJournal'
>;

export interface TurnJournalOptions {
  now?: () => number;
  partialIntervalMs?: number;
}

type Snapshot = () => { content: string; thought?: string };

const openJournals = new WeakMap<TurnHistory, TurnJournal>();

/**
 * The conversation turns to another session: from here on its rows are none of the journal's business. Call it before the
 * rows change, or the old session would be saved with those of the new one.
 */
export function leaveTurnJournal(history: TurnHistory): void {
  openJournals.get(history)?.leave();
}

// Saves a turn while it runs, so that a host that ends in the middle loses nothing that was seen. What fails here is
// logged: a turn goes on without its journal.
export class TurnJournal implements TurnJournalPort {
  readonly startedAt: number;
  readonly #store: JournalStore;
  readonly #sessionId: string;
  readonly #history: TurnHistory;
  readonly #now: () => number;
  readonly #partialIntervalMs: number;
  /** Every write waits for the one before. */
  #writes: Promise<unknown> = Promise.resolve();
  #isOpen = false;
  #hasLeft = false;
  #isSaved = true;

  #roundRowId: string | undefined;
  #pending: Snapshot | undefined;
  #timer: NodeJS.Timeout | undefined;
  #partialAt = -Infinity;
  #partialId: string | undefined;

  constructor(store: JournalStore, sessionId: string, history: TurnHistory, options: TurnJournalOptions = {}) {
    this.#store = store;
    this.#sessionId = sessionId;
    this.#history = history;
    this.#now = options.now ?? Date.now;
    this.#partialIntervalMs = options.partialIntervalMs ?? PARTIAL_INTERVAL_MS;
    this.startedAt = this.#now();
  }

  async begin(): Promise<void> {
    if (this.#isOpen) return;
    try {
      // What was recovered after a crash may still exist in memory alone, and this turn's record replaces the one it
      // came from.
      if (this.#history.getMessages().length > 0) await this.#append();
      await this.#store.beginTurnJournal(this.#sessionId, this.startedAt);
    } catch (error) {
      log.warn('turn journal could not open: %s', error);
      return;
    }
    this.#isOpen = true;
    openJournals.set(this.#history, this);
    this.#history.setAppendObserver((row) => this.#onAppend(row));
  }

  /** The id of the row that the answer now streaming will become. */
  currentRoundRowId(): string {
    return (this.#roundRowId ??= randomUUID());
  }

  roundEnded(): string | undefined {
    const rowId = this.#roundRowId;
    this.#roundRowId = undefined;
    this.#pending = undefined;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return rowId;
  }

  notePartial(snapshot: Snapshot): void {
    if (!this.#isOpen) return;
    this.#pending = snapshot;
    const wait = Math.max(0, this.#partialAt + this.#partialIntervalMs - this.#now());
    this.#timer ??= setTimeout(() => this.#writePartial(), wait).unref();
  }

  async settled(): Promise<void> {
    await this.#writes;
  }

  async end(): Promise<void> {
    if (!this.#isOpen) return;
    if (!this.#hasLeft) this.#history.setAppendObserver(null);
    this.roundEnded();
    await this.#appendProgress();
    this.#isOpen = false;
    openJournals.delete(this.#history);
    try {
      this.#store.endTurnJournal(this.#sessionId);
      if (this.#isSaved) await this.#store.clearTurnJournal(this.#sessionId);
    } catch (error) {
      log.warn('turn journal could not close: %s', error);
    }
  }

  leave(): void {
    this.#hasLeft = true;
    this.#history.setAppendObserver(null);
    this.roundEnded();
  }

  #onAppend(row: ChatMessage): void {
    const endedId = row.role === 'assistant' ? this.roundEnded() : undefined;
    const isAnotherRow = endedId !== undefined && row.meta?.messageId !== endedId;
    void this.#appendProgress();
    if (isAnotherRow) this.#clearPartial(endedId);
  }

  #appendProgress(): Promise<void> {
    return this.#write('turn progress append failed: %s', async () => {
      if (this.#hasLeft) return;
      this.#isSaved = false;
      await this.#append();
      this.#isSaved = true;
    });
  }

  async #append(): Promise<void> {
    await this.#store.appendSessionProgress(this.#sessionId, () => this.#history.getMessages());
  }

  #writePartial(): void {
    this.#timer = undefined;
    const snapshot = this.#pending;
    if (!this.#isOpen || !snapshot) return;
    this.#pending = undefined;
    this.#partialAt = this.#now();
    const messageId = this.currentRoundRowId();
    const partial: TurnPartial = cutPartial({ messageId, ...snapshot(), updatedAt: this.#partialAt });
    void this.#write('turn partial snapshot failed: %s', async () => {
      await this.#store.writeTurnPartial(this.#sessionId, this.startedAt, partial);
      this.#partialId = messageId;
    });
  }

  #clearPartial(rowId: string): void {
    void this.#write('turn partial clear failed: %s', async () => {
      if (!this.#isSaved || this.#partialId !== rowId) return;
      await this.#store.writeTurnPartial(this.#sessionId, this.startedAt);
      this.#partialId = undefined;
    });
  }

  #write(failure: string, work: () => Promise<void>): Promise<void> {
    const write = this.#writes.then(async () => {
      if (!this.#isOpen) return;
      try {
        await work();
      } catch (error) {
        log.warn(failure, error);
      }
    });
    this.#writes = write;
    return write;
  }
}
