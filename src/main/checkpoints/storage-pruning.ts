/*
 * Deletes image files that nothing needs and bounds the room that set-aside ledgers take. The
 * folder is listed once, each backup is read with its image list, and the oldest are dropped until
 * the rest fit the limit. Images named neither by the given turns nor by a remaining backup are
 * removed after that. A backup and its list belong together: a backup without a readable list is
 * discarded, and so is a list without its backup.
 */
import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import { isMissing } from './checkpoint-file.ts';
import { type CodeCheckpointTurn, IMAGE_NAME } from './ledger-format.ts';
import { CHECKPOINT_LIMITS } from './limits.ts';
import { LEDGER_NAME, readCheckpointStorageJson } from './storage.ts';

const log = createLogger('code-checkpoints');

const IMAGE_LIST = '.images.json';

interface Quarantined {
  readonly name: string;
  /** The ledger and its list. */
  readonly bytes: number;
  readonly images: ReadonlyMap<string, number>;
}

/** Removes images that nothing names any more. A ledger that was set aside keeps its images while there is room. */
export async function pruneCheckpointEvidence(dir: string, turns: readonly CodeCheckpointTurn[]): Promise<void> {
  const names = await readdir(dir);
  const kept = await quarantinedLedgers(dir, names);
  // `kept` is sorted by age, so `shift` takes the oldest. An empty list has size 0, which ends the
  // loop before there is nothing to shift.
  while (quarantineSize(kept) > CHECKPOINT_LIMITS.maxQuarantineBytes) await discard(dir, kept.shift()!.name);

  const referenced = new Set(turns.flatMap(({ changes }) => changes.map(({ before }) => before)));
  for (const { images } of kept) for (const image of images.keys()) referenced.add(image);
  const backups = new Set(kept.map(({ name }) => name));
  for (const name of names) {
    const isOrphanedList = isBackupName(name, IMAGE_LIST) && !backups.has(name.slice(0, -IMAGE_LIST.length));
    // `names` was read before the discards, so a file may be gone already; `force` lets that pass.
    if (isOrphanedList || (IMAGE_NAME.test(name) && !referenced.has(name))) await rm(join(dir, name), { force: true });
  }
}

const isBackupName = (name: string, ending = '') =>
  name.startsWith(`${LEDGER_NAME}.corrupt-`) && name.endsWith(`.bak${ending}`);

/** Oldest first. One that cannot be read goes at once. */
async function quarantinedLedgers(dir: string, names: readonly string[]): Promise<Quarantined[]> {
  const found: Quarantined[] = [];
  // The time in milliseconds follows the common prefix, so text order is age order as long as the
  // number of digits stays the same.
  for (const name of names.filter((candidate) => isBackupName(candidate)).toSorted()) {
    try {
      found.push(await readQuarantined(dir, name));
    } catch (error) {
      log.warn('checkpoint quarantine discarded: %s', errorMessageOf(error));
      await discard(dir, name);
    }
  }
  return found;
}

async function readQuarantined(dir: string, name: string): Promise<Quarantined> {
  const listPath = join(dir, name + IMAGE_LIST);
  const list = await readCheckpointStorageJson(listPath, CHECKPOINT_LIMITS.maxQuarantineBytes);
  const status = await lstat(join(dir, name));
  if (!status.isFile() || !Array.isArray(list)) throw new Error('Code checkpoint backup is invalid');
  const images = new Map<string, number>();
  for (const image of list) {
    if (typeof image !== 'string' || !IMAGE_NAME.test(image)) throw new Error('Code checkpoint backup is invalid');
    const size = await sizeOf(join(dir, image));
    // An image that is already gone takes no room and needs no protection. Any other failure to
    // examine it makes the whole backup unreadable.
    if (size !== undefined) images.set(image, size);
  }
  return { name, bytes: status.size + (await lstat(listPath)).size, images };
}

async function sizeOf(path: string): Promise<number | undefined> {
  try {
    return (await lstat(path)).size;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

function quarantineSize(ledgers: readonly Quarantined[]): number {
  // Keyed by name, so that an image that several backups list counts once. Two backups of 1 MiB
  // that share an image of 10 MiB make 12 MiB, not 22.
  const images = new Map(ledgers.flatMap((ledger) => [...ledger.images]));
  const sum = (sizes: Iterable<number>) => [...sizes].reduce((total, size) => total + size, 0);
  return sum(ledgers.map(({ bytes }) => bytes)) + sum(images.values());
}

async function discard(dir: string, name: string): Promise<void> {
  await rm(join(dir, name), { force: true });
  // If this removal fails, the list is left without its backup, and a later pass removes it.
  await rm(join(dir, name + IMAGE_LIST), { force: true });
}
