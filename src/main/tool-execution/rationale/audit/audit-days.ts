/*
 * Keeps one append-only file of chained rows per UTC day, with a checkpoint stored apart from it
 * that says how far the rows were proven. Both assertRoom and append first go through #verify,
 * which compares file, checkpoint and the state remembered in #known, and reads rows again only
 * where these differ. A row is written and read back before the checkpoint moves on, so a crash
 * can leave the file ahead of its checkpoint but not behind it. Contradictions between the two
 * throw, apart from a torn last row, which is cut off.
 */
import { closeSync, openSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { utcDayKey } from '../../../../shared/day-key.ts';
import { OWNER_ONLY_FILE, syncParentDirectory } from '../../../files/atomic-write.ts';
import { appendDurablySync } from '../../../files/durable-append.ts';
import { computeLineHmac, type SealStore } from '../../../permissions/audit/hmac-chain.ts';
import {
  type ChainEnd,
  checkRow,
  createRow,
  endAfter,
  fitsRow,
  type RationaleAuditEntry,
  type RationaleAuditRow,
} from './audit-row.ts';
import { type AuditDayState, type DayLimits, RationaleAuditCheckpoints } from './checkpoints.ts';
import { fingerprintOf, type RationaleAuditFileFingerprint, readBetween, truncateDurably } from './day-file.ts';

// The rows of a day, proven before anything is added to them. Whoever calls holds the lock of the day.

const FULL = 'rationale audit daily retention ceiling reached';
const LINE_FEED = 0x0a;

export interface AuditDaysNeeds {
  readonly folder: string;
  readonly secret: string;
  readonly seals: SealStore;
  readonly limits: DayLimits;
}

export class RationaleAuditDays {
  readonly #folder: string;
  readonly #limits: DayLimits;
  readonly #rowKey: string;
  readonly #genesisMac: string;
  readonly #checkpoints: RationaleAuditCheckpoints;
  /** Spares reading the file again, as long as nothing else touched it. */
  #known: AuditDayState | undefined;

  constructor({ folder, secret, seals, limits }: AuditDaysNeeds) {
    this.#folder = folder;
    this.#limits = limits;
    // Rows and checkpoints get separate keys from one secret, so a code made for one doesn't fit
    // the other. The labels are part of the format: with another label, rows already on disk would
    // fail their check.
    this.#rowKey = computeLineHmac(secret, 'qor-rationale-audit:row:1');
    this.#genesisMac = computeLineHmac(this.#rowKey, 'qor-rationale-audit:genesis:1');
    const key = computeLineHmac(secret, 'qor-rationale-audit:checkpoint:1');
    this.#checkpoints = new RationaleAuditCheckpoints({ seals, key, genesisMac: this.#genesisMac, limits });
  }

  pathOf = (day: string): string => join(this.#folder, `${day}.rationale-audit.ndjson`);

  /**
   * Checks for room before there is a row, and creates the file of a new day. It can't know how
   * long the next row will be, so append may still find the day full. With a limit of 100 rows, 99
   * pass here and 100 throw.
   */
  assertRoom(day: string): void {
    const { sequence, byteLength, fingerprint } = this.#verify(day);
    if (!fingerprint) this.#createFile(day);
    const { maxLinesPerDay, maxBytesPerDay } = this.#limits;
    if (sequence >= maxLinesPerDay || byteLength >= maxBytesPerDay) throw new Error(FULL);
  }

  append(entry: RationaleAuditEntry): RationaleAuditRow {
    const day = utcDayKey(entry.at);
    const path = this.pathOf(day);
    const state = this.#verify(day);
    // Remembered to tell afterwards that the row went into this very file and not into one put in
    // its place.
    const before = state.fingerprint ?? this.#createFile(day);
    const row = createRow(this.#rowKey, state, entry);
    const line = JSON.stringify(row);
    const end = endAfter(state, line, row.rowMac);
    const { maxLinesPerDay, maxBytesPerDay } = this.#limits;
    // Checked before writing, so a row that doesn't fit leaves no bytes behind.
    if (!fitsRow(line) || end.sequence > maxLinesPerDay || end.byteLength > maxBytesPerDay) throw new Error(FULL);

    appendDurablySync(path, `${line}\n`);
    const fingerprint = fingerprintOf(path);
    // The file must have grown by exactly this row: from 1000 bytes, a line of 300 bytes has to
    // end at 1301, line feed included.
    if (
      fingerprint?.size !== end.byteLength ||
      !isSameFile(fingerprint, before) ||
      readBetween(path, state.byteLength, end.byteLength).toString() !== `${line}\n`
    ) {
      throw new Error('rationale audit append did not produce the expected durable row');
    }
    // Comes last. If the host dies before this, the row lies past the checkpoint and #scan takes
    // it in the next time.
    this.#known = this.#checkpoints.advance({ ...state, ...end, fingerprint });
    return row;
  }

  #createFile(day: string): RationaleAuditFileFingerprint {
    const path = this.pathOf(day);
    // The flag makes creation fail if the file already exists, so rows are not overwritten.
    // Syncing the folder afterwards makes the new name itself durable.
    closeSync(openSync(path, 'wx', OWNER_ONLY_FILE));
    syncParentDirectory(dirname(path));
    return fingerprintOf(path)!;
  }

  #verify(day: string): AuditDayState {
    const path = this.pathOf(day);
    let file = fingerprintOf(path);
    const stored = this.#checkpoints.newest(day);
    // Without a checkpoint nothing tells whether rows at the end were removed, so the file can't
    // be proven.
    if (!stored && file) throw new Error('rationale audit checkpoint is absent for an existing day');
    const checkpoint = stored ?? this.#checkpoints.begin(day);
    if (!file) {
      if (checkpoint.fingerprint) throw new Error('rationale audit file is missing behind its checkpoint');
      // A state without a fingerprint tells the caller that the file has yet to be created.
      return checkpoint;
    }
    if (file.size < checkpoint.byteLength) throw new Error('rationale audit complete-line rollback detected');
    // Comes before any reading, so an oversized file is not loaded into memory.
    if (file.size > this.#limits.maxBytesPerDay) throw new Error('rationale audit daily byte ceiling exceeded');

    const known = this.#known?.day === day ? this.#known : undefined;
    // Both must match: another host may have moved the checkpoint, and the file may have changed
    // without it.
    if (known && canonicalJsonEqual(known, checkpoint) && canonicalJsonEqual(known.fingerprint, file)) return known;

    if (cutTornRow(path, checkpoint.byteLength, file.size)) file = fingerprintOf(path)!;
    // Rows proven earlier are skipped only if the growth is vouched for by a newer checkpoint;
    // otherwise the chain is checked from its first row.
    const prefix = known && hasOnlyGrown(known, checkpoint, file) ? known : this.#emptyDay();
    const state = { ...checkpoint, ...this.#scan(path, day, prefix, checkpoint, file.size), fingerprint: file };
    // The checkpoint is advanced only if the scan found something new, such as rows past it or a
    // changed fingerprint.
    this.#known = canonicalJsonEqual(state, checkpoint) ? state : this.#checkpoints.advance(state);
    return this.#known;
  }

  #emptyDay = (): ChainEnd => ({ sequence: 0, byteLength: 0, lastRowMac: this.#genesisMac });

  /** Rows behind the checkpoint count too: a host may have died between the two. */
  #scan(path: string, day: string, prefix: ChainEnd, checkpoint: ChainEnd, size: number): ChainEnd {
    const lines = linesOf(readBetween(path, prefix.byteLength, size));
    if (prefix.sequence + lines.length > this.#limits.maxLinesPerDay) {
      throw new Error('rationale audit daily row ceiling exceeded');
    }
    let end: ChainEnd = prefix;
    // The checkpoint may lie right at the start, as on a day without rows.
    let isAnchored = meets(end, checkpoint);
    for (const line of lines) {
      end = checkRow(this.#rowKey, day, end, line);
      isAnchored ||= meets(end, checkpoint);
    }
    // Fails if the rows end before the checkpoint is reached, for example three rows with a
    // checkpoint at five.
    if (!isAnchored || end.byteLength !== size) throw new Error('rationale audit checkpoint/file boundary mismatch');
    return { sequence: end.sequence, byteLength: end.byteLength, lastRowMac: end.lastRowMac };
  }
}

/**
 * Another sequence just means not there yet. The same sequence with another length or code means
 * that the rows before it were changed, so this throws.
 */
function meets(end: ChainEnd, checkpoint: ChainEnd): boolean {
  if (end.sequence !== checkpoint.sequence) return false;
  if (end.byteLength !== checkpoint.byteLength || end.lastRowMac !== checkpoint.lastRowMac) {
    throw new Error('rationale audit checkpoint does not anchor its file prefix');
  }
  return true;
}

function linesOf(bytes: Buffer): string[] {
  if (bytes.length === 0) return [];
  if (bytes.at(-1) !== LINE_FEED) throw new Error('rationale audit file has an unterminated tail');
  let text: string;
  try {
    // Broken bytes throw instead of being replaced, and a byte order mark stays in the text, where
    // the row check turns it down.
    text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (error) {
    throw new Error('rationale audit file is not valid UTF-8', { cause: error });
  }
  // The last line feed is removed first, as split would otherwise add an empty line at the end.
  return text.slice(0, -1).split('\n');
}

/**
 * A host that died while it wrote a row leaves the beginning of it. Nobody was told that this row was kept, so it goes;
 * the file would be closed for the rest of the day otherwise.
 */
function cutTornRow(path: string, kept: number, size: number): boolean {
  const rest = readBetween(path, kept, size);
  // With 100 bytes kept, 50 after them and the last line feed at offset 29, the file is cut to
  // 130. Without any line feed this is 0, and everything past the checkpoint goes.
  const whole = rest.lastIndexOf(LINE_FEED) + 1;
  if (whole === rest.length) return false;
  truncateDurably(path, kept + whole);
  return true;
}

const isSameFile = (a: RationaleAuditFileFingerprint, b: RationaleAuditFileFingerprint | null): boolean =>
  a.dev === b?.dev && a.ino === b.ino;

/** Another host added rows to what was verified here, and proved them. */
const hasOnlyGrown = (known: AuditDayState, checkpoint: AuditDayState, file: RationaleAuditFileFingerprint): boolean =>
  checkpoint.generation > known.generation &&
  checkpoint.sequence >= known.sequence &&
  checkpoint.byteLength >= known.byteLength &&
  file.size === checkpoint.byteLength &&
  isSameFile(file, known.fingerprint) &&
  canonicalJsonEqual(checkpoint.fingerprint, file);
