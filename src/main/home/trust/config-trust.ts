/*
 * Hands out configuration bytes together with a verdict, and leaves it to the reader what to do
 * with untrusted ones. A path is classified first: a known file is judged by its own digest, a
 * file within an entry by the digest of the whole entry, and other paths are read plainly and
 * count unless they lie in a refused home. One state per process backs all of this; it is booted
 * on first use or when the home changes, and each boot fires the change event.
 */
import { lstatSync, readFileSync } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import type { HomeTrustReason } from '../../../contract/types/permissions.ts';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { Emitter } from '../../../shared/event.ts';
import { sha256Hex } from '../../files/digest.ts';
import { digestOf, readConfigContent, standsForNothing } from './config-trust-content.ts';
import { classifyConfigPath, isSameInnerPath, type ConfigTrustPlace } from './config-trust-items.ts';
import type { ConfigTrustManifest } from './config-trust-manifest.ts';
import {
  bootConfigTrustState,
  decideConfigTrust,
  digestOfContent,
  type ConfigTrustState,
} from './config-trust-state.ts';
import type { QorHomeRefusal } from '../home-errors.ts';
import { isInRefusedQorHome } from '../home-refusal.ts';
import { isMissing, isNotAFolder } from '../pinned-folder.ts';
import { qorHome } from '../qor-home.ts';

// Permission rules, servers to start, skills and their kin count only when Qor itself wrote them or the user approved
// them. Their readers ask here for the bytes; their writers write through `config-trust-write.ts`.
export type TrustedConfigFile =
  | { readonly status: 'trusted'; readonly bytes: Buffer }
  | { readonly status: 'untrusted'; readonly bytes: Buffer; readonly reason: HomeTrustReason }
  | { readonly status: 'absent' };

/**
 * Untrusted answers carry content too, so check `status` before using it. An untrusted tree
 * without files can also mean that nothing could be read.
 */
export type TrustedConfigEntry =
  | { readonly status: 'trusted'; readonly kind: 'file'; readonly bytes: Buffer }
  | { readonly status: 'trusted'; readonly kind: 'tree'; readonly files: ReadonlyMap<string, Buffer> }
  | { readonly status: 'untrusted'; readonly kind: 'file'; readonly bytes: Buffer; readonly reason: HomeTrustReason }
  | {
      readonly status: 'untrusted';
      readonly kind: 'tree';
      readonly files: ReadonlyMap<string, Buffer>;
      readonly reason: HomeTrustReason;
    }
  | { readonly status: 'absent' };

export type ConfigTrustBoot =
  | { readonly pending: true; readonly unavailable: QorHomeRefusal }
  | { readonly pending: boolean; readonly state: ConfigTrustManifest['state'] };

const NOTHING = Buffer.alloc(0);

/**
 * Each boot puts a new object here. A write handle taken earlier keeps pointing at the state it
 * was made from.
 */
let trust: ConfigTrustState | undefined;
const changes = new Emitter<void>();

/** What counts may be different now: at the start, and after each decision of the user. */
export const onConfigTrustChanged = changes.event;
/**
 * Only fires the event. The caller must have changed the state before, or listeners will read the
 * old verdicts.
 */
export const announceConfigTrustChange = (): void => changes.fire();

/** Once per start, before anything reads what it covers. */
export function initializeConfigTrust(home: string = qorHome()): ConfigTrustBoot {
  // Assigned before the event fires, because a listener that reads at once would otherwise find no
  // state for this home and start another boot.
  trust = bootConfigTrustState(resolve(home));
  changes.fire();
  const { unavailable, pendingAtBoot, manifest } = trust;
  return unavailable ? { pending: true, unavailable } : { pending: pendingAtBoot, state: manifest.state };
}

/** Absent until the start has looked at the home. */
export const configTrustState = (): ConfigTrustState | undefined => trust;

export function stateOfHome(): ConfigTrustState {
  // Before the first boot the left side is undefined and differs from any path, so a reader that
  // comes early triggers the boot itself.
  if (trust?.home !== resolve(qorHome())) initializeConfigTrust();
  return trust!;
}

export function readTrustedConfigFile(path: string): TrustedConfigFile {
  const state = stateOfHome();
  const place = classifyConfigPath(state.home, path);
  if (!place) return readPlainFile(path);
  if (place.kind !== 'file') return readThroughEntry(path, place);
  const content = readConfigContent(state.home, place.segments, 'file');
  if (content.kind === 'absent') return { status: 'absent' };
  if (content.kind !== 'file') return { status: 'untrusted', bytes: NOTHING, reason: 'link' };
  const { bytes, owners } = content;
  // Asked before the digest is judged: an empty file, as taking a lock leaves it, reads as absent
  // and not as 'new'.
  if (standsForNothing(bytes)) return { status: 'absent' };
  // The digest is taken from the same buffer that is returned, so the file cannot change between
  // the check and the use.
  const reason = decideConfigTrust(state, place.key, digestOf('file', bytes), owners);
  return reason ? { status: 'untrusted', bytes, reason } : { status: 'trusted', bytes };
}

