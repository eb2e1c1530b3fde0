/*
 * Decides whether a path may go with a message and describes the file if it may. The given path is
 * checked first, then resolved through links, and the target has to pass the check for denied
 * files as well. Size and first bytes are taken from one open handle, so they belong to the same
 * file.
 */
import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { AttachableFile } from '../../../contract/types/attach.ts';
import { sniffComposerImageFormat } from '../../../shared/composer-image-formats.ts';
import { isDeniedFile } from '../../../shared/openable-files.ts';
import { admissionDeniedFilePattern } from '../../shell-analysis/paths/file-admission.ts';

export type AttachRefusal = 'denied-extension' | 'sensitive-path' | 'not-found' | 'not-a-file';

export type CheckedAttachment =
  | { ok: true; file: AttachableFile & { mimeType?: string }; realPath: string }
  | { ok: false; reason: AttachRefusal };

const SNIFFED_BYTES = 16;

/** What may go with a message. A link is judged by its own name and by the file that it leads to. */
export async function checkAttachableFile(path: string): Promise<CheckedAttachment> {
  const refuse = (reason: AttachRefusal) => ({ ok: false, reason }) as const;
  if (isDeniedFile(path)) return refuse('denied-extension');
  try {
    if (admissionDeniedFilePattern(path) !== null) return refuse('sensitive-path');
    const realPath = await realpath(path);
    // A link named notes.txt passes the first check whatever it leads to, so the target is judged
    // here.
    if (isDeniedFile(realPath)) return refuse('denied-extension');
    const content = await openFile(realPath);
    if (!content) return refuse('not-a-file');
    const format = sniffComposerImageFormat(content.start);
    // Name and extension come from the path as given, not from the target of a link.
    const file = { path, name: basename(path), ext: extname(path), bytes: content.bytes, isImage: format !== null };
    return { ok: true, file: { ...file, ...(format && { mimeType: format.mimeType }) }, realPath };
  } catch {
    // Whatever throws above ends here, so a file that exists but cannot be opened is also reported
    // as not-found.
    return refuse('not-found');
  }
}

async function openFile(realPath: string): Promise<{ bytes: number; start: Uint8Array } | undefined> {
  // Opening a pipe would wait for somebody to write into it.
  await using file = await open(realPath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  const status = await file.stat();
  if (!status.isFile()) return undefined;
  const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFFED_BYTES), 0, SNIFFED_BYTES, 0);
  // A file of 5 bytes gives a view of 5, so the zeros that fill the rest of the buffer are not
  // sniffed.
  return { bytes: status.size, start: buffer.subarray(0, bytesRead) };
}
