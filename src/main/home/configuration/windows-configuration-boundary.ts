/*
 * Judges whether the folders around a configuration file are private on Windows, and keeps each
 * usable judgement in a module-wide map by path. A resolve first asks the backend to pin the
 * remembered folders and file. If that gives no handles, the access facts are read afresh, held
 * against the old record, checked, and the folders read once more before the record is stored. A
 * change of our own is bracketed by the folder guard: call it before the change and its returned
 * function after, so that the records take over the new change times. What cannot be verified ends
 * in a thrown error.
 */
import { dirname, join, resolve } from 'node:path';
import { configurationHomeForFile } from './configuration-directory.ts';
import { isQorHomeConfigurationRefused } from '../home-refusal.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY } from '../qor-home.ts';
import type { PinnedEntry, PinnedHandles, WindowsHomeBackend, WindowsPathFacts } from '../windows-backend.ts';

// On Windows a file is as private as the folders around it. Judging them starts another program, so a judgement is kept
// for as long as the folders are the same objects, and their access lists cannot have changed without a new change time.
// None of this has run on Windows yet: its tests use facts made from other systems' files.

const EPOCH_IN_FILETIME = 116_444_736_000_000_000n; // 1970 in steps of 100 ns since 1601

/**
 * The two lists differ in length on purpose: change times cover just the root and a protected
 * folder, so their count marks where the ancestors begin. A protected folder with three ancestors
 * gives five objects and two change times.
 */
interface Identity {
  // The root, the folder when it is protected, then every folder above the root.
  readonly objects: readonly string[];
  readonly changeTimes: readonly string[];
  /**
   * False when an own folder has no change time or a zero one. A later change could then go
   * unnoticed, so such a record is not stored.
   */
  readonly cacheable: boolean;
}

type FolderFacts = readonly [root: WindowsPathFacts, directory: WindowsPathFacts];

export interface ConfigurationBoundaryRecord {
  readonly path: string;
  readonly root: string;
  readonly directory: string;
  readonly isDirectoryProtected: boolean;
  readonly isRootChecked: boolean;
  // The access list that was judged; nothing where none had to be.
  readonly judged: readonly [root: string | undefined, directory: string | undefined];
  /**
   * These three are replaced in place once a change has been accepted, so whoever holds the record
   * sees the newer facts.
   */
  file: WindowsPathFacts;
  folders: FolderFacts;
  identity: Identity;
}

/**
 * Filled in for the caller: it is set to true when the file could be opened, and is not reset
 * here.
 */
export interface ReadState {
  present: boolean;
}

const boundaries = new Map<string, ConfigurationBoundaryRecord>();

export const isBoundaryKnown = (path: string): boolean => boundaries.has(keyOf(path));

export const dropBoundary = (path: string): void => void boundaries.delete(keyOf(path));

/**
 * The type is tested first because BigInt throws on undefined.
 */
export function hasUsableChangeTime({ changeTime }: WindowsPathFacts): boolean {
  return typeof changeTime === 'string' && BigInt(changeTime) !== 0n;
}

/**
 * Both sides are brought to 100 ns steps since 1970. A change time of 116444736000000010 leaves
 * 10, which equals any ctimeNs from 1000 to 1099, as the division drops the rest.
 */
export const isSameChangeTime = (facts: WindowsPathFacts, status: { ctimeNs: bigint }): boolean =>
  hasUsableChangeTime(facts) && BigInt(facts.changeTime!) - EPOCH_IN_FILETIME === status.ctimeNs / 100n;

export function resolveConfigurationBoundary(
  windows: WindowsHomeBackend,
  file: string,
  state: ReadState,
): { readonly boundary: ConfigurationBoundaryRecord; readonly handles?: PinnedHandles } {
  const path = resolve(file);
  const known = boundaries.get(keyOf(path));
  if (known) {
    const { handles, fileOpened } = windows.openPinned(evidenceOf(known));
    // Noted before the handles are looked at, so an opened file counts as present even when
    // pinning failed and the folders are judged again.
    if (fileOpened) state.present = true;
    if (handles) return { boundary: known, handles };
  }
  // The old record goes along for the comparison of ancestors. A fresh judgement comes back
  // without handles.
  const boundary = judge(windows, path, known);
  if (boundary.identity.cacheable) boundaries.set(keyOf(path), boundary);
  return { boundary };
}

