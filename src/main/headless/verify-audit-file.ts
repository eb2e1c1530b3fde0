/*
 * Proves one audit file against its chain of rows and its daily seal, and returns its digest, size
 * and number of rows. The file is opened once and its identity is taken before and after the work,
 * both from the handle and from the name. In between, the bytes are hashed, the rows are checked
 * one against the next, and the last row is checked against the seal. Any doubt throws, so a
 * returned proof means that every step held.
 */
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import { SHA256_HEX_PATTERN } from '../files/digest.ts';
import { iterateJsonlLines, iterateJsonlLinesFromFd } from '../files/jsonl.ts';
import {
  GENESIS_MARKER,
  matchesDailySeal,
  MAX_ROW_BYTES,
  MAX_SEAL_BYTES,
  type SealStore,
  sealKeyName,
  verifyChainLine,
} from '../permissions/audit/hmac-chain.ts';
import { assertOwnerOnly, isSameIdentity, statusOf } from './audit-authority.ts';

/**
 * The sha256 and bytes describe the file as it lies on disk, which for an archive is the packed
 * form; entries counts the rows inside.
 */
export interface AuditFileProof {
  name: string;
  date: string;
  sha256: string;
  bytes: number;
  entries: number;
}

export interface AuditFile {
  readonly name: string;
  readonly date: string;
  /** Packed since; its rows and its seal are what they were. */
  readonly isArchive: boolean;
}

const BLOCK_BYTES = 64 * 1024;
const LINE_FEED = 10;
const LABEL = 'permission audit file';

/** Stricter than a host that starts: it mends nothing, and a file that changes meanwhile proves nothing. */
export async function verifyAuditFile(
  folder: string,
  file: AuditFile,
  secret: string,
  seals: Pick<SealStore, 'read'>,
): Promise<AuditFileProof> {
  const path = join(folder, file.name);
  // Two views of the file: what the handle has open, and what the name leads to now. They differ
  // if the name was given to another file in the meantime.
  const identities = async (handle: FileHandle) => ({
    opened: assertOwnerOnly(await handle.stat({ bigint: true }), LABEL, 'file'),
    named: assertOwnerOnly(statusOf(path), LABEL, 'file'),
  });
  // O_NOFOLLOW makes the open fail if the name is a symbolic link, and O_NONBLOCK keeps a named
  // pipe from holding it up. The handle is closed however the function ends.
  await using handle = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  const before = await identities(handle);
  if (!isSameIdentity(before.opened, before.named)) {
    throw new Error('permission audit file identity changed before verification');
  }
  // The size comes as a bigint, and above 2^53 - 1 a number could no longer hold it exactly. It
  // bounds the hashing and, for a file that is not packed, the reading of rows.
  const bytes = Number(before.opened.size);
  if (!Number.isSafeInteger(bytes) || bytes < 0) throw new Error('permission audit file size is invalid');

  const { sha256, lastByte } = await hashOf(handle, bytes);
  // An archive is exempt because its last byte belongs to the compression and not to a row. An
  // empty file has no last byte and passes.
  if (!file.isArchive && bytes > 0 && lastByte !== LINE_FEED) {
    throw new Error('permission audit file has an unterminated row');
  }
  const rows = file.isArchive
    ? iterateJsonlLines(path, MAX_ROW_BYTES)
    : iterateJsonlLinesFromFd(handle.fd, bytes, MAX_ROW_BYTES);
  const { entries, last } = await verifyRows(rows, secret);
  assertSealed(file.date, last, secret, seals);

  const after = await identities(handle);
  // Both later views are held against the first handle reading, so a change to the open file and
  // an exchange under its name are both caught.
  if (!isSameIdentity(before.opened, after.opened) || !isSameIdentity(before.opened, after.named)) {
    throw new Error('permission audit file changed during verification');
  }
  return { name: file.name, date: file.date, sha256, bytes, entries };
}

/**
 * Reads blocks at explicit offsets up to the size: 150,000 bytes come as 65,536, 65,536 and 18,928
 * if each read is full. A short read only advances by what it brought.
 */
async function hashOf(handle: FileHandle, size: number): Promise<{ sha256: string; lastByte: number | undefined }> {
  const hash = createHash('sha256');
  const block = Buffer.alloc(BLOCK_BYTES);
  let lastByte: number | undefined;
  for (let offset = 0; offset < size;) {
    const { bytesRead } = await handle.read(block, 0, Math.min(BLOCK_BYTES, size - offset), offset);
    // No bytes before the size is reached means that the file shrank; without this the loop would
    // not end.
    if (bytesRead === 0) throw new Error('permission audit file ended during hashing');
    hash.update(block.subarray(0, bytesRead));
    lastByte = block[bytesRead - 1];
    offset += bytesRead;
  }
  return { sha256: hash.digest('hex'), lastByte };
}

/**
 * Each row is checked with the text of the row before it, and the first with GENESIS_MARKER.
 * Without rows that marker is returned as the last one, which assertSealed takes to mean an empty
 * file.
 */
async function verifyRows(rows: AsyncIterable<string>, secret: string): Promise<{ entries: number; last: string }> {
  let entries = 0;
  let last = GENESIS_MARKER;
  let migrated = false;
  for await (const row of rows) {
    if (row === '') throw new Error('permission audit file contains an empty row');
    const verdict = verifyChainLine(secret, row, last, migrated);
    if (!verdict.ok) throw new Error(`permission audit chain verification failed: ${verdict.reason}`);
    // Once a row has set this it stays set, and all later rows are checked with it.
    migrated ||= verdict.selfAuthenticated;
    last = row;
    entries += 1;
  }
  return { entries, last };
}

/**
 * The chain alone would not show that rows are missing at the end, since what remains still links
 * up. The seal is matched against the last row, so a shortened file fails here. A file without
 * rows must have no seal, or rows were there once.
 */
function assertSealed(date: string, last: string, secret: string, seals: Pick<SealStore, 'read'>): void {
  const seal = seals.read(sealKeyName(date), MAX_SEAL_BYTES);
  if (last === GENESIS_MARKER) {
    if (seal !== null) throw new Error('permission audit seal exists for an empty file');
    return;
  }
  if (seal === null || !SHA256_HEX_PATTERN.test(seal) || !matchesDailySeal(secret, last, seal)) {
    throw new Error('permission audit daily seal is missing or invalid');
  }
}
