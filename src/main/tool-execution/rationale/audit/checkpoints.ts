/*
 * Keeps, for each day, a sealed note of how far its audit rows were last verified, in one of two
 * store entries that the generation picks. `begin` writes generation 0, and `advance` writes a
 * given state under the next generation. `newest` reads the slots back through `#read`, which
 * refuses a malformed or wrongly sealed entry, and then holds the chosen one to the limits. The
 * class keeps no state of a day itself: the caller carries it from one call to the next.
 */
import { MAX_SEAL_BYTES, type SealStore } from '../../../permissions/audit/hmac-chain.ts';
import { hasShape, isDigest, isOneOf, isText, type Shape } from '../contracts/fields.ts';
import { hasOwnSeal, newestSlot, type Sealed, type Slot, slotOf, withSeal } from '../sealed-slots.ts';
import type { ChainEnd } from './audit-row.ts';
import type { RationaleAuditFileFingerprint } from './day-file.ts';

// How many rows a day's file must have, kept out of its reach: rows taken from its end, or a file put back, are noticed.

const SCHEMA_VERSION = 1;
const KIND = 'rationale-audit-checkpoint';

/** What was last verified of a day. */
export interface AuditDayState extends ChainEnd {
  readonly day: string;
  readonly generation: number;
  /** Null while the day has no file. */
  readonly fingerprint: RationaleAuditFileFingerprint | null;
}

/**
 * Bounds that `newest` holds a stored checkpoint to; a value equal to its bound still passes.
 */
export interface DayLimits {
  readonly maxBytesPerDay: number;
  readonly maxLinesPerDay: number;
}

export interface CheckpointNeeds {
  readonly seals: SealStore;
  readonly key: string;
  /** Stands for the row before a day's first. */
  readonly genesisMac: string;
  readonly limits: DayLimits;
}

type CheckpointRecord = ReturnType<typeof recordOf>;

/** The seal covers this text, so the order of the members is part of the format. */
const recordOf = ({ day, generation, sequence, byteLength, lastRowMac, fingerprint }: AuditDayState) => ({
  schemaVersion: SCHEMA_VERSION,
  kind: KIND,
  day,
  slot: slotOf(generation),
  generation,
  sequence,
  byteLength,
  lastRowMac,
  fingerprint,
});

export class RationaleAuditCheckpoints {
  readonly #needs: CheckpointNeeds;

  constructor(needs: CheckpointNeeds) {
    this.#needs = needs;
  }

  /** Null for a day that nothing was written of. */
  newest(day: string): AuditDayState | null {
    const checkpoint = newestSlot((slot) => this.#read(day, slot), 'rationale audit checkpoint generations conflict');
    if (!checkpoint) return null;
    const { slot, generation, sequence, byteLength, lastRowMac, fingerprint } = checkpoint;
    const { maxLinesPerDay, maxBytesPerDay } = this.#needs.limits;
    // A good seal does not show that the numbers agree with each other. A fingerprint of 500 bytes
    // beside a `byteLength` of 480 is refused here, because the verified file has to end where the
    // last row ends.
    if (
      slot !== slotOf(generation) ||
      sequence > maxLinesPerDay ||
      byteLength > maxBytesPerDay ||
      (fingerprint && fingerprint.size !== byteLength)
    ) {
      throw new Error('rationale audit checkpoint is outside durability bounds');
    }
    // Without rows the chain can only stand at its start. A fingerprint may be there or not, but
    // the check above lets only an empty file through.
    if (sequence === 0 && (byteLength !== 0 || lastRowMac !== this.#needs.genesisMac)) {
      throw new Error('invalid rationale audit genesis checkpoint');
    }
    if (sequence > 0 && (byteLength === 0 || !fingerprint)) {
      throw new Error('invalid rationale audit non-genesis checkpoint');
    }
    return { day, generation, sequence, byteLength, lastRowMac, fingerprint };
  }

  /**
   * Does not look for an earlier checkpoint, so it belongs after `newest` has answered null.
   */
  begin(day: string): AuditDayState {
    const { genesisMac: lastRowMac } = this.#needs;
    return this.#write({ day, generation: 0, sequence: 0, byteLength: 0, lastRowMac, fingerprint: null });
  }

  /**
   * The caller must go on with the state it gets back: passing one of generation 4 twice would
   * write generation 5 twice, into the same slot.
   */
  advance(state: AuditDayState): AuditDayState {
    const generation = state.generation + 1;
    // `isCount` accepts safe integers only, so a larger generation could be written but not read
    // again.
    if (!Number.isSafeInteger(generation)) throw new Error('rationale audit checkpoint generation exhausted');
    return this.#write({ ...state, generation });
  }

  #write(state: AuditDayState): AuditDayState {
    const { seals, key } = this.#needs;
    const record = recordOf(state);
    seals.write(entryName(state.day, record.slot), JSON.stringify(withSeal(key, record, JSON.stringify)));
    return state;
  }

  /**
   * Null means that the entry is absent; a damaged one throws, so that the two are not confused.
   */
  #read(day: string, slot: Slot): CheckpointRecord | null {
    const text = this.#needs.seals.read(entryName(day, slot), MAX_SEAL_BYTES);
    if (text === null) return null;
    const checkpoint = parsed(text);
    // The record must name the day and slot it was looked up by, so a correctly sealed entry put
    // under another name is refused.
    if (!hasShape(checkpoint, CHECKPOINT) || checkpoint.day !== day || checkpoint.slot !== slot) {
      throw new Error('invalid rationale audit checkpoint');
    }
    if (checkpoint.fingerprint !== null && !hasShape(checkpoint.fingerprint, FINGERPRINT)) {
      throw new Error('invalid rationale audit checkpoint fingerprint');
    }
    // Parsing keeps the members in their written order, so the same serialiser as in `#write`
    // gives the sealed text again.
    if (!hasOwnSeal(this.#needs.key, checkpoint, JSON.stringify)) {
      throw new Error('rationale audit checkpoint seal mismatch');
    }
    return checkpoint;
  }
}

const entryName = (day: string, slot: Slot): string => `rationale-audit-checkpoint-${day}-${slot}`;

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error('invalid rationale audit checkpoint encoding', { cause: error });
  }
}

const isCount = (value: unknown): boolean => Number.isSafeInteger(value) && (value as number) >= 0;
/**
 * For values read as bigint: a time in nanoseconds is too large for a number to hold exactly, so
 * it is kept as digits.
 */
const isDecimal = (value: unknown): boolean => typeof value === 'string' && /^\d+$/.test(value);

const CHECKPOINT: Shape<Sealed<CheckpointRecord>> = {
  schemaVersion: isOneOf(SCHEMA_VERSION),
  kind: isOneOf(KIND),
  day: isText(10),
  slot: isOneOf('a', 'b'),
  generation: isCount,
  sequence: isCount,
  byteLength: isCount,
  lastRowMac: isDigest,
  fingerprint: () => true, // has an error of its own
  seal: isDigest,
};

const FINGERPRINT: Shape<RationaleAuditFileFingerprint> = {
  dev: isDecimal,
  ino: isDecimal,
  size: isCount,
  mtimeNs: isDecimal,
  ctimeNs: isDecimal,
};