function evidenceOf({
  path,
  root,
  directory,
  isDirectoryProtected,
  folders,
  file,
  judged,
}: ConfigurationBoundaryRecord) {
  // A folder's change time matters just where its access list was judged; the file's is required
  // in either case.
  const entries: PinnedEntry[] = [{ path: root, facts: folders[0], changeTimeRequired: judged[0] !== undefined }];
  if (isDirectoryProtected) {
    entries.push({ path: directory, facts: folders[1], changeTimeRequired: judged[1] !== undefined });
  }
  return [...entries, { path, facts: file, changeTimeRequired: true }];
}

function judge(windows: WindowsHomeBackend, path: string, known: ConfigurationBoundaryRecord | undefined) {
  const home = configurationHomeForFile(path);
  const directory = dirname(path);
  // Outside a known home the file's own folder stands in as root, and its access list is then not
  // judged as a root.
  const root = home ?? directory;
  const isRootChecked = home !== undefined && !isQorHomeConfigurationRefused(home);
  const isDirectoryProtected = keyOf(directory) === keyOf(join(root, QOR_HOME_CONFIGURATION_DIRECTORY));
  const [rootFacts, directoryFacts, file] = windows.readAccessFacts([root, directory, path]) as [
    WindowsPathFacts,
    WindowsPathFacts,
    WindowsPathFacts,
  ];
  const folders = [rootFacts, directoryFacts] as const;
  const identity = configurationBoundaryIdentity(windows, isDirectoryProtected, folders);
  // Only the folders above the root must be the same as before; the root and a protected folder
  // may be new, since they are judged again below. This throws before the old record is dropped,
  // so the next resolve is compared with it too.
  if (known && !isSameList(foldersAbove(known.identity), foldersAbove(identity))) {
    throw new Error('Configuration path ancestry changed');
  }
  // Dropped ahead of the checks, so that a failed one leaves no earlier judgement to fall back on.
  dropBoundary(path);
  if (isRootChecked && !windows.isSafeRoot(rootFacts)) {
    throw new Error('Configuration home protection is unverified');
  }
  if (isDirectoryProtected && !windows.isProtectedOwnerOnly(directoryFacts)) {
    throw new Error('Configuration boundary protection is unverified');
  }
  const boundary: ConfigurationBoundaryRecord = {
    path,
    root,
    directory,
    isDirectoryProtected,
    isRootChecked,
    file,
    folders,
    identity,
    judged: [
      isRootChecked ? accessOf(rootFacts) : undefined,
      isDirectoryProtected ? accessOf(directoryFacts) : undefined,
    ],
  };
  // The second reading catches a folder that was swapped while the first was being judged. It can
  // also update the record with newer change times.
  if (!isSameConfigurationBoundary(windows, boundary, readFolders(windows, boundary))) {
    throw new Error('Configuration boundary changed during verification');
  }
  return boundary;
}

export function configurationBoundaryIdentity(
  windows: WindowsHomeBackend,
  isDirectoryProtected: boolean,
  [root, directory]: FolderFacts,
): Identity {
  const above = root.ancestors ?? [];
  const isFolder = (facts: WindowsPathFacts) => windows.isFreeOfLinks(facts) && facts.exists && facts.directory;
  if (![root, directory].every(isFolder) || ![root, directory, ...above].every(isIdentified)) {
    throw new Error('Configuration directory identity is unverified');
  }
  // An unprotected folder has to pass the checks above, but does not become part of the identity.
  const own = isDirectoryProtected ? [root, directory] : [root];
  return {
    objects: [...own, ...above].map((facts) => windows.objectKey(facts)),
    changeTimes: own.map(({ changeTime }) => changeTime ?? ''),
    cacheable: own.every(hasUsableChangeTime),
  };
}

const isIdentified = ({ volumeSerialNumber, fileIndex }: WindowsPathFacts): boolean =>
  [volumeSerialNumber, fileIndex].every((number) => number !== undefined && BigInt(number) !== 0n);

