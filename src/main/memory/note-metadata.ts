/*
 * Checks, builds and encodes the record that describes a managed note, with one zod schema for
 * both directions. Save options become a fresh record, which can be merged into an older one of
 * the same note; encoding then parses the result once more before it turns into base64url text.
 * Creating and encoding throw on bad input, while decoding answers undefined, so that a damaged
 * file can still be looked at. Merging checks nothing itself and leaves that to the encoding.
 */
import { z } from 'zod';
import { definedFields } from '../../shared/defined-fields.ts';
import { SESSION_STORE_NAMES } from '../../shared/session-rows.ts';
import { SHA256_HEX_PATTERN } from '../files/digest.ts';
import { isSafeSessionId } from '../sessions/session-folders.ts';
import type { CaptureProvenance, MemoryMetadata, MemorySaveOptions, MemorySource } from './contracts.ts';
import {
  createMemoryId,
  isTimestamp,
  isValidMemoryId,
  MEMORY_KINDS,
  MEMORY_LIMITS,
  MEMORY_SOURCES,
} from './note-rules.ts';

// The record that a note keeps of itself. It stands in the file, so it goes where the file goes.

const timestamp = z.custom<string>(isTimestamp);

const capture = z.object({
  v: z.literal(1),
  method: z.literal('llm-refined'),
  trigger: z.enum(['automatic', 'explicit']),
  sourceDigest: z.string().regex(SHA256_HEX_PATTERN),
  capturedAt: timestamp,
});

/**
 * Strict, unlike the other objects here, which drop keys they do not know: one extra key makes the
 * origin invalid, and with it the whole record.
 */
const origin = z.strictObject({
  v: z.literal(1),
  sessionId: z.custom<string>(isSafeSessionId),
  messageId: z.string().min(1).max(256).optional(),
  store: z.enum(SESSION_STORE_NAMES).optional(),
});

/**
 * Trimming comes before the length checks, so a root of three spaces counts as empty and fails.
 */
const projectScope = z.object({
  type: z.literal('project'),
  projectRoot: z.string().trim().min(1).max(MEMORY_LIMITS.projectRootChars),
  projectName: z.string().trim().min(1).max(MEMORY_LIMITS.projectNameChars).optional(),
});

/**
 * captureAgrees is declared further down, which works because the refinement first runs when a
 * record is parsed, after the module has loaded. An unpinned note has no pinned field at all,
 * since false is refused.
 */
const metadata = z
  .object({
    v: z.literal(1),
    id: z.custom<string>(isValidMemoryId),
    scope: z.discriminatedUnion('type', [z.object({ type: z.literal('global') }), projectScope]),
    kind: z.enum(MEMORY_KINDS),
    state: z.literal('active'),
    source: z.enum(MEMORY_SOURCES),
    createdAt: timestamp,
    confirmedAt: timestamp.optional(),
    expiresAt: timestamp.optional(),
    pinned: z.literal(true).optional(),
    derivation: z
      .object({
        v: z.literal(1),
        type: z.literal('consolidated-overview'),
        sourceFingerprint: z.string().toLowerCase().regex(SHA256_HEX_PATTERN),
        generatedAt: timestamp,
      })
      .optional(),
    capture: capture.optional(),
    origin: origin.optional(),
  })
  .refine((note) => !note.capture || captureAgrees(note.capture, note.source));

/** What was learned by the way is nobody's statement; what somebody asked to be remembered is theirs. */
const captureAgrees = ({ trigger }: CaptureProvenance, source: MemorySource) =>
  source === (trigger === 'automatic' ? 'capture' : 'user');

/**
 * Throws on an invalid record. The base64url alphabet has neither a space nor ">", so the text
 * cannot close the comment that carries it.
 */
export const encodeMemoryMetadata = (record: MemoryMetadata): string =>
  Buffer.from(JSON.stringify(metadata.parse(record))).toString('base64url');

export function decodeMemoryMetadata(encoded: string): MemoryMetadata | undefined {
  // Buffer.from passes over characters outside the alphabet without an error, so they are refused
  // here. The length check spares decoding an oversized line.
  if (!/^[\w-]+$/.test(encoded) || encoded.length > MEMORY_LIMITS.metadataChars) return undefined;
  try {
    // A record that fails the schema gives undefined data; the catch is for text that is not JSON.
    return metadata.safeParse(JSON.parse(Buffer.from(encoded, 'base64url').toString('utf8'))).data;
  } catch {
    return undefined;
  }
}

export function createMemoryMetadata(options: MemorySaveOptions): MemoryMetadata {
  const { kind = 'note', source = 'user', confirmedAt, expiresAt, pinned } = options;
  const refuse = (reason: string) => new Error(`saveMemory: ${reason}`);
  if (!MEMORY_KINDS.includes(kind)) throw refuse('invalid memory kind');
  if (!MEMORY_SOURCES.includes(source)) throw refuse('invalid memory source');
  if (confirmedAt !== undefined && !isTimestamp(confirmedAt)) throw refuse('invalid confirmedAt timestamp');
  if (expiresAt !== undefined && !isTimestamp(expiresAt)) throw refuse('invalid expiresAt timestamp');
  if (options.capture && !capture.safeParse(options.capture).success) throw refuse('invalid capture provenance');
  if (options.capture && !captureAgrees(options.capture, source)) {
    throw refuse('capture provenance does not match the memory source');
  }
  if (options.origin && !origin.safeParse(options.origin).success) throw refuse('invalid origin');
  // A root of blanks becomes empty and so falsy: the scope turns global and the project name is
  // dropped.
  const projectRoot = options.projectRoot?.trim();
  const projectName = options.projectName?.trim() || undefined;
  if ((projectRoot?.length ?? 0) > MEMORY_LIMITS.projectRootChars) {
    throw refuse('projectRoot exceeds the maximum length');
  }
  if ((projectName?.length ?? 0) > MEMORY_LIMITS.projectNameChars) {
    throw refuse('projectName exceeds the maximum length');
  }
  const createdAt = new Date().toISOString();
  return definedFields<MemoryMetadata>({
    v: 1,
    id: createMemoryId(),
    scope: projectRoot ? definedFields({ type: 'project', projectRoot, projectName }) : { type: 'global' },
    kind,
    state: 'active',
    source,
    createdAt,
    confirmedAt: confirmedAt ?? createdAt,
    expiresAt,
    pinned: pinned === true ? true : undefined,
    capture: options.capture,
    origin: options.origin,
  });
}

/** A note that is written anew keeps who it is and where it came from. */
export function mergedMetadata(old: MemoryMetadata, next: MemoryMetadata, options: MemorySaveOptions): MemoryMetadata {
  // The old capture must go. With the trigger "automatic" it demands the source "capture", so
  // keeping it beside a new source "user" would make the encoding throw.
  const { capture: _capture, ...kept } = old;
  // Id, scope, creation time and origin stay as they were. An expiry can be replaced but not
  // removed, as undefined keeps the old one, whereas pinned: false does unpin.
  return definedFields<MemoryMetadata>({
    ...kept,
    kind: options.kind ?? old.kind,
    source: next.source,
    confirmedAt: old.confirmedAt ?? next.confirmedAt,
    expiresAt: options.expiresAt ?? old.expiresAt,
    pinned: options.pinned === undefined ? old.pinned : next.pinned,
    capture: next.capture,
  });
}
