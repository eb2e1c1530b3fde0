/*
 * Brings the packaged documents into the home and decides for each one whether to create it, leave
 * it, replace it or lay a marker beside it. One seeding object passes through the steps: it holds
 * the digests offered before, and collects the results and the digests to note. Those are saved
 * once, after the batch of writes. Problems with a single document are logged, and the run goes on
 * with the next.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import {
  isCommittedWriteError,
  OWNER_ONLY_FILE,
  OWNER_ONLY_FOLDER,
  writeUtf8FileAtomicSync,
} from '../../files/atomic-write.ts';
import { sha256Hex } from '../../files/digest.ts';
import { createLogger } from '../../logging/logger.ts';
import { createWholeFileSync } from '../create-whole-file.ts';
import { noteOffered, readOffered, type OfferedDocuments } from './offered-documents.ts';
import { packagedDocumentPath, readReplaceableDigests, REPLACEABLE_AGENTS_DOCS } from './packaged-documents.ts';
import { isMissing } from '../pinned-folder.ts';
import { AGENTS_DOC_NAME, qorHome } from '../qor-home.ts';
import { freeMarkerPath, markersOf } from './upgrade-markers.ts';

// The home starts with documents that come with the application. What the user has edited is never overwritten: a newer
// version is laid beside it. Nothing here can stop the boot.
const log = createLogger('home');

const warn = (problem: string, ...errors: readonly unknown[]): void =>
  log.warn('%s', [`[seed-qor-home-docs] ${problem}`, ...errors.map(errorMessageOf)].join(' '));

export interface SeedResult {
  readonly seeded: string[];
  readonly upgraded: string[];
}

export interface SeedOptions {
  /** With "seed-only" a document is the user's from its first day on. */
  readonly upgradePolicy: 'seed-only' | 'marker';
  /**
   * Without this list no copy is known to be unedited, so a differing one can get a marker but is
   * not replaced.
   */
  readonly replaceableHashesResource?: string;
}

/** Documents can give agents new powers, so the application says which writes are its own. */
export interface DocumentWrites {
  batch<T>(work: () => T): T;
  /**
   * The action does the actual writing. An implementation has to run it and let its errors
   * through, because a normal return is counted as a document written.
   */
  write(path: string, bytes: Uint8Array, action: () => void): void;
}

export function seedQorHomeDocs(writes: DocumentWrites, home: string = qorHome()): SeedResult {
  const result: SeedResult = { seeded: [], upgraded: [] };
  if (!ensureFolder(home, 'failed to ensure home dir:')) return result;
  // The offered digests are a snapshot from the start of the run; new ones gather in offers and do
  // not show up in it.
  const seeding = { home, result, writes, offered: readOffered(home), offers: new Map<string, string>() };
  writes.batch(() => {
    const replaceableHashesResource = REPLACEABLE_AGENTS_DOCS;
    seedHomeDocument(seeding, AGENTS_DOC_NAME, { upgradePolicy: 'marker', replaceableHashesResource });
    seedHomeDocumentFolder(seeding, 'agents', { upgradePolicy: 'seed-only' });
    seedHomeDocumentFolder(seeding, 'skills', { upgradePolicy: 'marker' });
    seedHomeDocumentFolder(seeding, 'prompts', { upgradePolicy: 'marker' });
  });
  // The documents are in place by now, so a failure here costs only the memory of them and the
  // result still stands.
  try {
    noteOffered(home, seeding.offers);
  } catch (error) {
    warn('failed to note what was seeded:', error);
  }
  return result;
}

export interface Seeding {
  readonly home: string;
  readonly result: SeedResult;
  readonly writes: DocumentWrites;
  readonly offered: OfferedDocuments;
  /** What this run has brought, to be noted at its end. */
  readonly offers: Map<string, string>;
}

export function seedHomeDocumentFolder(seeding: Seeding, name: string, options: SeedOptions): void {
  let entries: string[];
  try {
    entries = readdirSync(packagedDocumentPath(name)).toSorted();
  } catch (error) {
    // An application without this folder is a normal case and gives no warning.
    if (!isMissing(error)) warn(`failed to scan ${name}:`, error);
    return;
  }
  if (!ensureFolder(join(seeding.home, name), `failed to ensure dir ${name}:`)) return;
  for (const entry of entries.filter((file) => file.toLowerCase().endsWith('.md'))) {
    // The slash is used on every system, because this name is also the key under which digests are
    // noted, and settling a marker builds the same form.
    seedHomeDocument(seeding, `${name}/${entry}`, options);
  }
}

function ensureFolder(path: string, problem: string): boolean {
  try {
    // With recursive an existing folder is no error. It also keeps its permissions, as the mode
    // applies only to folders made here.
    mkdirSync(path, { recursive: true, mode: OWNER_ONLY_FOLDER });
    return true;
  } catch (error) {
    warn(problem, error);
    return false;
  }
}

