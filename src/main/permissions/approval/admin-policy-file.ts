/*
 * Returns the bytes of a policy file, or throws when somebody besides the administrator could have
 * written it. On Windows an inspector, set beforehand through the setter, delivers access lists
 * and content together and then judges the lists. Elsewhere the file is opened first, and owner
 * and mode are checked on the open handle and on the folders above it before anything is read.
 * Refusals are PolicyFileError; outside Windows, plain file system errors such as a missing file
 * pass through unchanged.
 */
import { constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import { dirname } from 'node:path';

// A file that binds the user counts only when nobody but the administrator can have written it.

export class PolicyFileError extends Error {
  readonly path: string;
  readonly code: string | undefined;

  constructor(path: string, message: string, code?: string) {
    super(message);
    this.name = 'PolicyFileError';
    this.path = path;
    this.code = code;
  }
}

export interface PolicyFileEvidence {
  readonly exists: boolean;
  readonly directory?: boolean;
  readonly reparsePoint?: boolean;
  readonly dacl?: unknown;
  readonly parent?: unknown;
  readonly contentHex?: string;
}

/** How Windows tells who may write a file, with the file's content in the same look. */
export interface PolicyFileInspector {
  collectPolicyFileEvidence(path: string): PolicyFileEvidence;
  /** Why they don't protect the file, or nothing. */
  checkPolicyAccessLists(file: unknown, parent: unknown): string | undefined;
}

let windowsInspector: PolicyFileInspector | undefined;
export const setPolicyFileInspector = (inspector: PolicyFileInspector | undefined): void => {
  windowsInspector = inspector;
};

/**
 * Being async, it turns what readPolicySnapshot throws synchronously into a rejection, so callers
 * handle both platforms alike.
 */
export async function readAdminPolicyBytes(path: string): Promise<Buffer> {
  return process.platform === 'win32' ? readPolicySnapshot(path) : readRootOwnedFile(path);
}

export function readPolicySnapshot(
  path: string,
  inspector: PolicyFileInspector | undefined = windowsInspector,
): Buffer {
  try {
    if (!inspector) throw new Error('no inspector');
    const evidence = inspector.collectPolicyFileEvidence(path);
    // The link check comes before the existence check, so a reparse point is reported as such even
    // when its target is missing.
    if (evidence.reparsePoint) throw new PolicyFileError(path, 'Reparse point refused');
    if (!evidence.exists) throw new PolicyFileError(path, 'File not found', 'ENOENT');
    const { dacl, parent, directory, contentHex } = evidence;
    if (!dacl || !parent || directory || contentHex === undefined) {
      throw new PolicyFileError(path, 'Incomplete policy snapshot');
    }
    const refusal = inspector.checkPolicyAccessLists(dacl, parent);
    if (refusal) throw new PolicyFileError(path, refusal);
    return Buffer.from(contentHex, 'hex');
  } catch (error) {
    // Refusals from above keep their own message and code. Anything else, a missing inspector
    // included, ends as 'untrusted-policy', so a failed look never yields bytes.
    if (error instanceof PolicyFileError) throw error;
    throw new PolicyFileError(path, 'Policy snapshot could not be read', 'untrusted-policy');
  }
}

/**
 * The write bits of group and others: 0o644 & 0o022 is 0 and passes, 0o664 & 0o022 is 0o020 and is
 * refused.
 */
const WRITABLE_BY_OTHERS = 0o022;
const isRootOwned = ({ uid, mode }: { uid: number; mode: number }) => uid === 0 && (mode & WRITABLE_BY_OTHERS) === 0;

export async function readRootOwnedFile(path: string): Promise<Buffer> {
  // A pipe would wait forever for somebody who writes into it.
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK).catch(
    (error: NodeJS.ErrnoException) => {
      throw error.code === 'ELOOP' ? new PolicyFileError(path, 'a link is refused', 'untrusted-policy') : error;
    },
  );
  try {
    const status = await file.stat();
    if (!status.isFile()) throw new PolicyFileError(path, 'not a regular file', 'untrusted-policy');
    if (!isRootOwned(status)) throw untrusted(path, path);
    // Whoever can write to a folder can swap what lies in it, so the walk goes up to the root: for
    // /etc/app/p.json it checks /etc/app, /etc and /. The root is its own dirname, which ends the
    // loop after it was checked.
    for (let folder = dirname(path); ; folder = dirname(folder)) {
      if (!isRootOwned(await lstat(folder))) throw untrusted(path, folder);
      if (folder === dirname(folder)) break;
    }
    // Read through the handle that was checked, so a file put at the path meanwhile is not what
    // gets returned.
    return await file.readFile();
  } finally {
    await file.close();
  }
}

const untrusted = (path: string, place: string) =>
  new PolicyFileError(path, `others than the administrator can change ${place}`, 'untrusted-policy');
