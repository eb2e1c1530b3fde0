import type { Stats } from 'node:fs';
import { lstat, open, stat } from 'node:fs/promises';
import { errorMessageOf } from '../../shared/error-message.ts';
import { failed, type Fallible } from './file-tool.ts';

/** Follows links. Nothing where there is no file. */
export async function inspectIfPresent(toolName: string, path: string): Promise<Fallible<Stats | undefined>> {
  try {
    return { ok: true, value: await stat(path) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT' && !(await exists(path))) {
      return { ok: true, value: undefined };
    }
    return failed(`${toolName}: cannot inspect ${path}: ${errorMessageOf(error)}`);
  }
}

/** A link that leads nowhere is there all the same. */
const exists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );

export async function inspectFile(toolName: string, path: string): Promise<Fallible<Stats>> {
  const found = await inspectIfPresent(toolName, path);
  if (!found.ok) return found;
  return found.value ? { ok: true, value: found.value } : failed(`${toolName}: there is no file at ${path}`);
}

const SAMPLE_BYTES = 8 * 1024;

/** A zero byte near the start: no text has one. */
export async function isBinaryFile(path: string): Promise<boolean> {
  await using file = await open(path, 'r');
  const { buffer, bytesRead } = await file.read(Buffer.alloc(SAMPLE_BYTES), 0, SAMPLE_BYTES, 0);
  return buffer.subarray(0, bytesRead).includes(0);
}

/** Nothing for bytes that are not UTF-8: writing them back as text would destroy them. */
export function decodeTextFile(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
