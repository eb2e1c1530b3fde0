import { existsSync } from 'node:fs';
import { CodedError } from '../../../shared/coded-error.ts';
import { OWNER_ONLY_FILE, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { createLogger } from '../../logging/logger.ts';
import { readTrustedConfigEntry, readTrustedConfigFile, stateOfHome } from './config-trust.ts';
import { digestOf, MAX_FILE_BYTES, readConfigContent, tooLarge } from './config-trust-content.ts';
import { classifyConfigPath, isSameInnerPath, type ConfigTrustPlace } from './config-trust-items.ts';
import { saveConfigTrustManifest } from './config-trust-manifest.ts';
import { digestOnDisk, type ConfigTrustState } from './config-trust-state.ts';
import { QorHomeConfigurationRefusedWriteError } from '../home-errors.ts';
import { isQorHomeConfigurationAuthorityAbsent } from '../host-instance-lock.ts';

// What Qor writes itself is trusted from the moment it is there, also when the process ends in the middle of it. What
// waits for the user's review is never overwritten.
const log = createLogger('config-trust');

export interface ConfigWriteHandle {
  readonly state: ConfigTrustState;
  readonly key: string;
  readonly kind: 'file' | 'entry';
  /** The item's path below the home. */
  readonly name: string;
}

/** Refuses to touch what waits for the user's review. Nothing for a path that has no record of its own. */
export function assertConfigWriteTrusted(path: string, writer: string): ConfigWriteHandle | undefined {
  const state = stateOfHome();
  const place = classifyConfigPath(state.home, path);
  if (!place) return undefined;
  if (place.kind !== 'inside') return admitWrite(state, place, path, writer);
  if (state.unavailable) throw new QorHomeConfigurationRefusedWriteError(path, writer, state.unavailable);
  return undefined;
}

function admitWrite(state: ConfigTrustState, place: ConfigTrustPlace, path: string, writer: string): ConfigWriteHandle {
  if (isQorHomeConfigurationAuthorityAbsent()) {
    throw new CodedError('host-already-running', `Qor did not ${writer}: another Qor works on this folder`);
  }
  const kind = place.kind === 'file' ? 'file' : 'entry';
  const segments = kind === 'file' ? place.segments : place.segments.slice(0, 2);
  const current = kind === 'file' ? readTrustedConfigFile(path) : readTrustedConfigEntry(entryOf(place, path));
  const refusal = state.unavailable ?? (current.status === 'untrusted' ? 'pending' : undefined);
  if (refusal) throw new QorHomeConfigurationRefusedWriteError(path, writer, refusal);
  return { state, key: place.key, kind, name: segments.join('/') };
}

const entryOf = (place: ConfigTrustPlace, path: string): string => (place.kind === 'inside' ? place.entry : path);

export interface ConfigWriteRecord {
  committed(): void;
  failed(): void;
}

let openBatches = 0;
const unsaved = new Set<ConfigTrustState>();

/**
 * Announces a write before it happens, so that it still counts as Qor's own when the process ends in its middle. Call
 * one of the answered operations when it is over. Writes of one item must not overlap.
 */
export function recordConfigTrustWrite(handle: ConfigWriteHandle, digest: string): ConfigWriteRecord {
  const { state, key } = handle;
  if (state.writing.has(key)) throw new Error(`config trust: ${key} is being written already`);
  const before = state.manifest.entries.get(key);
  state.manifest.entries.set(key, { ...before, pendingWrite: digest });
  try {
    saveConfigTrustManifest(state.home, state.manifest);
  } catch (error) {
    setOrDelete(state, key, before?.current);
    throw error;
  }
  state.writing.add(key);
  const settle = (hasLanded: boolean): void => {
    state.writing.delete(key);
    setOrDelete(state, key, hasLanded ? digest : state.manifest.entries.get(key)?.current);
    if (openBatches > 0) unsaved.add(state);
    else saveLater(state);
  };
  return {
    committed: () => settle(true),
    // The file may be in place all the same, when only a later step went wrong.
    failed: () => settle(digestOnDisk(state.home, handle) === digest),
  };
}

function setOrDelete({ manifest }: ConfigTrustState, key: string, current: string | undefined): void {
  if (current) manifest.entries.set(key, { current });
  else manifest.entries.delete(key);
}

/** The announcement is on the disk: the next start, or the next save, finds out the same. */
function saveLater(state: ConfigTrustState): void {
  try {
    saveConfigTrustManifest(state.home, state.manifest);
  } catch (error) {
    log.warn({ err: error }, 'the record of trusted content was not saved and is tried again with the next change');
  }
}

/** Many writes in a row, and one save at their end. */
export function batchConfigTrustWrites<T>(work: () => T): T {
  openBatches += 1;
  try {
    return work();
  } finally {
    openBatches -= 1;
    if (openBatches === 0) {
      for (const state of unsaved) saveLater(state);
      unsaved.clear();
    }
  }
}

/** For writers with a way of their own to write these very bytes. An `action` that answers false has written nothing. */
export function runTrustedConfigWrite<T>(path: string, writer: string, bytes: Uint8Array, action: () => T): T {
  const state = stateOfHome();
  const place = classifyConfigPath(state.home, path);
  if (!place) return action();
  if (bytes.byteLength > MAX_FILE_BYTES) throw tooLarge(path); // it could not be read again
  const handle = admitWrite(state, place, path, writer);
  const record = recordConfigTrustWrite(handle, digestAfter(state, place, bytes));
  let result: T;
  try {
    result = action();
  } catch (error) {
    record.failed();
    throw error;
  }
  if (result === false) record.failed();
  else record.committed();
  return result;
}

/** A file within a folder changes the digest of the whole folder. */
function digestAfter(state: ConfigTrustState, place: ConfigTrustPlace, bytes: Uint8Array): string {
  if (place.kind !== 'inside') return digestOf(place.kind, bytes);
  const present = readConfigContent(state.home, place.segments.slice(0, 2), 'entry');
  const files = new Map<string, Uint8Array>(present.kind === 'tree' ? present.files : []);
  const name = [...files.keys()].find((known) => isSameInnerPath(known, place.inner)) ?? place.inner;
  return digestOf('entry', files.set(name, bytes));
}

/**
 * The one way to write a file that must be trusted. Hold the file's lock around the reading before it and this call.
 * Answers false when `shouldCommit` declined.
 */
export function writeTrustedConfigFile(
  path: string,
  writer: string,
  text: string,
  { shouldCommit }: { shouldCommit?: () => boolean } = {},
): boolean {
  return runTrustedConfigWrite(path, writer, Buffer.from(text), () =>
    writeUtf8FileAtomicSync(path, text, shouldCommit, OWNER_ONLY_FILE),
  );
}

/** After an item was deleted: the same content planted later must not count. */
export function forgetTrustedConfigItem(path: string): void {
  const state = stateOfHome();
  const place = classifyConfigPath(state.home, path);
  if (!place || place.kind === 'inside' || state.unavailable || existsSync(path)) return;
  if (state.manifest.entries.delete(place.key)) saveLater(state);
}
