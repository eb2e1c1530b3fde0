import { z } from 'zod';

/** What one turn of a conversation changed in files, and what these files held before. */
export interface CodeCheckpointTurn {
  sessionId: string;
  /** Of the user's message that started the turn. */
  messageId: string;
  /** The changes can be neither reviewed nor taken back. */
  unavailable: boolean;
  /** An earlier turn was restored, and this one is gone with it. */
  consumed: boolean;
  /** In the order in which they happened. Those of one path continue each other. */
  changes: CodeCheckpointChange[];
}

export interface CodeCheckpointChange {
  path: string;
  /** The image with the content before; null when there was no file. */
  before: string | null;
  beforeHash: string | null;
  storageBytes: number;
  mode: number;
  /** Null for a deletion. */
  afterHash: string | null;
  addedLines?: number | undefined;
  removedLines?: number | undefined;
}

/** Names become paths, so nothing else passes for one. */
export const IMAGE_NAME = /^image-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.json$/;

const id = z.string().min(1).max(512);
const hash = z.string().regex(/^[0-9a-f]{64}$/);
const count = z.int().min(0);
const change = {
  path: z.string().min(1),
  mode: z.int().min(0).max(0o777),
  afterHash: hash.nullable(),
  addedLines: count.optional(),
  removedLines: count.optional(),
};
const turn = { sessionId: id, messageId: id, unavailable: z.boolean(), consumed: z.boolean() };

const ledger = z.strictObject({
  version: z.literal(2),
  turns: z.array(
    z.strictObject({
      ...turn,
      changes: z.array(
        z.strictObject({
          ...change,
          before: z.string().regex(IMAGE_NAME).nullable(),
          beforeHash: hash.nullable(),
          storageBytes: count,
        }),
      ),
    }),
  ),
});

/** Older ledgers hold the contents themselves. */
const legacyLedger = z.array(
  z.object({ ...turn, changes: z.array(z.object({ ...change, before: z.base64().nullable() })) }),
);

export type LegacyTurn = z.infer<typeof legacyLedger>[number];

export type ParsedLedger =
  | { kind: 'current'; turns: CodeCheckpointTurn[] }
  | { kind: 'legacy'; turns: LegacyTurn[] }
  | { kind: 'invalid' };

export function parseLedger(value: unknown): ParsedLedger {
  if (Array.isArray(value)) {
    const { success, data } = legacyLedger.safeParse(value);
    return success ? { kind: 'legacy', turns: data } : { kind: 'invalid' };
  }
  const { success, data } = ledger.safeParse(value);
  return success ? { kind: 'current', turns: data.turns } : { kind: 'invalid' };
}

const ENTRY_BYTES = 512;

/** What a change takes besides the content of its file. */
export const changeEntrySize = (path: string): number => Buffer.byteLength(path) + ENTRY_BYTES;

export const estimateImageBytes = (fileBytes: number): number => Math.ceil(fileBytes / 3) * 4 + 3;

export const checkpointStorageSize = (turns: readonly CodeCheckpointTurn[]): number =>
  turns
    .flatMap(({ changes }) => changes)
    .reduce((sum, { storageBytes, path }) => sum + storageBytes + changeEntrySize(path), 0);