/** The same folders with the same access lists; what merely happened in them is taken over into the record. */
export function isSameConfigurationBoundary(
  windows: WindowsHomeBackend,
  boundary: ConfigurationBoundaryRecord,
  facts: FolderFacts,
): boolean {
  const identityOf = (folders: FolderFacts) =>
    configurationBoundaryIdentity(windows, boundary.isDirectoryProtected, folders);
  // A replaced folder is settled here, without the dearer reading of access lists.
  if (!isSameList(identityOf(facts).objects, boundary.identity.objects)) return false;
  const hasMoved = boundary.judged.some(
    (access, index) => access !== undefined && facts[index]!.changeTime !== boundary.folders[index]!.changeTime,
  );
  if (!hasMoved) return true;
  // A change time also moves when a file is added to the folder, so it proves nothing alone. Only
  // the access lists can tell, and they are compared with the judged ones.
  const [root, directory] = windows.readAccessFacts([boundary.root, boundary.directory]) as [
    WindowsPathFacts,
    WindowsPathFacts,
  ];
  const current = identityOf([root, directory]);
  const accesses = [root, directory].map(accessOf);
  const isSame =
    isSameList(current.objects, boundary.identity.objects) &&
    boundary.judged.every((access, index) => access === undefined || access === accesses[index]);
  // The newer change times become the base for the next comparison, which spares another reading.
  // On a mismatch the record stays as it was.
  if (isSame) {
    boundary.folders = [root, directory];
    boundary.identity = current;
  }
  return isSame;
}

export const readFolders = (
  windows: WindowsHomeBackend,
  { root, directory }: Pick<ConfigurationBoundaryRecord, 'root' | 'directory'>,
): FolderFacts => windows.readFacts([root, directory]) as unknown as FolderFacts;

/** After a change of our own in a folder only that folder may show another change time. */
export function guardWindowsFolder(windows: WindowsHomeBackend, folder: string): () => void {
  const key = keyOf(folder);
  const touched = [...boundaries.values()].filter(
    ({ root, directory, isDirectoryProtected }) =>
      keyOf(root) === key || (isDirectoryProtected && keyOf(directory) === key),
  );
  // Brings the records up to date before our change. Otherwise an earlier, harmless change would
  // later look like a foreign one.
  for (const boundary of touched) {
    if (!isSameConfigurationBoundary(windows, boundary, readFolders(windows, boundary))) dropBoundary(boundary.path);
  }
  // The old identity can be kept by reference, because updates replace that object and do not
  // alter it.
  const guarded = touched
    .filter(({ path }) => isBoundaryKnown(path))
    .map((boundary) => ({ boundary, before: boundary.identity }));
  return () => {
    for (const { boundary, before } of guarded) {
      const [root, directory] = readFolders(windows, boundary);
      const identity = configurationBoundaryIdentity(windows, boundary.isDirectoryProtected, [root, directory]);
      // Index of the folder that we changed. If it is the protected folder, index 1 may differ
      // while the root's change time at index 0 must be the same.
      const changed = keyOf(boundary.root) === key ? 0 : 1;
      const isOurs = before.changeTimes.every(
        (changeTime, index) => index === changed || changeTime === identity.changeTimes[index],
      );
      if (!isOurs || !isSameList(before.objects, identity.objects)) {
        dropBoundary(boundary.path);
        throw new Error('Configuration boundary changed during owner mutation');
      }
      boundary.folders = [root, directory];
      boundary.identity = identity;
      // The file itself may be the one that was replaced.
      const [file] = windows.readFacts([boundary.path]);
      // The record survives only with usable change times and fresh facts for the file; without
      // them the next resolve judges anew.
      if (identity.cacheable && file) boundary.file = file;
      else dropBoundary(boundary.path);
    }
  };
}

// Windows names ignore case, and it is the only system that comes here.
const keyOf = (path: string): string => resolve(path).toLowerCase();

/**
 * A missing list becomes the text "null", which keeps it apart from undefined, the sign that
 * nothing was judged.
 */
const accessOf = ({ dacl }: WindowsPathFacts): string => JSON.stringify(dacl ?? null);

const foldersAbove = ({ objects, changeTimes }: Identity): readonly string[] => objects.slice(changeTimes.length);

const isSameList = (a: readonly string[], b: readonly string[]): boolean =>
  a.length === b.length && a.every((value, index) => value === b[index]);
