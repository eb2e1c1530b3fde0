import { readFileSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import type { SessionFolders } from './session-folders.ts';
import { cutPartial, type TurnJournalRecord, type TurnPartial } from './turn-journal-record.ts';

// The record of a running turn, one for each session. While its turn runs in this process it is nobody's business; what is
// left of it afterwards tells that the turn never came to its end.

const live = new Set<string>();

export class InFlightTurns {
  readonly #folders: SessionFolders;

  constructor(folders: SessionFolders) {
    this.#folders = folders;
  }

  isLive(sessionId: string): boolean {
    return live.has(this.#folders.inFlightTurn(sessionId));
  }

  async begin(sessionId: string, startedAt: number): Promise<void> {
    const path = this.#folders.inFlightTurn(sessionId);
    live.add(path); // first of all: from here on no save takes the record for a leftover
    try {
      await this.write(sessionId, startedAt);
    } catch (error) {
      live.delete(path);
      throw error;
    }
  }

  async write(sessionId: string, startedAt: number, partial?: TurnPartial): Promise<void> {
    this.#folders.ensureSessionFolder(sessionId);
    const record: TurnJournalRecord = { v: 1, startedAt, ...(partial && { partial: cutPartial(partial) }) };
    await writeUtf8FileAtomic(this.#folders.inFlightTurn(sessionId), JSON.stringify(record));
  }

  end(sessionId: string): void {
    live.delete(this.#folders.inFlightTurn(sessionId));
  }

  async clear(sessionId: string): Promise<void> {
    await rm(this.#folders.inFlightTurn(sessionId), { force: true });
  }

  /** The saved rows hold all that the leftover knew. With it in place, a later load would bring back what was removed. */
  removeLeftover(sessionId: string): void {
    if (!this.isLive(sessionId)) rmSync(this.#folders.inFlightTurn(sessionId), { force: true });
  }

  /** The text of a record whose turn does not run any more. */
  readLeftover(sessionId: string): string | undefined {
    if (this.isLive(sessionId)) return undefined;
    try {
      return readFileSync(this.#folders.inFlightTurn(sessionId), 'utf8');
    } catch {
      return undefined;
    }
  }
}
