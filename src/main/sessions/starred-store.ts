/*
 * Keeps the starred messages in memory and mirrors them in one JSON file. The constructor loads
 * the file at once, and queries answer from the list in memory. Each change builds a new list and
 * hands it to #replace, which writes the file first and swaps the list in memory last. What load
 * finds out about the file decides whether a later change may write, must first move the old file
 * away, or has to throw.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { StarredMessage } from '../../shared/session-rows.ts';
import { writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';

const log = createLogger('starred');

/**
 * The satisfies clause ties this table to StarredMessage: a field added to the type does not
 * compile until its typeof name stands here too. isStarredMessage checks the fields in this order.
 */
const FIELD_TYPES = {
  id: 'string',
  sessionId: 'string',
  messageIndex: 'number',
  role: 'string',
  text: 'string',
  starredAt: 'string',
} as const satisfies Record<keyof StarredMessage, string>;

type NewStar = Omit<StarredMessage, 'id' | 'starredAt'> & Partial<StarredMessage>;

/** Messages and whole conversations that the user marked to find them again. */
export class StarredStore {
  readonly #path: string;
  #items: StarredMessage[] = [];
  /** The file holds something that is no list: it is put aside before it is written over. */
  #isDamaged = false;
  #readFailure: unknown;

  constructor({ filePath = join(qorHome(), 'starred.json') }: { filePath?: string } = {}) {
    this.#path = filePath;
    this.load();
  }

  load(): void {
    this.#items = [];
    this.#isDamaged = false;
    this.#readFailure = undefined;
    let text = '';
    try {
      text = readFileSync(this.#path, 'utf8');
    } catch (error) {
      // No file yet simply means no stars, so later changes may create it. Any other error is
      // remembered and makes #replace throw until another load succeeds.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
      this.#readFailure = error;
      log.warn('the starred messages cannot be read: %s', errorMessageOf(error));
    }
    // Reached with an empty text after a failed read as well. A blank file counts as an empty list
    // and not as damage, so it is overwritten without a copy.
    if (text.trim() === '') return;
    const stored = parseList(text);
    this.#isDamaged = stored === undefined;
    this.#items = (stored ?? []).filter(isStarredMessage);
  }

  list(): StarredMessage[] {
    // Newest first. ISO times of the same form sort by time when compared as text, and toSorted
    // leaves the stored order alone.
    return this.#items.toSorted((a, b) => b.starredAt.localeCompare(a.starredAt));
  }

  listBySession(sessionId: string): StarredMessage[] {
    return this.#items.filter((item) => item.sessionId === sessionId);
  }

  /** A message that is starred already keeps its first star. */
  add({ sessionId, messageIndex, role, text, id, starredAt }: NewStar): StarredMessage {
    // The session and the index together identify a message; the id names the star itself. A
    // second add with other text or another id therefore returns the old star and writes nothing.
    const known = this.#items.find((item) => item.sessionId === sessionId && item.messageIndex === messageIndex);
    if (known) return known;
    const item = {
      id: id ?? randomUUID(),
      sessionId,
      messageIndex,
      role,
      text,
      starredAt: starredAt ?? new Date().toISOString(),
    };
    this.#replace([...this.#items, item]);
    return item;
  }

  remove(id: string): boolean {
    return this.#removeWhere((item) => item.id === id);
  }

  removeBySessionAndIndex(sessionId: string, messageIndex: number): boolean {
    return this.#removeWhere((item) => item.sessionId === sessionId && item.messageIndex === messageIndex);
  }

  clear(): void {
    this.#replace([]);
  }

  #removeWhere(isGone: (item: StarredMessage) => boolean): boolean {
    const kept = this.#items.filter((item) => !isGone(item));
    // Nothing matched, so the file is not touched and the caller learns it from false.
    if (kept.length === this.#items.length) return false;
    this.#replace(kept);
    return true;
  }

  #replace(items: StarredMessage[]): void {
    // A file that could not be read may be whole: writing now would cost every star in it.
    if (this.#readFailure) throw new Error('the starred messages could not be read', { cause: this.#readFailure });
    // The rename comes before the write, which would otherwise replace the only copy of the
    // damaged content. The flag is cleared right after it: if the write then fails, a second try
    // must not rename a file that has already moved.
    if (this.#isDamaged) renameSync(this.#path, `${this.#path}.damaged-${Date.now()}`);
    this.#isDamaged = false;
    writeUtf8FileAtomicSync(this.#path, JSON.stringify(items, null, 2));
    // Last on purpose: when the rename or the write throws, the list in memory still shows the
    // stars as they were.
    this.#items = items;
  }
}

function parseList(text: string): unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function isStarredMessage(value: unknown, position: number): value is StarredMessage {
  // A value that is no record is checked as an empty one, so it fails at the first field, id. An
  // entry with messageIndex "3" fails at messageIndex, because a string is not a number.
  const fields = isRecord(value) ? value : {};
  const wrong = Object.entries(FIELD_TYPES).find(([name, type]) => typeof fields[name] !== type)?.[0];
  if (wrong !== undefined) log.warn({ position, field: wrong }, 'skipping invalid entry');
  return wrong === undefined;
}
