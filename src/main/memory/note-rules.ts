/*
 * Holds the kinds, sources and size limits of notes, and the checks that titles, texts, ids,
 * timestamps and scopes go through. The input check trims first and measures afterwards, then
 * looks for characters and markers that would make a note misleading or unreadable. It hands back
 * the trimmed values, and those are what a caller must store.
 */
import { randomUUID } from 'node:crypto';
import { hasControlChars } from '../../shared/display-safe-text.ts';
import { projectRootEquals } from '../../shared/project-names.ts';
import { UUID_PATTERN } from '../../shared/uuid.ts';
import type { MemoryKind, MemoryMetadataScope, MemorySource } from './contracts.ts';

// What a note may hold. Whatever passes here can be read back: a note that was saved never vanishes from the lists.

export const MEMORY_KINDS: readonly MemoryKind[] = ['note', 'reference', 'preference', 'fact', 'decision', 'procedure'];
export const MEMORY_SOURCES: readonly MemorySource[] = ['user', 'assistant', 'capture'];

/**
 * Character limits are compared with string length, that is, UTF-16 units. managedNoteBytes comes
 * to 4 × 8,120 + 10,240 = 42,720, and the last part leaves room for a metadata text of 8,192
 * characters.
 */
export const MEMORY_LIMITS = {
  titleChars: 120,
  contentChars: 8_000,
  projectRootChars: 4_096,
  projectNameChars: 256,
  metadataChars: 8_192,
  /** The longest note with the most bytes that its characters can take, and what stands above it. */
  managedNoteBytes: 4 * (120 + 8_000) + 10 * 1024,
  noteBytes: 256 * 1024,
} as const;

const RESERVED_MARKER = /<!--\s*qor:/i;
// Joiners are left out: Persian words and many emoji need them.
const HIDDEN = /[\u200B\u200E\u200F\u202A-\u202E\u2060-\u2064\u2066-\u2069\uFEFF\u{E0000}-\u{E007F}]/u;

export const createMemoryId = (): string => randomUUID();

export const isValidMemoryId = (value: unknown): value is string =>
  typeof value === 'string' && UUID_PATTERN.test(value);

/**
 * Both tests are needed: Date.parse alone also takes "2030", and the pattern alone would let
 * "2030-13-01T00:00:00Z" through.
 */
export const isTimestamp = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT/.test(value) && Number.isFinite(Date.parse(value));

export const isSingleLineTitle = (title: string): boolean => !hasControlChars(title);

export const holdsReservedMarker = (text: string): boolean => RESERVED_MARKER.test(text);

export function assertManagedMemoryInput(title: unknown, content: unknown): { title: string; content: string } {
  const { titleChars, contentChars } = MEMORY_LIMITS;
  // A value that is not a string becomes empty and is refused as missing.
  const [label, text] = [title, content].map((value) => (typeof value === 'string' ? value.trim() : ''));
  if (!label || !text) throw new Error('saveMemory: title and content are required');
  if (label.length > titleChars) throw new Error(`saveMemory: title exceeds ${titleChars} characters`);
  if (text.length > contentChars) throw new Error(`saveMemory: content exceeds ${contentChars} characters`);
  const refuse = (reason: string) => new Error(`saveMemory: unsafe-text: ${reason}`);
  if (!isSingleLineTitle(label)) throw refuse('title must be a single-line label without control characters');
  if (HIDDEN.test(label + text)) throw refuse('zero-width and bidi control characters are not allowed');
  // The two are joined by a line break because the pattern allows white space inside a marker: a
  // title "<!--" followed by a text "qor:x" is caught too.
  if (holdsReservedMarker(`${label}\n${text}`)) throw refuse('the qor marker namespace is reserved');
  return { title: label, content: text };
}

/**
 * The project name plays no part; a global scope equals only another global one.
 */
export function isSameScope(a: MemoryMetadataScope, b: MemoryMetadataScope): boolean {
  if (a.type === 'global' || b.type === 'global') return a.type === b.type;
  return projectRootEquals(a.projectRoot, b.projectRoot);
}
