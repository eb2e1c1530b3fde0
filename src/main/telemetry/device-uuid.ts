import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { UUID_PATTERN } from '../../shared/uuid.ts';
import { writeUtf8FileAtomicSync } from '../files/atomic-write.ts';

/** The same for all runs on this machine, and made up: it tells nothing about it. */
export function readOrCreateDeviceUuid(path: string): string {
  try {
    const stored = readFileSync(path, 'utf8').trim();
    if (UUID_PATTERN.test(stored)) return stored;
  } catch {
    // the first event of this home
  }
  const made = randomUUID();
  try {
    writeUtf8FileAtomicSync(path, `${made}\n`);
  } catch {
    // it holds for this run
  }
  return made;
}
