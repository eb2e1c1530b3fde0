/*
 * Records changes of notes as lines of one file, with a small state file beside it that tells
 * where the record has gaps. Recording, scrubbing and reading share one queue under one key, so a
 * rewrite cannot overlap an append. A failed append leaves a mark for its note, first in the state
 * file and otherwise in memory, and `read` turns such marks into `historyIncomplete`.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import { OWNER_ONLY_FILE, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { isMissing } from '../home/pinned-folder.ts';
import { createLogger } from '../logging/logger.ts';
import { appendJsonlCapped } from './capped-jsonl.ts';
import {
  historyEntryOf,
  type MemoryChangeRecord,
  type MemoryHistoryEntry,
  memoryIdIn,
  parseHistoryLine,
  withoutTexts,
} from './history-record.ts';
import { isTimestamp, isValidMemoryId } from './note-rules.ts';

const log = createLogger('memory');

const DEFAULT_MAX_BYTES = 4 * 1024 * 1024;

export interface MemoryHistoryState {
  v: 1;
  truncatedBefore?: string;
  /** When the first change of a note was lost. */
  incomplete?: Record<string, string>;
}

export interface MemoryHistoryRead {
  entries: MemoryHistoryEntry[];
  /**
   * Concerns the whole log: it is given even if this note lost nothing.
   */
  truncatedBefore?: string;
  historyIncomplete?: true;
}

/** What became of each note, and whether that is the whole story. One object for one folder: two would lose records. */
export class MemoryHistory {
  readonly #path: string;
  readonly #statePath: string;
  readonly #maxBytes: number;
  readonly #queue = new KeyedQueue();
  /** Changes that neither the history nor its state could take. */
  readonly #unrecorded = new Map<string, string>();

  constructor(folder: string, { maxBytes = DEFAULT_MAX_BYTES }: { maxBytes?: number } = {}) {
    this.#path = join(folder, 'memory-history.jsonl');
    this.#statePath = join(folder, 'memory-history-state.json');
    this.#maxBytes = maxBytes;
  }

