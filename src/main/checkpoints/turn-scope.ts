/*
 * A turn of a chat is bracketed here so that its file changes can be recorded and taken back.
 * `settleTurnCheckpoint` registers the turn, enters it in the ledger, runs it inside an async
 * context and settles the ledger afterwards. Code running within the turn finds it through that
 * context, and `canCheckpointWrite` uses it to decide whether a write may go ahead without a
 * question. The turn object is shared and its flags can change at any await, while the ledger is
 * read and written under a lock. Failures of the ledger are logged and do not stop the turn.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { type BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { childAliveSessions } from '../conversation/sub-agents/child-alive-sessions.ts';
import { createLogger } from '../logging/logger.ts';
import {
  activeCheckpointTurn,
  activeCheckpointTurns,
  type ActiveCheckpointTurn,
  activeTurnsOf,
  markCheckpointTurnUnavailable,
  recordCheckpointFailure,
} from './active-turns.ts';
import { canonicalCheckpointPath, isLoneRegularFile, isMissing } from './checkpoint-file.ts';
import { changeEntrySize, checkpointStorageSize, estimateImageBytes } from './ledger-format.ts';
import { withLedgerLock } from './ledger-lock.ts';
import { entryOf, loadCheckpointLedger, readCheckpointLedger, writeCheckpointLedger } from './ledger.ts';
import { CHECKPOINT_LIMITS } from './limits.ts';
import { checkpointFolder } from './storage.ts';

const log = createLogger('code-checkpoints');

/** Turns begin and end while another chat may be stuck in a write. */
const TURN_LOCK_WAIT_MS = 5_000;

/** A write was allowed without a question because it could be taken back, and now it cannot. */
export class CodeCheckpointRequiredError extends CodedError {
  constructor() {
    super('code-checkpoint-required', 'The change was not made: the state before it cannot be kept, so ask first');
    this.name = 'CodeCheckpointRequiredError';
  }
}

/**
 * A second context, independent of the turn: it tells that the current write depends on a kept
 * copy.
 */
const codeCheckpointRequiredScope = new AsyncLocalStorage<true>();

/**
 * Outside of `runWithCodeCheckpoint` the store is undefined, which counts as not required.
 */
export const isCheckpointRequired = (): boolean => codeCheckpointRequiredScope.getStore() === true;

/** Within, no file changes unless what it held before is kept. */
export const runWithCodeCheckpoint = <T>(run: () => T): T => codeCheckpointRequiredScope.run(true, run);

/** Runs a turn so that its changes of files can be reviewed and taken back afterwards. */
export async function settleTurnCheckpoint<T>(
  { sessionId, messageId }: Pick<ActiveCheckpointTurn, 'sessionId' | 'messageId'>,
  run: () => Promise<T>,
): Promise<T> {
  // Starts out unadmitted, so nothing can be captured for it until `admitTurn` has loaded the
  // ledger.
  const turn: ActiveCheckpointTurn = {
    sessionId,
    messageId,
    dir: checkpointFolder(),
    unavailable: false,
    deleted: false,
    admitted: false,
    automaticWritesBlocked: false,
  };
  // Has to come before the admission, which copies the flag into the ledger entry.
  if (childAliveSessions.has(sessionId)) markCheckpointTurnUnavailable(turn, 'child alive');
  activeCheckpointTurns.add(turn);
  try {
    // Does not throw when the ledger fails: the turn still runs, without the promise that its
    // changes can be taken back.
    await admitTurn(turn);
    // The await is needed: without it the finally block would end the turn while `run` is still
    // working.
    return await activeCheckpointTurn.run(turn, run);
  } finally {
    // Removed before the ledger is settled, so that the turn is no longer active when its entry is
    // written again.
    activeCheckpointTurns.delete(turn);
    await settleLedger();
  }
}

