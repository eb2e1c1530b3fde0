import type { QorHomePrivacyResult } from './privacy-result.ts';

// Windows has no owner and mode bits: who may open the home is read from access lists, and a file is known by its
// volume and index. Everything that the home asks of that system goes through this one interface.

export interface WindowsAccessEntry {
  readonly type: number;
  readonly flags: number;
  readonly mask: number;
  readonly sid: string | null;
  readonly account?: string;
}

export interface WindowsAccessList {
  readonly owner: string;
  readonly group?: string;
  readonly protected: boolean;
  readonly nullDacl: boolean;
  readonly aces: readonly WindowsAccessEntry[];
}

// Numbers that may exceed what JSON numbers hold are texts: "0x" and hexadecimal digits.
export interface WindowsPathFacts {
  readonly exists: boolean | null;
  readonly directory?: boolean;
  readonly attributes?: number;
  readonly reparseTag?: number;
  readonly changeTime?: string | null;
  readonly volumeSerialNumber?: string;
  readonly fileIndex?: string;
  readonly volumeSerial?: string;
  readonly fileId?: string;
  readonly fileSystemName?: string;
  readonly ancestors?: readonly WindowsPathFacts[];
  readonly currentUserSid?: string;
  readonly elevated?: boolean;
  readonly dacl?: WindowsAccessList | null;
  readonly contentHex?: string;
}

export interface PinnedEntry {
  readonly path: string;
  readonly facts: WindowsPathFacts;
  readonly changeTimeRequired: boolean;
}

// Open handles prove that the paths still lead to the objects that were judged.
export interface PinnedHandles {
  readonly descriptors: readonly number[];
  matches(): boolean;
  close(): void;
}

export type ConfigurationCheck = boolean | 'boundary';

export interface ConfigurationCommit {
  readonly names: readonly string[];
  readonly contents: readonly string[];
  readonly manifest: string;
}

export interface WindowsHomeBackend {
  /** Makes a missing home that only the user can open, and proves it; throws otherwise. */
  createHome(home: string): void;
  ensurePrivate(home: string): QorHomePrivacyResult;
  isRootSafe(home: string): boolean;
  /** Whether a folder is there, is no link, and lets in nobody but the user. */
  isOwnerOnlyFolder(path: string): boolean;

  /** Which folder holds the configuration files: the given one once it is committed, else the home. */
  configurationDirectory(home: string, directory: string): string;
  verifyConfiguration(home: string, check: ConfigurationCheck): boolean;
  commitConfiguration(home: string, commit: ConfigurationCommit): readonly string[];
  cleanupConfiguration(home: string, names: readonly string[]): readonly string[];
  acknowledgeRepair(home: string, folder: string): void;
  /** Deletes what the segments lead to below the anchor. No link is followed, on the way or in it. */
  removeItem(anchor: string, segments: readonly string[]): void;

  readFacts(paths: readonly string[]): readonly WindowsPathFacts[];
  readAccessFacts(paths: readonly string[]): readonly WindowsPathFacts[];
  openPinned(entries: readonly PinnedEntry[]): { readonly handles?: PinnedHandles; readonly fileOpened: boolean };
  /** Neither the path nor a folder above it is a link. */
  isFreeOfLinks(facts: WindowsPathFacts): boolean;
  isSafeRoot(facts: WindowsPathFacts): boolean;
  isProtectedOwnerOnly(facts: WindowsPathFacts): boolean;
  objectKey(facts: WindowsPathFacts): string;
}

let backend: WindowsHomeBackend | undefined;

export function setWindowsHomeBackend(value: WindowsHomeBackend | undefined): void {
  backend = value;
}

/** Absent on every other system: who asks takes the way of owners and modes then. */
export function windowsHomeBackend(): WindowsHomeBackend | undefined {
  if (!backend && process.platform === 'win32') throw new Error('The home was used before its Windows checks were set');
  return backend;
}