  /** A failure is noted and costs nobody their change. */
  record(change: MemoryChangeRecord): Promise<void> {
    // Made before queueing, so the time is that of the call and not of its turn.
    const entry = historyEntryOf(change);
    return this.#queue.run('', async () => {
      try {
        const { rotated } = await appendJsonlCapped(this.#path, [entry], this.#maxBytes);
        if (rotated) await this.#noteRotation();
      } catch (error) {
        log.warn('memory history append failed for op=%s: %s', entry.op, errorMessageOf(error));
        await this.#markIncomplete(entry.memoryId.toLowerCase(), entry.at);
      }
    });
  }

  /** Takes out what a note said, for a note that is to be forgotten. It rejects when that cannot be done. */
  scrub(memoryId: string): Promise<void> {
    const id = memoryId.toLowerCase();
    return this.#queue.run('', async () => {
      const text = await readOrNothing(this.#path);
      if (text === undefined) return;
      const lines = text.split('\n');
      // Only undefined drops a line. The empty piece after the last line break stays, and joining
      // gives the file its final line break back.
      const kept = lines.flatMap((line) => scrubbed(line, id) ?? []);
      if (kept.join('\n') !== text) await writeUtf8FileAtomic(this.#path, kept.join('\n'), OWNER_ONLY_FILE);
      // The marks go only after the texts are gone; a rewrite that rejects leaves them in place.
      this.#unrecorded.delete(id);
      const state = await this.#readState();
      if (!state?.incomplete?.[id]) return;
      const { [id]: _gone, ...incomplete } = state.incomplete;
      await this.#writeState({ ...state, incomplete });
    });
  }

  read(memoryId: string): Promise<MemoryHistoryRead> {
    const id = memoryId.toLowerCase();
    return this.#queue.run('', async () => {
      const state = await this.#readState();
      // A state that cannot be understood may hold a mark for this note, so it counts as a gap. A
      // state file that does not exist does not.
      let isIncomplete = !state || id in (state.incomplete ?? {}) || this.#unrecorded.has(id);
      // An unreadable log gives an answer without entries, marked incomplete, and no rejection.
      const text = await readOrNothing(this.#path).catch(() => void (isIncomplete = true));
      const entries: MemoryHistoryEntry[] = [];
      for (const line of (text ?? '').split('\n').filter(Boolean)) {
        const entry = parseHistoryLine(line);
        if (entry?.memoryId.toLowerCase() === id) entries.push(entry);
        // A damaged line that names nobody could belong to any note, so it makes each history
        // incomplete. One that names another note is passed over.
        if (!entry && (memoryIdIn(line) ?? id) === id) isIncomplete = true;
      }
      return {
        entries,
        ...(state?.truncatedBefore && { truncatedBefore: state.truncatedBefore }),
        ...(isIncomplete && { historyIncomplete: true }),
      };
    });
  }

  async #noteRotation(): Promise<void> {
    // The oldest line that survived tells where the record now begins. If it cannot be read, the
    // present moment is taken, which claims less knowledge rather than more.
    const [first = ''] = ((await readOrNothing(this.#path)) ?? '').split('\n');
    const truncatedBefore = parseHistoryLine(first)?.at ?? new Date().toISOString();
    // Marks older than the cut say nothing that `truncatedBefore` does not. With a cut at 3
    // January, one of 2 January goes and one of 4 January stays.
    const stands = ([, at]: [string, string]) => Date.parse(at) >= Date.parse(truncatedBefore);
    for (const mark of this.#unrecorded) if (!stands(mark)) this.#unrecorded.delete(mark[0]);
    const { incomplete = {} } = (await this.#readState()) ?? {};
    await this.#writeState({
      v: 1,
      truncatedBefore,
      incomplete: Object.fromEntries(Object.entries(incomplete).filter(stands)),
    });
  }

  async #markIncomplete(id: string, at: string): Promise<void> {
    const state = await this.#readState();
    // The earlier mark is spread last and wins, so the time stays that of the first loss. An
    // unreadable state is not overwritten here.
    const isNoted = state && (await this.#writeState({ ...state, incomplete: { [id]: at, ...state.incomplete } }));
    if (!state) log.warn('history state unreadable');
    // The fallback lasts only as long as this object, and it too keeps the first time.
    if (!isNoted && !this.#unrecorded.has(id)) this.#unrecorded.set(id, at);
  }

  /** Nothing when it cannot be understood; one that does not exist yet says nothing. */
  async #readState(): Promise<MemoryHistoryState | undefined> {
    try {
      const text = await readOrNothing(this.#statePath);
      return text === undefined ? { v: 1 } : parseState(JSON.parse(text));
    } catch {
      return undefined;
    }
  }

  /**
   * Answers false instead of throwing, which lets `#markIncomplete` keep the mark in memory.
   */
  async #writeState({ truncatedBefore, incomplete = {} }: MemoryHistoryState): Promise<boolean> {
    const state: MemoryHistoryState = {
      v: 1,
      ...(truncatedBefore && { truncatedBefore }),
      ...(Object.keys(incomplete).length > 0 && { incomplete }),
    };
    try {
      await writeUtf8FileAtomic(this.#statePath, `${JSON.stringify(state)}\n`, OWNER_ONLY_FILE);
      return true;
    } catch (error) {
      log.warn('memory history state write failed: %s', errorMessageOf(error));
      return false;
    }
  }
}

/** The line as it may stay, or nothing. */
function scrubbed(line: string, id: string): string | undefined {
  // Kept so that the line breaks of the file survive the rewrite.
  if (line === '') return line;
  const entry = parseHistoryLine(line);
  // The note's own sound lines stay as bare facts: that something changed, when and by whom.
  if (entry) return entry.memoryId.toLowerCase() === id ? JSON.stringify(withoutTexts(entry)) : line;
  const owner = memoryIdIn(line);
  // Without a readable owner, a line goes only if the id occurs somewhere in it; noise that names
  // nobody is left alone.
  const isTheirs = owner === undefined ? line.toLowerCase().includes(id) : owner === id;
  return isTheirs ? undefined : line;
}

/**
 * All or nothing: a single bad mark makes the whole state unreadable, and `read` then reports a
 * gap instead of trusting the rest. Ids become lower case to match the lookups.
 */
function parseState(value: unknown): MemoryHistoryState | undefined {
  if (!isRecord(value) || value.v !== 1) return undefined;
  const { truncatedBefore, incomplete = {} } = value;
  if (truncatedBefore !== undefined && !isTimestamp(truncatedBefore)) return undefined;
  if (!isRecord(incomplete)) return undefined;
  const marks = Object.entries(incomplete);
  if (!marks.every(([id, at]) => isValidMemoryId(id) && isTimestamp(at))) return undefined;
  return {
    v: 1,
    ...(truncatedBefore !== undefined && { truncatedBefore }),
    incomplete: Object.fromEntries(marks.map(([id, at]) => [id.toLowerCase(), at as string])),
  };
}

async function readOrNothing(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    // A file not yet written is no failure. Other errors pass on, which is how `scrub` comes to
    // reject.
    if (isMissing(error)) return undefined;
    throw error;
  }
}
