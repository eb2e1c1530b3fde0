/*
 * Turns image bytes into a data URL with type, dimensions and byte count. A file is first checked
 * for its kind and size on the open handle, then read and described in the same way as bytes from
 * memory.
 */
import { open } from 'node:fs/promises';
import type { IpcResult } from '../../../contract/ipc-result.ts';
import type { AttachedImage } from '../../../contract/types/attach.ts';
import { sniffComposerImageFormat } from '../../../shared/composer-image-formats.ts';
import { ImagePreparationLimits } from '../../../shared/image-preparation.ts';
import { readImageSize } from './image-size.ts';

const MAX_BYTES = ImagePreparationLimits.maxInputBytes;

export function describeImage(content: Buffer): IpcResult<AttachedImage> {
  const mimeType = sniffComposerImageFormat(content)?.mimeType;
  const size = mimeType && readImageSize(content, mimeType);
  // Reached both for an unknown format and for a known one whose dimensions cannot be read.
  if (!size) return { ok: false, error: 'not-image' };
  const dataUrl = `data:${mimeType};base64,${content.toString('base64')}`;
  return { ok: true, dataUrl, mimeType, ...size, bytes: content.length };
}

export async function readImageFile(realPath: string): Promise<IpcResult<AttachedImage>> {
  try {
    await using file = await open(realPath);
    const status = await file.stat();
    if (!status.isFile()) return { ok: false, error: 'not-a-file' };
    // Compared before reading, so that an oversized file is not loaded into memory. Exactly
    // MAX_BYTES still passes.
    if (status.size > MAX_BYTES) return { ok: false, error: 'content-too-large' };
    return describeImage(await file.readFile());
  } catch {
    return { ok: false, error: 'not-found' };
  }
}
