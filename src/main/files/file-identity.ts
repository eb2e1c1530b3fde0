// Device and inode pin a file across several steps: one that was swapped in between, for a link say, is noticed.
export interface FileIdentity {
  dev: bigint;
  ino: bigint;
}

type FileStatus = Readonly<Record<keyof FileIdentity, number | bigint>>;

/** A status taken without `bigint: true` has lost digits and proves nothing. */
export function hasExactIdentity<S extends FileStatus>(status: S): status is S & FileIdentity {
  return typeof status.dev === 'bigint' && typeof status.ino === 'bigint';
}

export function sameFileIdentity(a: FileStatus, b: FileStatus): boolean {
  return hasExactIdentity(a) && hasExactIdentity(b) && a.dev === b.dev && a.ino === b.ino;
}

export function fileIdentityKey(status: FileStatus): string {
  if (!hasExactIdentity(status)) throw new TypeError('File identity requires bigint identifiers');
  return `${status.dev}:${status.ino}`;
}