function readPlainFile(path: string): TrustedConfigFile {
  try {
    const bytes = readFileSync(path);
    return isInRefusedQorHome(path)
      ? { status: 'untrusted', bytes, reason: 'home-refused' }
      : { status: 'trusted', bytes };
  } catch (error) {
    // A missing file or a parent that is no folder means absent. Other failures go to the caller
    // and are not passed off as a missing file.
    if (isMissing(error) || isNotAFolder(error)) return { status: 'absent' };
    throw error;
  }
}

/**
 * Reads the whole entry even for one file of it, because a changed neighbour must make this file
 * untrusted as well.
 */
function readThroughEntry(path: string, place: ConfigTrustPlace): TrustedConfigFile {
  const isInside = place.kind === 'inside';
  const entry = readTrustedConfigEntry(isInside ? place.entry : path);
  if (entry.status === 'absent') return entry;
  let bytes: Buffer | undefined;
  // A path that leads into something which is itself a file, such as skills/x/SKILL.md where
  // skills/x is a file, finds no bytes.
  if (entry.kind === 'file') bytes = isInside ? undefined : entry.bytes;
  else if (isInside) bytes = [...entry.files].find(([name]) => isSameInnerPath(name, place.inner))?.[1];
  // While the entry waits, even a name it lacks is answered as untrusted with empty bytes. Absent
  // is said only of an entry that is trusted or missing itself.
  if (entry.status === 'untrusted') return { status: 'untrusted', bytes: bytes ?? NOTHING, reason: entry.reason };
  return bytes ? { status: 'trusted', bytes } : { status: 'absent' };
}

/** A skill or an agent profile as a whole: a file or a folder with all that is in it. */
export function readTrustedConfigEntry(path: string): TrustedConfigEntry {
  const state = stateOfHome();
  const place = classifyConfigPath(state.home, path);
  if (place?.kind !== 'entry') return readPlainEntry(path);
  const content = readConfigContent(state.home, place.segments, 'entry');
  if (content.kind === 'absent') return { status: 'absent' };
  if (content.kind === 'link' || content.kind === 'unreadable') {
    // The empty tree merely gives the answer a shape. The reason tells that the content was not
    // read.
    return { status: 'untrusted', kind: 'tree', files: new Map(), reason: content.kind };
  }
  const reason = decideConfigTrust(state, place.key, digestOfContent('entry', content), content.owners);
  const shown =
    content.kind === 'file'
      ? { kind: content.kind, bytes: content.bytes }
      : { kind: content.kind, files: content.files };
  return reason ? { ...shown, status: 'untrusted', reason } : { ...shown, status: 'trusted' };
}

function readPlainEntry(path: string): TrustedConfigEntry {
  if (isInRefusedQorHome(path)) return { status: 'untrusted', kind: 'tree', files: new Map(), reason: 'home-refused' };
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return { status: 'absent' };
  if (!status.isDirectory()) return { status: 'trusted', kind: 'file', bytes: readFileSync(path) };
  return {
    status: 'trusted',
    kind: 'tree',
    // Each access reads the folder anew, so keep the result when it is needed twice. A folder that
    // is no longer one by then gives an empty map.
    get files() {
      const content = readConfigContent(dirname(path), [basename(path)], 'entry'); // it may be large: only when asked
      return content.kind === 'tree' ? content.files : new Map<string, Buffer>();
    },
  };
}

export interface ConfigFileVersion {
  readonly digest: string;
  /** Of what the file says, however it is laid out. */
  readonly contentsDigest: string;
  /**
   * Also true for an absent file and for a given text.
   */
  readonly isTrusted: boolean;
}

/** What is in the file now, or would be with the given text: two equal versions need no new reading. */
export function configFileVersion(path: string, text?: string): ConfigFileVersion {
  // A given text is not compared with any record: it stands for what the file would hold after a
  // write.
  const file: TrustedConfigFile =
    text === undefined ? readTrustedConfigFile(path) : { status: 'trusted', bytes: Buffer.from(text) };
  // An absent file and an empty one therefore have the same version.
  const bytes = file.status === 'absent' ? NOTHING : file.bytes;
  return {
    digest: digestOf('file', bytes),
    contentsDigest: sha256Hex(contentsOf(bytes)),
    isTrusted: file.status !== 'untrusted',
  };
}

/**
 * `{"a":1,"b":2}` and `{ "b": 2, "a": 1 }` come out the same. Blank text counts as JSON null, and
 * text that does not parse stands for itself, so any edit to it shows.
 */
function contentsOf(bytes: Buffer): string {
  const text = bytes.toString('utf8');
  if (text.trim() === '') return 'null';
  try {
    return canonicalStringify(JSON.parse(text));
  } catch {
    return text;
  }
}
