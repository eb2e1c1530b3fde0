/*
 * Tells the user what was saved, deleted or skipped, and keeps what is needed to take a change
 * back. saved() and deleted() store an undo record under a random token, which goes out with the
 * notice and back to the caller; undo() spends the token and has the memory manager reverse the
 * change. The records live only in this object and are limited in number, the oldest going first.
 * Without a target or a sink no notice is sent, but the record is kept all the same.
 */
import { randomUUID } from 'node:crypto';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { MemorySaveResultEvent, MemorySkipReason, SavedMemory } from '../../shared/memory-save-result.ts';
import { createLogger } from '../logging/logger.ts';
import type { MemoryEntry, MemorySaveResult } from './contracts.ts';
import type { MemoryManager } from './memory-manager.ts';

const log = createLogger('memory');

const DEFAULT_MAX_RECORDS = 200;

/** The conversation that a notice is shown in, and the message that it stands at. */
export interface NoticeTarget {
  sessionId: string;
  anchorMessageId?: string;
}

/**
 * Each kind holds just what its reversal needs. The digest names the file state that the undo
 * expects to find, so a deleted note has none; a created note has no earlier content to bring
 * back.
 */
export type MemoryUndoRecord = { memoryId: string; filename: string; title: string } & (
  | { kind: 'created'; fileDigest: string }
  | { kind: 'updated'; fileDigest: string; priorContent: string }
  | { kind: 'deleted'; priorContent: string }
);

/**
 * 'not-found' covers tokens that are unknown, spent or dropped; 'changed' means that the manager
 * did not find the note as the record left it.
 */
export type MemoryUndoAnswer =
  | { ok: true; undone: MemoryUndoRecord['kind']; title: string }
  | { ok: false; error: 'not-found' | 'changed' };

interface NoticeNeeds {
  memoryManager: Pick<MemoryManager, 'deleteMemoryIfUnchanged' | 'restoreMemoryIfUnchanged' | 'restoreDeletedMemory'>;
  maxRecords?: number;
}

type Sink = (event: MemorySaveResultEvent) => void;

/** Nothing is remembered or forgotten behind the user's back: they are told, and may take it back. */
export class MemorySaveNotices {
  readonly #needs: NoticeNeeds;
  /** By token, the oldest first. */
  readonly #records = new Map<string, MemoryUndoRecord>();
  #sink: Sink | undefined;

  constructor(needs: NoticeNeeds) {
    this.#needs = needs;
  }

  setSink(sink: Sink): void {
    this.#sink = sink;
  }

  saved(
    target: NoticeTarget | undefined,
    { op, entry, fileDigest, priorContent }: MemorySaveResult,
  ): string | undefined {
    const { id: memoryId = '', filename, title } = entry;
    const note = { memoryId, filename, title, fileDigest };
    // An update without its earlier content is still announced, but carries no token. Empty
    // earlier content does count, because only undefined is ruled out.
    const undoToken =
      op === 'created'
        ? this.#keep({ ...note, kind: op })
        : priorContent !== undefined
          ? this.#keep({ ...note, kind: op, priorContent })
          : undefined;
    this.#emit(target, savedResult(op, entry, undoToken));
    return undoToken;
  }

  deleted(target: NoticeTarget | undefined, entry: MemoryEntry | undefined, priorContent: string | null) {
    if (!entry?.id) return undefined;
    // Earlier undo records of this note refer to a file that is now gone. This must run before
    // #keep, or it would remove the new record too.
    this.forget(entry.id);
    if (priorContent === null) return undefined;
    const { id: memoryId, filename, title } = entry;
    const undoToken = this.#keep({ kind: 'deleted', memoryId, filename, title, priorContent });
    this.#emit(target, savedResult('deleted', entry, undoToken));
    return undoToken;
  }

  skipped(target: NoticeTarget | undefined, reason: MemorySkipReason): void {
    this.#emit(target, { status: 'skipped', reason });
  }

  /** A token is good for one answer. Only after a failure can it be tried again. */
  async undo(token: string): Promise<MemoryUndoAnswer> {
    const record = this.#records.get(token);
    if (!record) return { ok: false, error: 'not-found' };
    // Taken out before the wait, so that a second undo with the same token finds nothing while the
    // first is still running.
    this.#records.delete(token);
    let outcome: string;
    try {
      outcome = await this.#takeBack(record);
    } catch (error) {
      // Setting it again puts the record at the end of the map, so it now counts as the newest.
      this.#records.set(token, record);
      throw error;
    }
    const { kind, title, memoryId } = record;
    if (outcome === 'changed') return { ok: false, error: 'changed' };
    // Undoing the creation removes the note, so tokens for later updates of it have nothing left
    // to act on.
    if (kind === 'created') this.forget(memoryId);
    return { ok: true, undone: kind, title };
  }

  forget(memoryId: string): void {
    for (const [token, record] of this.#records) if (record.memoryId === memoryId) this.#records.delete(token);
  }

  #takeBack(record: MemoryUndoRecord): Promise<'deleted' | 'restored' | 'changed'> {
    const { memoryManager } = this.#needs;
    const { filename } = record;
    switch (record.kind) {
      case 'created':
        return memoryManager.deleteMemoryIfUnchanged(filename, record.fileDigest, 'user');
      case 'updated':
        return memoryManager.restoreMemoryIfUnchanged(filename, record.fileDigest, record.priorContent, 'user');
      case 'deleted':
        return memoryManager.restoreDeletedMemory(filename, record.priorContent, 'user');
    }
  }

  #keep(record: MemoryUndoRecord): string {
    const token = randomUUID();
    this.#records.set(token, record);
    // A map gives its keys in the order of insertion, so the first is the oldest. With the default
    // limit, the 201st record pushes out the first.
    const [oldest] = this.#records.keys();
    if (this.#records.size > (this.#needs.maxRecords ?? DEFAULT_MAX_RECORDS)) this.#records.delete(oldest!);
    return token;
  }

  #emit(target: NoticeTarget | undefined, result: MemorySaveResultEvent['result']): void {
    if (!target || !this.#sink) return;
    const { sessionId, anchorMessageId } = target;
    // An error from the sink would otherwise leave saved() or deleted() before the caller gets the
    // token.
    try {
      this.#sink({ sessionId, ...(anchorMessageId && { anchorMessageId }), result });
    } catch (error) {
      log.warn('memory save notice could not be sent: %s', errorMessageOf(error));
    }
  }
}

const savedResult = (
  op: SavedMemory['op'],
  { id = '', filename, title, projectRoot }: MemoryEntry,
  undoToken: string | undefined,
): SavedMemory => ({
  status: 'saved',
  op,
  entry: { id, filename, title, scope: projectRoot === undefined ? 'global' : 'project' },
  ...(undoToken && { undoToken }),
});
