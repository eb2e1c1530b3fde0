/*
 * Keeps the journal as one file of canonical JSON with a MAC, and moves it forward together with
 * its anchors. `load` reads and proves the file, compares it with checkpoint and head, and then
 * finishes an interrupted step, begins a new journal or throws. `advance` takes the loaded
 * envelope, seals its successor, writes it and moves the anchors. Both rely on `#proven`, the last
 * accepted text with its envelope, which also keeps entry objects identical from one load to the
 * next. `fits` tells beforehand whether entries stay within the size limit.
 */
import { renameSync } from 'node:fs';
import { canonicalStringify } from '../../../../shared/canonical-json.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { hasExactKeys, isRecord } from '../../../../shared/is-record.ts';
import { isCommittedWriteError, OWNER_ONLY_FILE } from '../../../files/atomic-write.ts';
import { computeLineHmac, type SealStore, verifyLineHmac } from '../../../permissions/audit/hmac-chain.ts';
import { createLogger } from '../../../logging/logger.ts';
import { readStableRegularFileUtf8 } from '../../../secrets/stable-read.ts';
import { isDigest } from '../contracts/fields.ts';
import { type JournalAnchor, JournalAnchors } from './journal-anchors.ts';
import { assertSnapshot, type InvocationJournalSnapshot, SNAPSHOT_SCHEMA_VERSION } from './journal-entry.ts';

// The file, its checkpoint and its head are written in this order, and each revision names the one before it. So whatever a
// crash left is either one step behind and can be finished, or it was put there by somebody else and is refused.

const log = createLogger('invocation-journal');

const SCHEMA_VERSION = 1;
const KIND = 'invocation-journal';
/**
 * Fills both MAC members while `fits` measures a text. Its length is what counts there.
 */
const NO_CODE = '0'.repeat(64);

export interface JournalFileNeeds {
  readonly path: string;
  readonly secret: string;
  readonly seals: SealStore;
  readonly maxBytes: number;
  /**
   * What it returns is ignored, so a failed write has to be thrown.
   */
  readonly write: (path: string, text: string, mode: number) => unknown;
}

interface JournalEnvelope {
  readonly schemaVersion: typeof SCHEMA_VERSION;
  readonly kind: typeof KIND;
  /** Of the revision before. */
  readonly previousMac: string;
  readonly snapshot: InvocationJournalSnapshot;
  readonly mac: string;
}

export class InvocationJournalFile {
  readonly #needs: JournalFileNeeds;
  readonly #key: string;
  readonly #genesisRoot: string;
  readonly #anchors: JournalAnchors;
  /** The same text need not be proven twice. */
  #proven: { readonly text: string; readonly envelope: JournalEnvelope } | undefined;

  constructor(needs: JournalFileNeeds) {
    this.#needs = needs;
    this.#key = computeLineHmac(needs.secret, 'qor-invocation-journal:journal:1');
    // Revision 0 has no predecessor, so this value takes the place of the previous MAC. It follows
    // from the secret, and `load` can therefore compare it after a restart.
    this.#genesisRoot = computeLineHmac(this.#key, 'qor-invocation-journal:genesis:1');
    this.#anchors = new JournalAnchors(needs.secret, needs.seals);
  }

