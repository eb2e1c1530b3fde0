import { closeSync, constants, fchmodSync, fstatSync, lstatSync, openSync, type BigIntStats } from 'node:fs';
import { isCommittedWriteError, OWNER_ONLY_FILE, writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { fileIdentityKey, sameFileIdentity } from '../files/file-identity.ts';
import { withFileLock } from '../files/file-lock.ts';
import { configurationFilePath } from '../home/configuration/configuration-directory.ts';
import { readProtectedConfigurationFile, withOwnerMutation } from '../home/protected-read.ts';
import { createLogger } from '../logging/logger.ts';
import { SecretDocumentValidationError } from './secret-encryption.ts';

// How the store of secrets touches the disk. Each step can be replaced, so that a test can fail it.
export const MAX_DOCUMENT_BYTES = 4 * 1024 * 1024;

const PERMISSION_BITS = 0o7777n;

export type CommitWarning = 'atomic-directory-sync-unconfirmed' | 'lock-release-failed-after-commit';

export interface SecretDocumentRuntime {
  /** Where the document lies now: the home may have moved it into its configuration folder. */
  locate(path: string): string;
  /** Nothing when there is no file. */
  read(path: string): string | undefined;
  /** Runs a change of the document's folder in a way that later reads still trust the folder. */
  guard<T>(path: string, action: () => Promise<T>): Promise<T>;
  /** Answers whether the mode had to be changed. */
  repairMode(path: string): boolean;
  writeAtomic(path: string, text: string): void;
  lock<T>(anchor: string, action: () => Promise<T>): Promise<T>;
  warn(warning: { error: unknown; path: string; reason: CommitWarning }): void;
}

const log = createLogger('secret-document-store');

const WARNINGS: Readonly<Record<CommitWarning, string>> = {
  'atomic-directory-sync-unconfirmed':
    'secret document rename committed; exact bytes verified after parent directory sync failure',
  'lock-release-failed-after-commit':
    'secret document commit completed but lock release failed; exact bytes verified and stale-lock recovery may be required',
};

export const defaultRuntime: SecretDocumentRuntime = {
  locate: configurationFilePath,
  read: readProtectedText,
  guard: withOwnerMutation,
  repairMode,
  writeAtomic: (path, text) => void writeUtf8FileAtomicSync(path, text, OWNER_ONLY_FILE),
  lock: withFileLock,
  warn: (warning) => log.warn(warning, WARNINGS[warning.reason]),
};

function readProtectedText(path: string): string | undefined {
  const bytes = readProtectedConfigurationFile(path);
  if (bytes === undefined) return undefined;
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new SecretDocumentValidationError('Secret document is not valid UTF-8');
  }
}

/** Changes with every replacement and every write of the file; nothing when there is none. */
export function fileStamp(path: string): string | undefined {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!status) return undefined;
  if (!status.isFile() || status.size > MAX_DOCUMENT_BYTES) {
    throw new SecretDocumentValidationError('Secret document must be a bounded regular file');
  }
  return [fileIdentityKey(status), status.size, status.mtimeNs, status.ctimeNs].join(':');
}

/** A write that landed, but whose folder could not be flushed, counts when the bytes can be read back. */
export function commitText(runtime: SecretDocumentRuntime, path: string, text: string): void {
  try {
    runtime.writeAtomic(path, text);
  } catch (error) {
    if (!isCommittedWriteError(error) || runtime.read(path) !== text) throw error;
    runtime.warn({ error, path, reason: 'atomic-directory-sync-unconfirmed' });
  }
}

function repairMode(path: string): boolean {
  if (process.platform === 'win32') return false;
  try {
    return setOwnerOnly(path);
  } catch (error) {
    if (error instanceof SecretDocumentValidationError) throw error;
    throw new SecretDocumentValidationError('Secret document mode could not be repaired', { cause: error });
  }
}

function setOwnerOnly(path: string): boolean {
  const before = lstatSync(path, { bigint: true });
  if (!before.isFile()) throw new SecretDocumentValidationError('Secret document must be a regular file');
  const descriptor = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    assertSameFile(before, opened);
    const isOpen = (opened.mode & PERMISSION_BITS) !== BigInt(OWNER_ONLY_FILE);
    if (isOpen) fchmodSync(descriptor, OWNER_ONLY_FILE);
    assertSameFile(opened, lstatSync(path, { bigint: true }));
    return isOpen;
  } finally {
    closeSync(descriptor);
  }
}

function assertSameFile(a: BigIntStats, b: BigIntStats): void {
  if (b.isFile() && sameFileIdentity(a, b) && a.size === b.size) return;
  throw new SecretDocumentValidationError('Secret document changed during mode repair');
}
