import type { BigIntStats } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type FileIdentity, sameFileIdentity } from '../files/file-identity.ts';
import { decodeCheckpointText, isMissing, readUpTo, SAFE_READ } from './checkpoint-file.ts';

/** The largest text that is kept, or compared, to tell what the agent changed. */
export const MAX_EVIDENCE_TEXT_BYTES = 1024 * 1024;

const UNREADABLE = new Set(['EACCES', 'EPERM', 'ELOOP', 'ENOTDIR']);

/** The text of a file that an agent is about to write: null when there is none yet, nothing when it cannot be had. */
export async function captureTerminalBaseline(path: string): Promise<string | null | undefined> {
  const examined = await examine(path);
  if (!examined) return examined;
  if (!examined.isFile() || examined.size > MAX_EVIDENCE_TEXT_BYTES) return undefined;
  const folder = await examine(dirname(path)).catch(() => undefined);
  if (!folder) return undefined;
  const text = await readEvidenceText(path, examined);
  if (typeof text !== 'string') return text;
  const isSame = async (name: string, status: FileIdentity) => {
    const now = await examine(name).catch(() => undefined);
    return !!now && sameFileIdentity(now, status);
  };
  return (await isSame(path, examined)) && (await isSame(dirname(path), folder)) ? text : undefined;
}

async function examine(path: string): Promise<BigIntStats | null | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (isMissing(error)) return null;
    if (UNREADABLE.has((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    throw error;
  }
}

/** The text of exactly this file, if it is small, is text and nobody writes into it meanwhile. */
export async function readEvidenceText(path: string, identity: FileIdentity): Promise<string | null | undefined> {
  try {
    await using file = await open(path, SAFE_READ);
    const before = await file.stat({ bigint: true });
    if (!before.isFile() || !sameFileIdentity(before, identity)) return undefined;
    return await readBoundedText(file, before);
  } catch (error) {
    return isMissing(error) ? null : undefined;
  }
}

async function readBoundedText(
  file: import('node:fs/promises').FileHandle,
  before: BigIntStats,
): Promise<string | undefined> {
  if (before.size > MAX_EVIDENCE_TEXT_BYTES) return undefined;
  const bytes = await readUpTo(file, Number(before.size) + 1);
  const after = await file.stat({ bigint: true });
  const isWhole =
    BigInt(bytes.length) === after.size &&
    after.size === before.size &&
    after.mtimeNs === before.mtimeNs &&
    after.ctimeNs === before.ctimeNs;
  return isWhole ? decodeCheckpointText(bytes) : undefined;
}