  /** The newest revision, after what a crash left undone is finished. */
  load(): JournalEnvelope {
    const checkpoint = this.#anchors.checkpoint();
    const head = this.#anchors.head();
    // A file is put aside only while neither anchor exists. With either one present, an unreadable
    // file makes the `#read` below throw and stays where it is.
    if (!checkpoint && !head) this.#putForeignFileAside();
    const envelope = this.#read();
    if (!envelope) {
      // A journal that was never begun has no anchors. Where one exists, the file was there
      // before, and beginning anew would hide its loss.
      if (checkpoint || head) throw new Error('invocation journal is missing behind its checkpoint');
      return this.#begin();
    }
    const isFirst = envelope.snapshot.revision === 0;
    if (isFirst && (envelope.previousMac !== this.#genesisRoot || Object.keys(envelope.snapshot.entries).length > 0)) {
      throw new Error('invocation journal genesis root mismatch');
    }
    // With both anchors any revision can be judged. With one or none, only revision 0 is accepted,
    // and an anchor that exists must match it: a file at revision 3 without a head is refused.
    if (checkpoint && head) {
      this.#reconcile(envelope, checkpoint, head);
    } else if (isFirst && [checkpoint, head].every((anchor) => !anchor || isAnchorOf(anchor, envelope))) {
      this.#anchors.advance(anchorOf(envelope)); // the very first write was cut short
    } else {
      throw new Error(`invocation journal ${checkpoint ? 'head' : 'checkpoint'} is absent for an existing journal`);
    }
    return envelope;
  }

  /** `current` is what `load` answered, under the same lock. */
  advance(current: JournalEnvelope, entries: InvocationJournalSnapshot['entries']): JournalEnvelope {
    // The MAC of the current revision goes into the next one, which ties revision 5 to exactly one
    // revision 4.
    const next = this.#sealed(current.mac, current.snapshot.revision + 1, entries);
    // Proven before anything is written. Entries carried over as the same objects are skipped, so
    // an update costs the proof of the new ones.
    assertSnapshot(next.snapshot, current.snapshot.entries);
    this.#write(next);
    this.#anchors.advance(anchorOf(next));
    // The next `load` finds this text and answers with this very envelope, so its entries count as
    // proven in the following `advance`.
    this.#proven = { text: textOf(next), envelope: next };
    return next;
  }

  /**
   * Measures with the largest safe integer as revision, which has 16 digits. Entries that fit here
   * therefore fit at any revision, and a growing number cannot push them over the limit.
   */
  fits(entries: InvocationJournalSnapshot['entries']): boolean {
    const snapshot = snapshotOf(Number.MAX_SAFE_INTEGER, entries);
    const text = textOf({ schemaVersion: SCHEMA_VERSION, kind: KIND, previousMac: NO_CODE, snapshot, mac: NO_CODE });
    return Buffer.byteLength(text) <= this.#needs.maxBytes;
  }

  /**
   * A host whose keyring was lost begins with new secrets, and its old journal proves nothing any more. What it tells of
   * ended with the host that wrote it.
   */
  #putForeignFileAside(): void {
    try {
      this.#read();
    } catch (error) {
      const { path } = this.#needs;
      // The old bytes stay on the disk under a name that carries the time in milliseconds. The
      // path is then free, so `load` finds no file and begins a new journal. If renaming fails,
      // the error leaves `load`.
      renameSync(path, `${path}.unreadable-${Date.now()}`);
      log.warn('a journal of other secrets was put aside: %s', errorMessageOf(error));
    }
  }

