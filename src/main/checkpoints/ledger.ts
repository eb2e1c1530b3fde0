/*
 * Loads, converts, trims and rewrites the JSON list of file changes by turn. A writer loads the
 * list, edits that very array and hands it back to the write, because the marks folded in at load
 * are keyed by the array object. A current ledger comes back as parsed, a legacy one first has its
 * inline contents moved out to image files, and a damaged one is renamed away unless the caller is
 * strict. A write trims old turns, replaces the ledger, and only then settles the marks and prunes
 * images, so nothing is dropped for a ledger that never reached the disk.
 */
import { randomUUID } from 'node:crypto';
import { lstat, open, readdir, readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { OWNER_ONLY_FILE } from '../files/atomic-write.ts';
import { sameFileIdentity } from '../files/file-identity.ts';
import { retryTransient } from '../files/retry-transient.ts';
import { createLogger } from '../logging/logger.ts';
import { activeCheckpointTurns, foldPendingMarks, markCheckpointTurnUnavailable } from './active-turns.ts';
import { isLoneRegularFile, isMissing, SAFE_READ } from './checkpoint-file.ts';
import {
  checkpointStorageSize,
  type CodeCheckpointChange,
  type CodeCheckpointTurn,
  IMAGE_NAME,
  type LegacyTurn,
  parseLedger,
} from './ledger-format.ts';
import { CHECKPOINT_LIMITS } from './limits.ts';
import {
  checkpointFolder,
  CheckpointStorageError,
  LEDGER_NAME,
  readCheckpointStorageText,
  removeCheckpointImage,
  storeCheckpointImage,
  writeCheckpointStorage,
} from './storage.ts';
import { pruneCheckpointEvidence } from './storage-pruning.ts';

// The list of what turns changed in files, as it lies on disk. Everything here runs under the ledger's lock.
const log = createLogger('code-checkpoints');

/** Strictly: a damaged ledger is an error. Otherwise it is set aside, and nothing is known any more. */
export async function readCheckpointLedger(strict: boolean): Promise<CodeCheckpointTurn[]> {
  const dir = checkpointFolder();
  const path = join(dir, LEDGER_NAME);
  let text: string;
  let value: unknown;
  try {
    text = await retryTransient(() => readCheckpointStorageText(path, CHECKPOINT_LIMITS.maxStorageBytes));
    value = JSON.parse(text);
  } catch (error) {
    // No ledger yet means no turns, in strict mode as well.
    if (isMissing(error)) return [];
    // Bad JSON and a file that the storage reader refuses, for example as too large, count as
    // damage. Other failures, such as a denied open, are thrown even when not strict: the ledger
    // behind them may be intact and must not be set aside.
    const isDamaged = error instanceof SyntaxError || error instanceof CheckpointStorageError;
    if (strict || !isDamaged) throw error;
    await quarantineCheckpointLedger(dir);
    return [];
  }
  const ledger = parseLedger(value);
  switch (ledger.kind) {
    case 'current':
      return ledger.turns;
    case 'legacy':
      // The raw text goes along so that a failed migration can tell whether the old ledger is
      // still in place.
      return migrate(dir, text, ledger.turns);
    case 'invalid':
      if (strict) throw new Error('Code checkpoint ledger is invalid');
      await quarantineCheckpointLedger(dir);
      return [];
  }
}

async function migrate(dir: string, text: string, legacy: readonly LegacyTurn[]): Promise<CodeCheckpointTurn[]> {
  const images: string[] = [];
  try {
    const turns: CodeCheckpointTurn[] = [];
    for (const turn of legacy) {
      const changes: CodeCheckpointChange[] = [];
      for (const change of turn.changes) {
        const bytes = change.before === null ? null : Buffer.from(change.before, 'base64');
        const image = await storeCheckpointImage(dir, bytes);
        if (image.before !== null) images.push(image.before);
        changes.push({ ...change, ...image });
      }
      turns.push({ ...turn, changes });
    }
    await writeCheckpointLedger(turns);
    return turns;
  } catch (error) {
    // The failure may have struck after the new ledger was in place. Only if the disk still holds
    // exactly the old text does nothing refer to the new images. If it differs or cannot be read,
    // they stay.
    const now = await readFile(join(dir, LEDGER_NAME), 'utf8').catch(() => undefined);
    if (now === text) for (const image of images) await removeCheckpointImage(dir, image);
    throw error;
  }
}

async function quarantineCheckpointLedger(dir: string): Promise<void> {
  log.warn('checkpoint quarantine: invalid ledger');
  const path = join(dir, LEDGER_NAME);
  const backup = `${path}.corrupt-${Date.now()}-${randomUUID()}.bak`;
  // A damaged ledger cannot say which images it names, so the backup claims every image in the
  // folder.
  const images = (await readdir(dir)).filter((name) => IMAGE_NAME.test(name));
  // The list is written before the rename. Pruning discards a backup whose list it cannot read,
  // while a list without a backup is merely cleaned up.
  await writeCheckpointStorage(`${backup}.images.json`, images);
  await rename(path, backup);
  if (process.platform !== 'win32') await makePrivate(backup);
  // What the ledger held about these turns has just been moved away, so they can no longer be
  // vouched for.
  for (const turn of activeCheckpointTurns) {
    if (turn.admitted && turn.dir === dir) markCheckpointTurnUnavailable(turn, 'invalid ledger');
  }
}

async function makePrivate(backup: string): Promise<void> {
  const examined = await lstat(backup, { bigint: true });
  // A backup that is a link or belongs to another user is left with the mode it has.
  if (!isLoneRegularFile(examined) || Number(examined.uid) !== process.getuid?.()) return;
  await using file = await open(backup, SAFE_READ);
  // The path could have been swapped between `lstat` and `open`. The mode is then set through the
  // handle, so it lands on the file that was compared.
  if (!sameFileIdentity(await file.stat({ bigint: true }), examined)) {
    throw new Error('Code checkpoint storage identity changed');
  }
  await file.chmod(OWNER_ONLY_FILE);
}

// A mark is forgotten when a ledger was written that knows of it.
const foldedMarks = new WeakMap<CodeCheckpointTurn[], () => void>();

/** With what could not be written when it happened. */
export async function loadCheckpointLedger(): Promise<CodeCheckpointTurn[]> {
  const dir = checkpointFolder();
  const turns = await readCheckpointLedger(false);
  foldedMarks.set(turns, foldPendingMarks(dir, turns));
  return turns;
}

/** Keeps within the limits by forgetting the oldest turns. `current` is the turn that is being written to. */
export async function writeCheckpointLedger(turns: CodeCheckpointTurn[], current?: CodeCheckpointTurn): Promise<void> {
  const dir = checkpointFolder();
  keepWithinLimits(dir, turns, current);
  await writeCheckpointStorage(join(dir, LEDGER_NAME), { version: 2, turns });
  // Reached only when the write went through. After a failed write the marks stay pending and are
  // folded into a later load.
  foldedMarks.get(turns)?.();
  // The ledger is already in place, so a failed cleanup must not fail the write. The next write
  // prunes again.
  try {
    await pruneCheckpointEvidence(dir, turns);
  } catch (error) {
    log.warn('checkpoint image cleanup failed: %s', errorMessageOf(error));
  }
}

/**
 * Edits `turns` in place, one step per pass, and measures again after each. A session over its own
 * limit is served before the total count and size.
 */
function keepWithinLimits(dir: string, turns: CodeCheckpointTurn[], current: CodeCheckpointTurn | undefined): void {
  const { maxSessionTurns, maxTurns, maxStorageBytes } = CHECKPOINT_LIMITS;
  for (;;) {
    const overfull = overfullSession(turns, maxSessionTurns);
    const isTooLarge = checkpointStorageSize(turns) > maxStorageBytes;
    if (overfull === undefined && turns.length <= maxTurns && !isTooLarge) return;
    const index = removableTurn(dir, turns, overfull);
    if (index !== -1) {
      turns.splice(index, 1);
    } else if (isTooLarge && current && current.changes.length > 0) {
      // With no turn left to remove, the current one gives up its changes. The loop ends only if
      // this call empties `current.changes` or shrinks the ledger enough.
      markCheckpointTurnUnavailable(current, 'storage limit');
    } else {
      // Nothing more can go, so the ledger is written although it is over a limit.
      return;
    }
  }
}

function overfullSession(turns: readonly CodeCheckpointTurn[], maximum: number): string | undefined {
  const counts = new Map<string, number>();
  for (const { sessionId } of turns) counts.set(sessionId, (counts.get(sessionId) ?? 0) + 1);
  return turns.find(({ sessionId }) => counts.get(sessionId)! > maximum)?.sessionId;
}

/** Only from the start of a session: a gap would let a restore pass over changes. */
function removableTurn(dir: string, turns: readonly CodeCheckpointTurn[], session: string | undefined): number {
  const seen = new Set<string>();
  return turns.findIndex(({ sessionId, messageId }) => {
    // Only the first turn of each session is a candidate. With A1, B1, A2 and A1 still active, the
    // answer is 1 for B1; A2 is passed over, although it is not active.
    if (seen.has(sessionId)) return false;
    seen.add(sessionId);
    if (session !== undefined && sessionId !== session) return false;
    return ![...activeCheckpointTurns].some(
      (turn) => turn.dir === dir && turn.sessionId === sessionId && turn.messageId === messageId,
    );
  });
}

export const entryOf = (
  turns: readonly CodeCheckpointTurn[],
  { sessionId, messageId }: Pick<CodeCheckpointTurn, 'sessionId' | 'messageId'>,
): CodeCheckpointTurn | undefined => turns.find((turn) => turn.sessionId === sessionId && turn.messageId === messageId);
