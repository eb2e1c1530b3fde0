/*
 * Stores and reads back short sealed records that name one journal revision by its number and its
 * MAC. A checkpoint goes to one of two slots, chosen from its generation, and a single head record
 * stands beside them; head and checkpoints are sealed with different keys drawn from the same
 * secret. Writing builds the full record, seals it and stores its canonical text, and reading
 * refuses a text that this path would not have produced. Nothing is remembered between calls, so
 * each answer comes from the seal store.
 */
import { canonicalJsonEqual, canonicalStringify } from '../../../../shared/canonical-json.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { computeLineHmac, MAX_SEAL_BYTES, type SealStore } from '../../../permissions/audit/hmac-chain.ts';
import { isDigest } from '../contracts/fields.ts';
import { hasOwnSeal, newestSlot, type Sealed, slotOf, type Slot, withSeal } from '../sealed-slots.ts';

// Which revision of the journal is the newest, kept where the journal's file does not reach. The checkpoint is written
// first, the head last: between the two a crash shows.

const SCHEMA_VERSION = 1;

export interface JournalAnchor {
  readonly generation: number;
  readonly journalMac: string;
}

/** A place in the seal store. */
interface AnchorPlace {
  readonly name: string;
  readonly label: string;
  readonly key: string;
  /**
   * Writing seals what this returns and reading compares against it, so a member added here makes
   * records stored without it invalid.
   */
  readonly recordOf: (anchor: JournalAnchor) => object;
}

/**
 * The generation is stored under two names. Since `#read` rebuilds the record from `generation`
 * alone, a stored `journalRevision` that differs is refused.
 */
const fieldsOf = ({ generation, journalMac }: JournalAnchor) => ({
  schemaVersion: SCHEMA_VERSION,
  generation,
  journalRevision: generation,
  journalMac,
});

export class JournalAnchors {
  readonly #seals: SealStore;
  readonly #head: AnchorPlace;
  readonly #slots: Readonly<Record<Slot, AnchorPlace>>;

  constructor(secret: string, seals: SealStore) {
    this.#seals = seals;
    this.#head = {
      name: 'invocation-journal-head',
      label: 'invocation journal head',
      key: computeLineHmac(secret, 'qor-invocation-journal:head:1'),
      recordOf: (anchor) => ({ ...fieldsOf(anchor), kind: 'invocation-journal-head' }),
    };
    const key = computeLineHmac(secret, 'qor-invocation-journal:checkpoint:1');
    const placeOf = (slot: Slot): AnchorPlace => ({
      name: `invocation-journal-checkpoint-${slot}`,
      label: 'invocation journal checkpoint',
      key,
      // The slot is part of the sealed record. Both slots share one key, so without it a
      // checkpoint copied from one slot to the other would still match.
      recordOf: (anchor) => ({ ...fieldsOf(anchor), kind: 'invocation-journal-checkpoint', slot }),
    });
    this.#slots = { a: placeOf('a'), b: placeOf('b') };
  }

  head(): JournalAnchor | null {
    return this.#read(this.#head);
  }

  checkpoint(): JournalAnchor | null {
    return newestSlot((slot) => {
      const anchor = this.#read(this.#slots[slot]);
      if (anchor && slotOf(anchor.generation) !== slot) throw new Error('invocation journal checkpoint is invalid');
      return anchor;
    }, 'invocation journal checkpoint generations conflict');
  }

  advance(anchor: JournalAnchor): void {
    this.#write(this.#slots[slotOf(anchor.generation)], anchor);
    this.advanceHead(anchor);
  }

  advanceHead(anchor: JournalAnchor): void {
    this.#write(this.#head, anchor);
  }

  #write({ name, key, recordOf }: AnchorPlace, anchor: JournalAnchor): void {
    this.#seals.write(name, canonicalStringify(withSeal(key, recordOf(anchor), canonicalStringify)));
  }

  #read({ name, label, key, recordOf }: AnchorPlace): JournalAnchor | null {
    const text = this.#seals.read(name, MAX_SEAL_BYTES);
    if (text === null) return null;
    if (Buffer.byteLength(text) > MAX_SEAL_BYTES) throw new Error(`${label} exceeds size limit`);
    let stored: unknown;
    try {
      stored = JSON.parse(text);
    } catch (error) {
      throw new Error(`${label} encoding is corrupt`, { cause: error });
    }
    if (!isRecord(stored)) throw new Error(`${label} must be an object`);
    const { seal, ...record } = stored;
    const anchor = record as unknown as JournalAnchor;
    // The cast above proves nothing. The two members are tested first, then the whole record is
    // rebuilt from them, which also refuses missing or additional members.
    const isValid =
      Number.isSafeInteger(anchor.generation) &&
      anchor.generation >= 0 &&
      isDigest(anchor.journalMac) &&
      isDigest(seal) &&
      canonicalJsonEqual(record, recordOf(anchor));
    if (!isValid) throw new Error(`${label} is invalid`);
    if (!hasOwnSeal(key, stored as Sealed<object>, canonicalStringify)) throw new Error(`${label} seal mismatch`);
    // JSON.parse also accepts extra whitespace and repeated keys. Comparing the text leaves one
    // accepted spelling for a record.
    if (canonicalStringify(stored) !== text) throw new Error(`${label} encoding is not canonical`);
    return { generation: anchor.generation, journalMac: anchor.journalMac };
  }
}
