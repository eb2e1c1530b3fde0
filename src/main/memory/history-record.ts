/*
 * Builds, checks and strips single lines of the history. `historyEntryOf` makes what is written
 * and `parseHistoryLine` accepts what is read, both with the same length limit. For a line that
 * fails the check, `memoryIdIn` still tries to name its note.
 */
import { z } from 'zod';
import { definedFields } from '../../shared/defined-fields.ts';
import { isRecord } from '../../shared/is-record.ts';
import { readBoundedTextWindow } from '../../shared/text-window.ts';
import { UUID_SOURCE } from '../../shared/uuid.ts';
import { SHA256_HEX_PATTERN } from '../files/digest.ts';
import { isSafeSessionId } from '../sessions/session-folders.ts';
import type { MemoryActor } from './contracts.ts';
import { isTimestamp, isValidMemoryId, MEMORY_LIMITS, MEMORY_SOURCES } from './note-rules.ts';

// One change of one note, as a line of the history.

export interface MemoryChangeRecord {
  memoryId: string;
  op: 'created' | 'updated' | 'deleted';
  actor: MemoryActor;
  fields?: { title?: string; contentDigest?: string; scope?: 'global' | 'project' };
  before?: string;
  after?: string;
  sessionId?: string;
  /**
   * Left out, it becomes the moment at which `historyEntryOf` runs.
   */
  at?: string;
}

export interface MemoryHistoryEntry extends MemoryChangeRecord {
  v: 1;
  at: string;
}

/** People may have edited a note beyond what the application would write. */
const MAX_TEXT_CHARS = MEMORY_LIMITS.contentChars;
/**
 * Keeps the beginning of a text that is too long. Uncut, the line would fail the schema below and
 * count as damaged when read back.
 */
const bounded = (text: string | undefined): string | undefined =>
  text === undefined ? undefined : readBoundedTextWindow(text, 0, MAX_TEXT_CHARS).text;

const text = z.string().max(MAX_TEXT_CHARS).optional();
/**
 * Unknown keys at the top are dropped, whereas one inside `fields` makes the whole line invalid.
 */
const entry = z.object({
  v: z.literal(1),
  at: z.custom<string>(isTimestamp),
  memoryId: z.custom<string>(isValidMemoryId),
  op: z.enum(['created', 'updated', 'deleted']),
  actor: z.enum(MEMORY_SOURCES),
  fields: z
    .strictObject({
      title: text,
      contentDigest: z.string().regex(SHA256_HEX_PATTERN).optional(),
      scope: z.enum(['global', 'project']).optional(),
    })
    .optional(),
  before: text,
  after: text,
  sessionId: z.custom<string>(isSafeSessionId).optional(),
});

export const historyEntryOf = (change: MemoryChangeRecord): MemoryHistoryEntry => {
  const { at = new Date().toISOString(), memoryId, op, actor, fields, sessionId } = change;
  return definedFields<MemoryHistoryEntry>({
    v: 1,
    at,
    memoryId,
    op,
    actor,
    fields: fields && definedFields({ ...fields, title: bounded(fields.title) }),
    before: bounded(change.before),
    after: bounded(change.after),
    sessionId,
  });
};

/** Nothing for a damaged line. */
export function parseHistoryLine(line: string): MemoryHistoryEntry | undefined {
  // Broken JSON arrives here as undefined, which the schema refuses like any other wrong value, so
  // nothing is thrown.
  return entry.safeParse(parsed(line)).data;
}

/** Whose a damaged line was, as far as it can be told. */
export function memoryIdIn(line: string): string | undefined {
  // Helps with lines that are sound JSON but break another rule of the schema.
  const value = parsed(line);
  if (isRecord(value) && isValidMemoryId(value.memoryId)) return value.memoryId.toLowerCase();
  // A line cut off in the middle, such as one ending within `after`, can still show its id. Both
  // ways answer in lower case, so that callers can compare.
  return new RegExp(`"memoryId"\\s*:\\s*"(${UUID_SOURCE})"`, 'i').exec(line)?.[1]!.toLowerCase();
}

/** The same change without what the note said. */
export function withoutTexts({ before: _before, after: _after, ...rest }: MemoryHistoryEntry): MemoryHistoryEntry {
  if (!rest.fields) return rest;
  // The title is text of the note and the digest is tied to its content, so both go; of the fields
  // only the scope can remain.
  const { title: _title, contentDigest: _digest, ...fields } = rest.fields;
  return { ...rest, fields };
}

function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
