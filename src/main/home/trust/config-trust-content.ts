import { closeSync, constants, fstatSync, lstatSync, openSync, readdirSync, type BigIntStats } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { sha256Hex } from '../../files/digest.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { readExactly } from '../../secrets/stable-read.ts';
import { normalizeKeySegment } from './config-trust-items.ts';

// Reads what is to be judged: once, without following a link, and with the owners of all that was read.
export type ConfigContent =
  | { readonly kind: 'file'; readonly bytes: Buffer; readonly owners: ReadonlySet<bigint> }
  | { readonly kind: 'tree'; readonly files: ReadonlyMap<string, Buffer>; readonly owners: ReadonlySet<bigint> };

export type ContentResult =
  | ConfigContent
  | { readonly kind: 'absent' }
  | { readonly kind: 'link' }
  | { readonly kind: 'unreadable' };

export const MAX_FILE_BYTES = 32 * 1024 * 1024;
const MAX_TREE_BYTES = 64 * 1024 * 1024;
const MAX_TREE_FILES = 4000;

/** Reads `segments` below the home. Too large or changing content is an error, anything else that is wrong an answer. */
export function readConfigContent(home: string, segments: readonly string[], kind: 'file' | 'entry'): ContentResult {
  let path = home;
  let status: BigIntStats | undefined;
  for (const segment of segments) {
    if (status && !status.isDirectory()) return { kind: 'absent' };
    path = join(path, segment);
    status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
    if (!status) return { kind: 'absent' };
    if (status.isSymbolicLink()) return { kind: 'link' };
  }
  if (kind === 'entry' && status?.isDirectory()) return readTree(path, status);
  if (!status?.isFile()) return { kind: 'link' };
  return { kind: 'file', bytes: readConfigTrustFile(path, status), owners: new Set([status.uid]) };
}

function readConfigTrustFile(path: string, expected: BigIntStats): Buffer {
  const noFollow = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const descriptor = openSync(path, constants.O_RDONLY | noFollow);
  try {
    const status = fstatSync(descriptor, { bigint: true });
    if (!status.isFile() || !sameFileIdentity(status, expected)) throw new Error(`${path} changed while it was opened`);
    if (status.size > BigInt(MAX_FILE_BYTES)) throw tooLarge(path);
    return readExactly(descriptor, Number(status.size)) ?? Buffer.alloc(0);
  } finally {
    closeSync(descriptor);
  }
}

class BadTree extends Error {
  readonly problem: 'link' | 'unreadable';

  constructor(problem: 'link' | 'unreadable') {
    super(problem);
    this.problem = problem;
  }
}

function readTree(root: string, status: BigIntStats): ContentResult {
  const files = new Map<string, Buffer>();
  const owners = new Set([status.uid]);
  let total = 0;
  const visit = (folder: string, prefix: string): void => {
    const names = readdirSync(folder).toSorted();
    if (process.platform === 'win32' && new Set(names.map((name) => normalizeKeySegment(name))).size < names.length) {
      throw new BadTree('unreadable');
    }
    for (const name of names) {
      const path = join(folder, name);
      const child = lstatSync(path, { bigint: true });
      owners.add(child.uid);
      if (child.isDirectory()) {
        visit(path, `${prefix}${name}/`);
        continue;
      }
      if (!child.isFile()) throw new BadTree('link');
      const bytes = readConfigTrustFile(path, child);
      files.set(prefix + name, bytes);
      total += bytes.length;
      if (files.size > MAX_TREE_FILES || total > MAX_TREE_BYTES) throw tooLarge(root);
    }
  };
  try {
    visit(root, '');
  } catch (error) {
    if (error instanceof BadTree) return { kind: error.problem };
    throw error;
  }
  return { kind: 'tree', files, owners };
}

export const tooLarge = (path: string): CodedError =>
  new CodedError('config-file-too-large', `${path} exceeds the size limit`);

/** A lock creates an empty file before the first write; an empty object says as little. */
export const standsForNothing = (bytes: Uint8Array): boolean =>
  bytes.length < 64 && ['', '{}'].includes(Buffer.from(bytes).toString().trim());

/** The same bytes have different digests as a file, as an entry and within a folder: none can stand in for another. */
export function digestOf(kind: 'file' | 'entry', content: Uint8Array | ReadonlyMap<string, Uint8Array>): string {
  if (content instanceof Uint8Array) return sha256Hex(`qor ${kind}\n${sha256Hex(content)}`);
  const files = [...content].map(([name, bytes]) => [name, sha256Hex(bytes)]);
  return sha256Hex(`qor tree\n${JSON.stringify(files.toSorted(([a], [b]) => (a! < b! ? -1 : 1)))}`);
}