async function admitTurn(turn: ActiveCheckpointTurn): Promise<void> {
  try {
    await withLedgerLock(async () => {
      const turns = await loadCheckpointLedger();
      // Reached once the lock is held and the ledger is loaded; a timeout or an unreadable ledger
      // leaves it false.
      turn.admitted = true;
      const { sessionId, messageId, unavailable } = turn;
      // The same message may already have an entry. It is then reused with its changes, and can
      // become unavailable here but not available again.
      let entry = entryOf(turns, turn);
      if (!entry) {
        entry = { sessionId, messageId, unavailable, consumed: false, changes: [] };
        turns.push(entry);
      } else if (unavailable) {
        markCheckpointTurnUnavailable(entry, 'child alive');
      }
      await writeCheckpointLedger(turns, entry);
    }, TURN_LOCK_WAIT_MS);
  } catch (error) {
    log.warn('code-checkpoints: a turn could not be opened: %s', errorMessageOf(error));
    recordCheckpointFailure(turn);
  }
}

/** The limits now count the turn, too. */
async function settleLedger(): Promise<void> {
  try {
    await withLedgerLock(async () => writeCheckpointLedger(await loadCheckpointLedger()), TURN_LOCK_WAIT_MS);
  } catch (error) {
    log.warn('code-checkpoints: settle after turn failed: %s', errorMessageOf(error));
  }
}

/**
 * The folder is compared as well, because a turn belongs to the checkpoint folder that was current
 * when it began.
 */
const canCapture = (turn: ActiveCheckpointTurn) =>
  turn.admitted &&
  !turn.deleted &&
  !turn.unavailable &&
  !turn.automaticWritesBlocked &&
  turn.dir === checkpointFolder();

/** Whether a write to these files could be taken back, so that nobody has to be asked first. */
export async function canCheckpointWrite(paths: readonly string[]): Promise<boolean> {
  const turn = activeCheckpointTurn.getStore();
  if (!turn || !canCapture(turn) || paths.length === 0) return false;
  try {
    return await withLedgerLock(async () => {
      const turns = await readCheckpointLedger(true);
      const entry = entryOf(turns, turn);
      // The flags are checked again, since the turn may have been deleted or blocked while this
      // waited for the lock.
      if (!entry || entry.unavailable || entry.consumed || !canCapture(turn)) return false;
      let size = checkpointStorageSize(turns);
      // Two spellings of one path become one canonical path, and its size is counted once.
      for (const path of new Set(paths.map((each) => canonicalCheckpointPath(resolve(each))))) {
        const imageBytes = await imageBytesOf(path);
        if (imageBytes === undefined) return false;
        // Each file costs its image and its ledger entry, on top of what is already stored. The
        // sum grows over all paths, so files that fit one by one can still be refused together.
        size += imageBytes + changeEntrySize(path);
        if (size > CHECKPOINT_LIMITS.maxStorageBytes) return false;
      }
      return canCapture(turn);
    });
  } catch (error) {
    log.warn('checkpoint admission unavailable: %s', errorMessageOf(error));
    // An error counts as a no, so the caller falls back to asking.
    return false;
  }
}

/** Nothing for what cannot be kept. */
async function imageBytesOf(path: string): Promise<number | undefined> {
  let status: BigIntStats;
  try {
    status = await lstat(path, { bigint: true });
  } catch (error) {
    // There is nothing to store for a file that does not exist yet. Zero is an answer here, unlike
    // undefined, which refuses the whole write.
    if (isMissing(error)) return 0;
    throw error;
  }
  // `lstat` does not follow links, so a symbolic link is judged as itself and fails as not being a
  // regular file.
  const isSmallFile = isLoneRegularFile(status) && status.size <= CHECKPOINT_LIMITS.maxFileBytes;
  return isSmallFile ? estimateImageBytes(Number(status.size)) : undefined;
}

/** The session is being deleted: nothing is kept for it any more. */
export async function releaseSessionCheckpoints(sessionId: string): Promise<void> {
  // Set before waiting for the lock, so `canCapture` refuses these turns at once, even if the
  // ledger cannot be changed in time.
  for (const turn of activeTurnsOf(sessionId)) turn.deleted = true;
  try {
    await withLedgerLock(async () => {
      const turns = await loadCheckpointLedger();
      const left = turns.filter((turn) => turn.sessionId !== sessionId);
      // Without an entry for the session the ledger is not written at all.
      if (left.length === turns.length) return;
      turns.splice(0, turns.length, ...left);
      await writeCheckpointLedger(turns);
    }, TURN_LOCK_WAIT_MS);
  } catch (error) {
    log.warn('code-checkpoints: a deleted session was not forgotten: %s', errorMessageOf(error));
  }
}
