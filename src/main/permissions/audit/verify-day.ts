import { closeSync, constants, fstatSync, fsyncSync, ftruncateSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { OWNER_ONLY_FILE } from '../../files/atomic-write.ts';
import { iterateJsonlLinesFromFd } from '../../files/jsonl.ts';
import { type AuditDay, auditDayPath } from './chain-row.ts';
import { DamagedAuditError } from './damaged-audit-error.ts';
import {
  computeDailySeal,
  GENESIS_MARKER,
  matchesDailySeal,
  MAX_ROW_BYTES,
  MAX_SEAL_BYTES,
  sealKeyName,
  verifyChainLine,
} from './hmac-chain.ts';
import { lastLineBoundary, readLastLineBefore } from './last-line.ts';
import { publishCopy } from './publish-copy.ts';

// Before a host adds to the audit of a day, that day is proven from its first row on. What a crash can leave behind is
// mended; everything else is damage, and the file stays as it is.

const ROWS_AT_ONCE = 1024;

/** Under the lock of the day's file. */
export async function verifyAuditDay(day: AuditDay, now: () => number): Promise<void> {
  const noFollow = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW;
  const file = openSync(auditDayPath(day), constants.O_RDWR | constants.O_CREAT | noFollow, OWNER_ONLY_FILE);
  try {
    const end = cutTornTail(day, file, now);
    const chain = await readChain(day, file, end);
    settleSeal(day, file, end, chain);
  } finally {
    closeSync(file);
  }
}

const readSeal = ({ seals, date }: AuditDay): string | null => seals?.read(sealKeyName(date), MAX_SEAL_BYTES) ?? null;

/** A crash in the middle of a row leaves its beginning. The seal still being that of the row before proves that it was one. */
function cutTornTail(day: AuditDay, file: number, now: () => number): number {
  const { size } = fstatSync(file);
  const boundary = lastLineBoundary(file, size);
  if (boundary === size) return size;
  const lastLine = readLastLineBefore(file, boundary);
  const seal = readSeal(day);
  const isSealed = lastLine === GENESIS_MARKER ? seal === null : matchesDailySeal(day.secret, lastLine, seal);
  if (!day.seals || !isSealed) throw new DamagedAuditError('permission audit chain has an unterminated tail');
  publishCopy(file, size, join(day.folder, `${day.date}.permission-audit.torn-unverified-${size}-${now()}.jsonl`));
  ftruncateSync(file, boundary);
  fsyncSync(file);
  return boundary;
}

interface Chain {
  last: string;
  beforeLast: string;
  lastVouchesForItself: boolean;
  migrated: boolean;
}

async function readChain({ secret }: AuditDay, file: number, end: number): Promise<Chain> {
  const chain: Chain = {
    last: GENESIS_MARKER,
    beforeLast: GENESIS_MARKER,
    lastVouchesForItself: false,
    migrated: false,
  };
  let count = 0;
  for await (const line of linesOf(file, end)) {
    if (line === '') continue;
    count += 1;
    const verdict = verifyChainLine(secret, line, chain.last, chain.migrated);
    if (!verdict.ok) throw new DamagedAuditError(`permission audit chain invalid at line ${count}: ${verdict.reason}`);
    chain.beforeLast = chain.last;
    chain.last = line;
    chain.lastVouchesForItself = verdict.selfAuthenticated;
    chain.migrated ||= verdict.selfAuthenticated;
    if (count % ROWS_AT_ONCE === 0) await new Promise(setImmediate);
  }
  return chain;
}

async function* linesOf(file: number, end: number): AsyncGenerator<string> {
  try {
    yield* iterateJsonlLinesFromFd(file, end, MAX_ROW_BYTES);
  } catch (error) {
    if (error instanceof Error && 'code' in error) throw error; // the disk's trouble, not the content's
    throw new DamagedAuditError(errorMessageOf(error));
  }
}

function settleSeal(day: AuditDay, file: number, end: number, chain: Chain): void {
  const { secret, seals, date, folder } = day;
  const { last, beforeLast, lastVouchesForItself, migrated } = chain;
  const seal = readSeal(day);
  if (last === GENESIS_MARKER) {
    if (seal !== null) throw new DamagedAuditError('permission audit seal exists for an empty active file');
    return;
  }
  if (matchesDailySeal(secret, last, seal) || (migrated && !seals)) return;
  if (!migrated && seal === null) {
    // Rows from before they vouched for themselves, and nothing that proves where they ended.
    const mark = computeDailySeal(secret, last).slice(0, 12);
    publishCopy(file, end, join(folder, `${date}.permission-audit.legacy-unverified-${mark}.jsonl`));
    ftruncateSync(file, 0);
    fsyncSync(file);
    return;
  }
  // A crash between a row and its seal.
  const isSealBehind =
    lastVouchesForItself &&
    (beforeLast === GENESIS_MARKER ? seal === null : matchesDailySeal(secret, beforeLast, seal));
  if (!isSealBehind) throw new DamagedAuditError('permission audit active-tail seal mismatch');
  seals?.write(sealKeyName(date), computeDailySeal(secret, last));
}