  /**
   * A crash after the file was written leaves revision 0 with no anchor or with the checkpoint
   * alone. `load` recognises both and writes the anchors again.
   */
  #begin(): JournalEnvelope {
    const first = this.#sealed(this.#genesisRoot, 0, {});
    this.#write(first);
    this.#anchors.advance(anchorOf(first));
    return first;
  }

  #sealed(previousMac: string, revision: number, entries: InvocationJournalSnapshot['entries']): JournalEnvelope {
    const body = {
      schemaVersion: SCHEMA_VERSION,
      kind: KIND,
      previousMac,
      snapshot: snapshotOf(revision, entries),
    } as const;
    // The MAC covers each member except itself, the previous MAC included, so a link of the chain
    // cannot be exchanged without the key.
    return { ...body, mac: computeLineHmac(this.#key, canonicalStringify(body)) };
  }

  /**
   * The distance between checkpoint and head tells how far the last update came. Checkpoint 4,
   * head 4 and file 5 mean that the anchors are still to be moved; checkpoint 5, head 4 and file 5
   * mean that the head alone is missing. Where all three agree, nothing is written.
   */
  #reconcile(envelope: JournalEnvelope, checkpoint: JournalAnchor, head: JournalAnchor): void {
    const { revision } = envelope.snapshot;
    const followsHead = revision === head.generation + 1 && envelope.previousMac === head.journalMac;
    switch (checkpoint.generation - head.generation) {
      case 0:
        if (checkpoint.journalMac !== head.journalMac) {
          throw new Error('invocation journal checkpoint/head root mismatch');
        }
        // With both anchors at 4, a file at revision 3 is an older copy, even though its own MAC
        // is correct.
        if (revision < head.generation) throw new Error('invocation journal rollback detected');
        if (revision === head.generation) {
          if (envelope.mac === head.journalMac) return;
          throw new Error('invocation journal/checkpoint root mismatch');
        }
        if (!followsHead) throw new Error('invocation journal is not anchored to its checkpoint');
        this.#write(envelope); // its name may not have reached the disk yet
        return this.#anchors.advance(anchorOf(envelope));
      case 1:
        if (!followsHead || !isAnchorOf(checkpoint, envelope)) {
          throw new Error('invocation journal checkpoint is not anchored to its head');
        }
        this.#write(envelope);
        // The checkpoint already names this revision, so the head is all that has to follow.
        return this.#anchors.advanceHead(checkpoint);
      // Differences below 0 or above 1 end here: checkpoint 3 with head 5, or checkpoint 7 with
      // head 5. An update moves the checkpoint first and by one step, so it leaves neither behind.
      default:
        throw new Error(
          checkpoint.generation < head.generation
            ? 'invocation journal head is ahead of available checkpoint'
            : 'invocation journal checkpoint is too far ahead of its head',
        );
    }
  }

  /**
   * Null means that there is no file. Any other defect is thrown, and `load` decides by the
   * anchors what follows from it.
   */
  #read(): JournalEnvelope | null {
    const text = readStableRegularFileUtf8(this.#needs.path, this.#needs.maxBytes, 'invocation journal');
    if (text === null) return null;
    if (text === this.#proven?.text) return this.#proven.envelope;
    let envelope: unknown;
    try {
      envelope = JSON.parse(text);
    } catch (error) {
      throw new Error('invocation journal JSON is corrupt', { cause: error });
    }
    if (!isRecord(envelope)) throw new Error('invocation journal envelope must be an object');
    if (!isEnvelope(envelope)) throw new Error('invocation journal envelope is invalid');
    assertSnapshot(envelope.snapshot);
    const { mac, ...body } = envelope;
    if (!verifyLineHmac(this.#key, canonicalStringify(body), mac)) throw new Error('invocation journal HMAC mismatch');
    if (textOf(envelope) !== text) throw new Error('invocation journal encoding is not canonical');
    // Remembered only after the shape, the entries, the MAC and the spelling have passed, because
    // a later match skips them all.
    this.#proven = { text, envelope };
    return envelope;
  }

  #write(envelope: JournalEnvelope): void {
    const { path, maxBytes, write } = this.#needs;
    const text = textOf(envelope);
    // Counted in bytes, since a character may take several. Reading is given the same limit, so a
    // larger text could not be loaded again.
    if (Buffer.byteLength(text) > maxBytes) throw new Error('invocation journal size limit exceeded');
    try {
      write(path, text, OWNER_ONLY_FILE);
    } catch (error) {
      // An error may arrive although the new text is already in place. If the file holds exactly
      // that text, it is written once more, and an error of this second attempt is passed on.
      // Otherwise the first error is thrown.
      if (!isCommittedWriteError(error) || !this.#holds(text)) throw error;
      write(path, text, OWNER_ONLY_FILE);
    }
  }

  #holds(text: string): boolean {
    try {
      const envelope = this.#read();
      return envelope !== null && textOf(envelope) === text;
    } catch {
      // A file that cannot be read counts as not holding the text, so `#write` reports its own
      // error and not this one.
      return false;
    }
  }
}

const anchorOf = ({ snapshot, mac }: JournalEnvelope): JournalAnchor => ({
  generation: snapshot.revision,
  journalMac: mac,
});

const isAnchorOf = (anchor: JournalAnchor, { snapshot, mac }: JournalEnvelope): boolean =>
  anchor.generation === snapshot.revision && anchor.journalMac === mac;

const snapshotOf = (revision: number, entries: InvocationJournalSnapshot['entries']): InvocationJournalSnapshot => ({
  schemaVersion: SNAPSHOT_SCHEMA_VERSION,
  revision,
  entries,
});

/**
 * The final newline belongs to the text that `#read` compares, so a file without it is refused.
 */
const textOf = (envelope: JournalEnvelope): string => `${canonicalStringify(envelope)}\n`;

/**
 * Tests the envelope's own members. The snapshot is still unproven after this, although the type
 * says otherwise, so `assertSnapshot` has to follow.
 */
const isEnvelope = (value: Record<string, unknown>): value is Record<string, unknown> & JournalEnvelope =>
  hasExactKeys(value, ['schemaVersion', 'kind', 'previousMac', 'snapshot', 'mac']) &&
  value['schemaVersion'] === SCHEMA_VERSION &&
  value['kind'] === KIND &&
  isDigest(value['previousMac']) &&
  isDigest(value['mac']);