export function seedHomeDocument(seeding: Seeding, name: string, options: SeedOptions): void {
  const packaged = readPackaged(name);
  if (!packaged) return;
  const path = join(seeding.home, name);
  const current = readCurrent(path, name);
  if (current === 'missing') return create(seeding, name, path, packaged);
  // Unreadable, and already warned about. An empty file does not end here: its buffer is truthy,
  // so it counts as a document of the user's.
  if (!current) return;
  if (current.equals(packaged)) {
    const digest = sha256Hex(packaged);
    // A copy that matches but was not noted is noted now, or a later edit would bring the same
    // version back as an upgrade. Skipping known digests leaves offers empty, and then nothing is
    // written.
    if (!seeding.offered.get(name)?.includes(digest)) seeding.offers.set(name, digest);
  } else if (options.upgradePolicy === 'marker') {
    try {
      // Reading the digest list or a marker can throw, and so can writing the new one; caught
      // here, it costs only this document.
      upgrade(seeding, name, { path, current, packaged }, options);
    } catch (error) {
      warn(`failed to compare ${name}:`, error);
    }
  }
}

function readPackaged(name: string): Buffer | undefined {
  try {
    return readFileSync(packagedDocumentPath(name));
  } catch (error) {
    if (isMissing(error)) warn(`packaged ${name} not found — skipping`);
    else warn(`failed to read packaged ${name}:`, error);
    return undefined;
  }
}

function readCurrent(path: string, name: string): Buffer | 'missing' | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if (isMissing(error)) return 'missing';
    warn(`failed to compare ${name}:`, error);
    return undefined;
  }
}

function create({ result, writes, offers }: Seeding, name: string, path: string, packaged: Buffer): void {
  try {
    writes.write(path, packaged, () => createWholeFileSync(path, packaged));
    // Reached only after the write has succeeded, so a failed document is neither noted nor
    // reported as seeded.
    offers.set(name, sha256Hex(packaged));
    result.seeded.push(name);
  } catch (error) {
    // The file appeared after it was found missing. It is kept, and the next run compares it like
    // any other.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') warn(`failed to seed ${name}:`, error);
  }
}

interface Upgrade {
  readonly path: string;
  readonly current: Buffer;
  readonly packaged: Buffer;
}

function upgrade(
  { result, writes, offered, offers }: Seeding,
  name: string,
  { path, current, packaged }: Upgrade,
  { replaceableHashesResource }: SeedOptions,
): void {
  const replaceable = replaceableHashesResource ? readReplaceableDigests(replaceableHashesResource) : new Set<string>();
  const digest = sha256Hex(packaged);
  const currentDigest = sha256Hex(current);
  // The digest is that of the bytes read earlier, and the replacement checks it again. If it
  // fails, the new version is laid beside the copy instead.
  if (replaceable.has(currentDigest) && replaceKnownPackagedCopy(path, packaged, currentDigest)) {
    offers.set(name, digest);
    result.upgraded.push(name);
    return;
  }
  // Listed before the new marker exists, so the clean-up at the end cannot remove the one just
  // written.
  const earlier = markersOf(path);
  // Either the user has had or declined this version, or it is still waiting in a marker.
  if (offered.get(name)?.includes(digest) || earlier.some((marker) => readFileSync(marker).equals(packaged))) return;
  // The first marker is AGENTS.md.new; while that name is taken, the next one gets the time added.
  const marker = freeMarkerPath(path, earlier);
  // The digest is not noted yet, since that happens when the user settles the marker. If the
  // marker is merely deleted, a later run lays it out again.
  writes.write(marker, packaged, () => createWholeFileSync(marker, packaged));
  result.upgraded.push(name);
  // Of several versions that wait for a decision only the newest is worth one.
  for (const old of earlier) if (replaceable.has(sha256Hex(readFileSync(old)))) rmSync(old);
}

/** False when the user has edited the copy in the meantime. */
export function replaceKnownPackagedCopy(path: string, packaged: Buffer, digest: string): boolean {
  try {
    // Hashes the file anew at each call, so an edit made since the comparison is noticed.
    const isStillKnown = () => sha256Hex(readFileSync(path)) === digest;
    return writeUtf8FileAtomicSync(path, packaged.toString('utf8'), isStillKnown, OWNER_ONLY_FILE);
  } catch (error) {
    // After a committed write the new text is already in place, so the answer has to be true. With
    // false the caller would go on to lay a marker beside a copy that is up to date.
    if (!isCommittedWriteError(error)) {
      warn('failed to replace known packaged copy:', error);
      return false;
    }
    warn('packaged copy replaced, but parent directory durability sync failed:', error);
    return true;
  }
}
