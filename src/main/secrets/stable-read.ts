/*
 * Opens the path once and reads through that descriptor, while a status taken by name tells
 * whether the path still leads to the same file. Both are compared before and after the read, and
 * text is returned only if nothing moved in between. The calls are synchronous, and the descriptor
 * is closed on success and failure alike.
 */
import { closeSync, constants, fstatSync, lstatSync, openSync, readSync, type BigIntStats } from 'node:fs';
import { OWNER_ONLY_FILE } from '../files/atomic-write.ts';
import { sameFileIdentity } from '../files/file-identity.ts';

/**
 * Cuts the file type out of the mode but keeps setuid, setgid and sticky, so those bits count in
 * the comparison too.
 */
const PERMISSION_BITS = 0o7777n;

/**
 * Reads a small file that matters for security: never through a link, never more than `maxBytes`, and never a mixture
 * of two versions. Null when there is no such file; every other problem is an error that begins with `label`.
 */
export function readStableRegularFileUtf8(
  path: string,
  maxBytes: number,
  label: string,
  requirePrivate = false,
): string | null {
  const fail = (problem: string): never => {
    throw new Error(`${label} ${problem}`);
  };
  const descriptor = openOrMissing(path, () => fail('path is not a stable regular file'));
  if (descriptor === undefined) return null;
  try {
    const before = fstatSync(descriptor, { bigint: true });
    if (!isSameRegularFile(before, statusOf(path))) fail('path is not a stable regular file');
    if (requirePrivate) assertPrivate(before, fail);
    // Checked before the buffer is allocated, so an oversized file costs no memory.
    if (before.size > BigInt(maxBytes)) fail('exceeds read byte limit');
    const bytes = readExactly(descriptor, Number(before.size)) ?? fail('was truncated during read');
    const after = fstatSync(descriptor, { bigint: true });
    // Size alone would miss a rewrite of equal length; the nanosecond times, exact as bigints,
    // catch that.
    const isUnchanged =
      isSameRegularFile(after, statusOf(path)) &&
      sameFileIdentity(before, after) &&
      before.size === after.size &&
      before.mtimeNs === after.mtimeNs &&
      before.ctimeNs === after.ctimeNs;
    if (!isUnchanged) fail('changed during read');
    const text = bytes.toString('utf8');
    // Decoding replaces invalid bytes instead of throwing: a lone 0xFF becomes U+FFFD, which
    // encodes to three bytes, so the round trip differs.
    return Buffer.from(text, 'utf8').equals(bytes) ? text : fail('is not valid UTF-8');
  } finally {
    closeSync(descriptor);
  }
}

/** Positioned reads; nothing when the file ends too early. */
export function readExactly(descriptor: number, length: number, start = 0): Buffer | undefined {
  const bytes = Buffer.alloc(length);
  for (let at = 0; at < length;) {
    // A read may return fewer bytes than asked for, so the loop goes on from where it stopped;
    // zero means the end of the file.
    const count = readSync(descriptor, bytes, at, length - at, start + at);
    if (count === 0) return undefined;
    at += count;
  }
  return bytes;
}

function openOrMissing(path: string, refuseLink: () => never): number | undefined {
  // O_NOFOLLOW makes a link at the last path component fail with ELOOP; O_NONBLOCK keeps the open
  // of a named pipe from waiting for a writer.
  const flags = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW | constants.O_NONBLOCK;
  try {
    return openSync(path, constants.O_RDONLY | flags);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') return undefined;
    if (code === 'ELOOP') refuseLink();
    throw error;
  }
}

const statusOf = (path: string): BigIntStats | undefined => lstatSync(path, { bigint: true, throwIfNoEntry: false });

const isSameRegularFile = (opened: BigIntStats, named: BigIntStats | undefined): boolean =>
  opened.isFile() && named !== undefined && named.isFile() && sameFileIdentity(opened, named);

function assertPrivate(status: BigIntStats, fail: (problem: string) => never): void {
  const user = process.platform === 'win32' ? undefined : process.geteuid?.();
  if (user === undefined) return fail('private ownership cannot be verified on this platform');
  // A second hard link would let the same content be reached under another name, hence the link
  // count of one.
  const isOwnerOnly =
    status.uid === BigInt(user) && status.nlink === 1n && (status.mode & PERMISSION_BITS) === BigInt(OWNER_ONLY_FILE);
  if (!isOwnerOnly) fail('must be an owner-only single-link file');
}
