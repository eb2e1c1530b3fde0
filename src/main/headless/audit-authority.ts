/*
 * Checks that the folders and the key of an audit belong to the current user alone, and takes down
 * what identifies each of them. The paths come from the environment; each is looked up without
 * following links, judged by owner, kind and mode, and reduced to a `FileIdentity`. A caller can
 * compare two such identities to see whether something was changed or exchanged in between. A
 * failed check throws, so an identity is returned only for what passed.
 */
import { type BigIntStats, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { assertPrivateKeyFile } from '../secrets/external-key.ts';

// What an audit proof rests on: the folders and the key of one home, each the operator's alone. Their identities are taken
// before and after, so that nothing can be exchanged while the proof runs.

export interface FileIdentity {
  readonly dev: bigint;
  readonly ino: bigint;
  readonly size: bigint;
  readonly mtimeNs: bigint;
  readonly ctimeNs: bigint;
}

const FIELDS = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;
/**
 * Takes in the set-user, set-group and sticky bits, so that a folder with 0o1700 is refused, while
 * the file type is masked out: 0o40700 becomes 0o700.
 */
const MODE_BITS = 0o7777n;

/**
 * Times and size count too, so a write to the same file, or a new entry in the same folder, makes
 * a difference.
 */
export const isSameIdentity = (a: FileIdentity, b: FileIdentity): boolean =>
  FIELDS.every((field) => a[field] === b[field]);

/**
 * Ignores size and times: the same object may have changed its content.
 */
export const isSamePlace = (a: FileIdentity, b: FileIdentity): boolean => a.dev === b.dev && a.ino === b.ino;

/**
 * The mode must match exactly; even a stricter 0o500 folder is refused. A file may have one hard
 * link only, since another would be a second name for it outside the checked folder.
 */
export function assertOwnerOnly(status: BigIntStats, label: string, kind: 'file' | 'directory'): FileIdentity {
  const user = ownUser();
  const isOwnerOnly =
    status.uid === user &&
    (kind === 'directory'
      ? status.isDirectory() && (status.mode & MODE_BITS) === 0o700n
      : status.isFile() && status.nlink === 1n && (status.mode & MODE_BITS) === 0o600n);
  if (!isOwnerOnly) throw new Error(`${label} must be an owner-only ${kind}`);
  return identityOf(status);
}

export function assertProtectedKeyFile(path: string): FileIdentity {
  // Outside the `try`, so that a platform without POSIX owners gets its own message and not the
  // one about the key.
  const user = ownUser();
  try {
    const status = statusOf(path);
    assertPrivateKeyFile(status, user);
    return identityOf(status);
  } catch (cause) {
    // A missing file and a refused one read the same; the `cause` tells them apart.
    throw new Error('QOR_SECRET_KEY_FILE must remain a protected owner key', { cause });
  }
}

/**
 * A link is reported as a link, so it fails the check for a folder or a file whatever it points
 * to. Only the bigint form has times in nanoseconds.
 */
export const statusOf = (path: string): BigIntStats => lstatSync(path, { bigint: true });

export interface AuditAuthority {
  readonly home: string;
  readonly audit: string;
  readonly secrets: string;
  readonly keyFile: string;
}

export function auditAuthority(environment: NodeJS.ProcessEnv = process.env): AuditAuthority {
  const { QOR_HOME: home, QOR_SECRET_KEY_FILE: keyFile } = environment;
  // An empty variable counts as unset.
  if (!home || !keyFile) throw new Error('QOR_HOME and QOR_SECRET_KEY_FILE must both be set');
  return { home, audit: join(home, 'audit'), secrets: join(home, 'secrets'), keyFile };
}

export const homeIdentity = ({ home }: AuditAuthority): FileIdentity =>
  assertOwnerOnly(statusOf(home), 'QOR_HOME', 'directory');

/** In this order: a home that is open to others says more than a folder in it. */
export const authorityIdentities = (authority: AuditAuthority): FileIdentity[] => [
  homeIdentity(authority),
  assertProtectedKeyFile(authority.keyFile),
  assertOwnerOnly(statusOf(authority.audit), 'permission audit directory', 'directory'),
  assertOwnerOnly(statusOf(authority.secrets), 'permission audit secret directory', 'directory'),
];

function ownUser(): bigint {
  // The effective user, since new files belong to that one.
  const user = process.platform === 'win32' ? undefined : process.geteuid?.();
  if (user === undefined) throw new Error('permission audit proof requires POSIX owner verification');
  return BigInt(user);
}

const identityOf = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): FileIdentity => ({
  dev,
  ino,
  size,
  mtimeNs,
  ctimeNs,
});
