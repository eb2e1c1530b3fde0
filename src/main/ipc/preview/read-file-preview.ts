import { open } from 'node:fs/promises';
import type { FilePreview } from '../../../contract/types/preview.ts';
import { sniffComposerImageFormat } from '../../../shared/composer-image-formats.ts';
import { extensionOf } from '../../../shared/preview-formats.ts';
import { fileFailure, guardPreviewReadScope } from '../../workspace/read-scope.ts';

const MAX_BYTES = 2_000_000;
/** More lines than that take a window too long to draw. */
const MAX_LINES = 5_000;
/** A zero byte near the start: no text has one. */
const SAMPLE_BYTES = 8 * 1024;

/** What a window shows of a file of the open projects: its text, or an image. */
export async function readFilePreview(path: string, roots: readonly string[]): Promise<FilePreview> {
  const scope = await guardPreviewReadScope(path, roots);
  if (!scope.ok) return { ok: false, error: scope.error };
  let bytes: Buffer;
  try {
    await using file = await open(scope.realPath);
    const status = await file.stat();
    if (!status.isFile()) return { ok: false, error: 'not-a-file' };
    if (status.size > MAX_BYTES) return { ok: false, error: 'too-large' };
    bytes = await file.readFile();
  } catch (error) {
    return { ok: false, error: fileFailure(error) };
  }
  const image =
    sniffComposerImageFormat(bytes)?.mimeType ?? (extensionOf(path) === 'svg' ? 'image/svg+xml' : undefined);
  if (image) return { ok: true, dataUrl: `data:${image};base64,${bytes.toString('base64')}` };
  if (bytes.subarray(0, SAMPLE_BYTES).includes(0)) return { ok: false, error: 'binary-file' };
  return firstLines(new TextDecoder().decode(bytes));
}

function firstLines(text: string): FilePreview {
  let end = -1;
  for (let line = 0; line < MAX_LINES; line += 1) {
    end = text.indexOf('\n', end + 1);
    if (end === -1 || end === text.length - 1) return { ok: true, text };
  }
  return { ok: true, text: text.slice(0, end), truncated: true };
}
