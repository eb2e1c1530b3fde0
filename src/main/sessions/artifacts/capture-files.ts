import { closeSync, fstatSync, lstatSync, type BigIntStats } from 'node:fs';
import { link, lstat, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '../../files/digest.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { openWithoutFollowing } from '../../home/pinned-folder.ts';
import { readExactly } from '../../secrets/stable-read.ts';

// Each capture has two files, its bytes and the record that describes them. Both are written under another name first,
// so that a half-written one is never taken for a whole.
export interface CapturePaths {
  data: string;
  temporary: string;
  metadata: string;
  metadataTemporary: string;
}

const FILE_NAME = /^[0-9a-f]{16}-(?<captureId>[0-9a-f-]{36})\.(?<kind>bin|part|json|json-part)$/;

export type CaptureFileKind = 'bin' | 'part' | 'json' | 'json-part';

export function capturePaths(folder: string, toolUseId: string, captureId: string): CapturePaths {
  const base = join(folder, `${sha256Hex(toolUseId).slice(0, 16)}-${captureId}`);
  return {
    data: `${base}.bin`,
    temporary: `${base}.part`,
    metadata: `${base}.json`,
    metadataTemporary: `${base}.json-part`,
  };
}

export function parseCaptureFileName(name: string): { captureId: string; kind: CaptureFileKind } | undefined {
  const { captureId, kind } = FILE_NAME.exec(name)?.groups ?? {};
  return captureId === undefined ? undefined : { captureId, kind: kind as CaptureFileKind };
}

/** Gives a finished file its name. A link fails where a rename would replace what stands there. */
export async function publishFile(temporary: string, published: string): Promise<void> {
  await link(temporary, published);
  await unlink(temporary);
  if (!(await lstat(published)).isFile()) throw new Error('tool-output-publication-incomplete');
}

/** Reads a file whole, if it is one, is no larger than that, and stays the file that the path names. */
export function readCaptureFile(path: string, maxBytes: number): Buffer {
  const descriptor = openWithoutFollowing(path);
  try {
    const before = fstatSync(descriptor, { bigint: true });
    if (!isNamedFile(before, path) || before.size > BigInt(maxBytes)) throw new Error('tool-output-file-invalid');
    const bytes = readExactly(descriptor, Number(before.size));
    if (!bytes) throw new Error('tool-output-file-short-read');
    const after = fstatSync(descriptor, { bigint: true });
    if (!isNamedFile(after, path) || after.size !== before.size) throw new Error('tool-output-file-changed');
    return bytes;
  } finally {
    closeSync(descriptor);
  }
}

export function isNamedFile(opened: BigIntStats, path: string): boolean {
  const named = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return opened.isFile() && named !== undefined && named.isFile() && sameFileIdentity(opened, named);
}
