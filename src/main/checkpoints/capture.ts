/*
 * Wraps each file change of a tool so that the running turn can be taken back later. Under the
 * ledger lock it reads the ledger, stores the original of every file, enters the changes with the
 * hash that each file should have afterwards, and only then runs the tool. When the tool fails,
 * the entries are corrected to what the files really hold. A turn whose originals cannot be kept
 * is marked unavailable and the tool still runs, except where a checkpoint is required: there it
 * is refused. Apart from this, the write is noted as evidence for the terminal when a session is
 * known.
 */
import { resolve } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { countLineChanges } from '../../shared/line-changes.ts';
import type { FileIdentity } from '../files/file-identity.ts';
import { createLogger } from '../logging/logger.ts';
import { currentToolInvocation } from '../tool-execution/invocation-context.ts';
import {
  activeCheckpointTurn,
  type ActiveCheckpointTurn,
  activeTurnsOf,
  markCheckpointTurnUnavailable,
  recordCheckpointFailure,
  type UnavailableReason,
} from './active-turns.ts';
import {
  canonicalCheckpointPath,
  checkpointContentHash,
  decodeCheckpointText,
  readCheckpointFile,
} from './checkpoint-file.ts';
import { checkpointStorageSize, type CodeCheckpointChange, type CodeCheckpointTurn } from './ledger-format.ts';
import { withLedgerLock } from './ledger-lock.ts';
import { entryOf, loadCheckpointLedger, writeCheckpointLedger } from './ledger.ts';
import { CHECKPOINT_LIMITS } from './limits.ts';
import { loadCheckpointImage, storeCheckpointImage, verifyCheckpointImage } from './storage.ts';
import { captureTerminalBaseline } from './terminal-baseline.ts';
import { terminalFileEvidence } from './terminal-evidence.ts';
import { CodeCheckpointRequiredError, isCheckpointRequired } from './turn-scope.ts';

const log = createLogger('code-checkpoints');

/** What a tool is about to do to one file. */
export type FileMutation =
  | { readonly path: string; readonly content: string | Uint8Array | null }
  /** The file will hold what the other one holds now. */
  | { readonly path: string; readonly copyFrom: string };

/** Tells which file a write left at a path. */
export type ReportWritten = (path: string, identity: FileIdentity) => void;

/**
 * Keeps what the files hold, then lets the tool change them. One such change must not begin inside another: the outer one
 * would wait for itself.
 */
export async function withCheckpointedMutation<T>(
  mutations: readonly FileMutation[],
  run: (written: ReportWritten) => Promise<T>,
): Promise<T> {
  const sessionId = activeCheckpointTurn.getStore()?.sessionId ?? currentToolInvocation()?.sessionId;
  // Without a session there is nobody to record evidence for, so the reports of the tool are
  // dropped. Checkpoint rules still apply.
  if (sessionId === undefined) return captureBeforeMutation(mutations, () => run(() => {}));

  // Undefined means that the baseline could not be taken. The write goes on all the same, and the
  // gap is handed on to `recordWrite`.
  const baselines = new Map<string, string | null | undefined>();
  for (const { path } of mutations) {
    try {
      // Must happen before the tool runs, since the earlier state is gone afterwards.
      baselines.set(path, await captureTerminalBaseline(resolve(path)));
    } catch (error) {
      log.warn('terminal review baseline unavailable: %s', errorMessageOf(error));
      baselines.set(path, undefined);
    }
  }
  return captureBeforeMutation(mutations, async () => {
    const identities = new Map<string, FileIdentity>();
    const result = await run((path, identity) => void identities.set(resolve(path), identity));
    // Nothing is recorded for a failed tool, whether it answers an error or throws, as a throw
    // leaves this function at the await above.
    if (!isErrorResult(result)) {
      for (const [path, before] of baselines) {
        // Both sides resolve the path, so a tool may report it in another spelling than the
        // mutation used. Without a report the identity is undefined.
        await terminalFileEvidence.recordWrite(sessionId, path, before, identities.get(resolve(path)));
      }
    }
    return result;
  });
}

/**
 * Tools can also report failure as a value, which has to be handled like a throw.
 */
const isErrorResult = (result: unknown): boolean => isRecord(result) && result['isError'] === true;

function assertCheckpointPossible(turn: ActiveCheckpointTurn | undefined): void {
  // The flags of the turn refuse a write only where a checkpoint is required. Elsewhere the tool
  // goes on without one.
  if (!isCheckpointRequired()) return;
  if (!turn || turn.deleted || turn.unavailable || turn.automaticWritesBlocked) throw new CodeCheckpointRequiredError();
}

/** Without a place to keep the file's state the tool works all the same, unless it was let pass for the sake of it. */
async function captureBeforeMutation<T>(mutations: readonly FileMutation[], run: () => Promise<T>): Promise<T> {
  const turn = activeCheckpointTurn.getStore();
  // Refuses early, without waiting for the lock.
  assertCheckpointPossible(turn);
  if (!turn || turn.deleted) return run();
  // Held until the tool has finished, so the ledger loaded inside stays the one that the later
  // writes build on.
  return withLedgerLock(async () => {
    // Asked again because the turn may have been deleted or marked while this call waited for the
    // lock.
    assertCheckpointPossible(turn);
    const capture = await captureFiles(turn, mutations);
    if (!capture) {
      // `captureFiles` may just have set one of the flags. Then a required checkpoint stops the
      // tool here, before it touches a file.
      assertCheckpointPossible(turn);
      return run();
    }
    return capture.mutate(run);
  });
}

const blockAutomaticWrites = (turn: ActiveCheckpointTurn) => {
  if (isCheckpointRequired()) turn.automaticWritesBlocked = true;
};

/** Answers nothing when the turn's changes can no longer be taken back. */
async function captureFiles(
  turn: ActiveCheckpointTurn,
  mutations: readonly FileMutation[],
): Promise<Capture | undefined> {
  let turns: CodeCheckpointTurn[];
  try {
    turns = await loadCheckpointLedger();
  } catch (error) {
    log.warn('code-checkpoints: the ledger cannot be read: %s', errorMessageOf(error));
    // The ledger cannot take the mark now, so it is noted in memory to be folded in later.
    recordCheckpointFailure(turn);
    return undefined;
  }
  const entry = entryOf(turns, turn);
  if (entry?.consumed && isCheckpointRequired()) throw new CodeCheckpointRequiredError();
  // A turn that has lost one change cannot be taken back in full, so later changes are not
  // captured for it either.
  if (!entry || entry.unavailable || turn.unavailable) {
    await markTurnUnsupported(turns, turn, 'unsupported edits');
    return undefined;
  }
  if (isCheckpointRequired()) {
    try {
      // An automatic write is acceptable only while everything before it can still be restored. A
      // lost image sets the flag but does not end the capture: the check in
      // `#requireUnchangedFiles` then refuses the tool and removes its entries.
      for (const change of entry.changes) await verifyCheckpointImage(turn.dir, change);
    } catch (error) {
      log.warn('code-checkpoints: an earlier state is lost: %s', errorMessageOf(error));
      blockAutomaticWrites(turn);
    }
  }
  let captured: CodeCheckpointChange[];
  try {
    captured = await readOriginals(turn.dir, mutations);
  } catch (error) {
    log.warn('code-checkpoints: a file cannot be kept: %s', errorMessageOf(error));
    // Set before the ledger is written, because that write can fail and the block must hold even
    // then.
    blockAutomaticWrites(turn);
    await markTurnUnsupported(turns, turn, 'uncapturable original');
    return undefined;
  }
  const capture = new Capture(turn, turns, entry, captured);
  return (await capture.store()) ? capture : undefined;
}

/**
 * Answers one change for each file, even if a call names the file twice. For a file that goes from
 * x to y to z, the first pass stores x with the hash of y, and the second only replaces that hash
 * with the one of z.
 */
async function readOriginals(dir: string, mutations: readonly FileMutation[]): Promise<CodeCheckpointChange[]> {
  const captured = new Map<string, CodeCheckpointChange>();
  for (const mutation of mutations) {
    // The canonical path is the key, so two names of one file meet in one entry.
    const path = canonicalCheckpointPath(resolve(mutation.path));
    const original = await readCheckpointFile(path);
    const next = await contentAfter(mutation);
    // The new content is limited too, not only the original. Null has no length and passes.
    if (next && next.length > CHECKPOINT_LIMITS.maxFileBytes) throw new Error('Code checkpoint file limit exceeded');
    const afterHash = checkpointContentHash(next);
    const known = captured.get(path);
    if (known) known.afterHash = afterHash;
    else {
      const image = await storeCheckpointImage(dir, original.bytes);
      captured.set(path, { path, ...image, mode: original.mode, afterHash });
    }
  }
  return [...captured.values()];
}

async function contentAfter(mutation: FileMutation): Promise<Uint8Array | null> {
  if ('copyFrom' in mutation) {
    // Read before any mutation has run, so the hash describes what the source holds at this
    // moment.
    const source = await readCheckpointFile(canonicalCheckpointPath(resolve(mutation.copyFrom)));
    return source.bytes;
  }
  // Text is hashed as UTF-8, the default of `Buffer.from`.
  return typeof mutation.content === 'string' ? Buffer.from(mutation.content) : mutation.content;
}

/** The states that one call of a tool keeps, from before it acts until it is known what it did. */
class Capture {
  readonly #turn: ActiveCheckpointTurn;
  /**
   * The whole ledger as it was loaded, since each write stores all of it.
   */
  readonly #turns: CodeCheckpointTurn[];
  /**
   * An element of `#turns`: what is changed here goes out with the next write.
   */
  readonly #entry: CodeCheckpointTurn;
  /**
   * The same objects that `store` puts into the entry. Setting a hash or a count on them edits the
   * ledger, and `#drop` finds them by identity.
   */
  readonly #changes: CodeCheckpointChange[];

  constructor(
    turn: ActiveCheckpointTurn,
    turns: CodeCheckpointTurn[],
    entry: CodeCheckpointTurn,
    changes: CodeCheckpointChange[],
  ) {
    this.#turn = turn;
    this.#turns = turns;
    this.#entry = entry;
    this.#changes = changes;
  }

  /** Answers false when there is no room for them. */
  async store(): Promise<boolean> {
    const turn = this.#turn;
    const entry = this.#entry;
    entry.changes.push(...this.#changes);
    if (isCheckpointRequired() && checkpointStorageSize(this.#turns) > CHECKPOINT_LIMITS.maxStorageBytes) {
      // The ledger is still written, without the new changes. `mutate` then meets the block and
      // refuses before the tool runs.
      this.#drop(this.#changes);
      blockAutomaticWrites(turn);
    }
    try {
      await this.#write();
    } catch (error) {
      if (isCheckpointRequired()) {
        blockAutomaticWrites(turn);
        this.#drop(this.#changes);
        // The failed write may have left the new changes behind, so the ledger is written once
        // more without them. If that fails as well, both errors are passed on.
        await this.#write().catch((second: unknown) => {
          throw new AggregateError([error, second], 'Code checkpoint rollback failed');
        });
      }
      throw error;
    }
    // The entry was available before the write, so a mark found now was set on the way. The
    // running turn has to carry it too.
    if (!entry.unavailable) return true;
    markCheckpointTurnUnavailable(turn, 'storage limit');
    return false;
  }

  async mutate<T>(run: () => Promise<T>): Promise<T> {
    // Stands outside the try: if this fails the tool has not acted, and there is nothing to find
    // out about its changes.
    await this.#requireUnchangedFiles();
    try {
      const result = await run();
      // After success the expected hashes are left as they are. Only a failure makes it necessary
      // to look at the files.
      if (isErrorResult(result)) await this.#keepWhatHappened();
      return result;
    } catch (error) {
      await this.#keepWhatHappened();
      throw error;
    } finally {
      // Counts are an extra. A failure here is logged and must not replace the result or the error
      // of the tool.
      await this.#recordVerifiedCounts().catch((error: unknown) =>
        log.warn('checkpoint line counts unavailable: %s', errorMessageOf(error)),
      );
    }
  }

  async #requireUnchangedFiles(): Promise<void> {
    try {
      for (const { path, beforeHash } of this.#changes) {
        // Between the capture and now another program may have written the file. The stored
        // original would then be the wrong one to go back to, so an unreadable or different file
        // ends the call.
        const now = await readCheckpointFile(path).catch(() => undefined);
        if (now && checkpointContentHash(now.bytes) === beforeHash) continue;
        throw new Error('File changed before checkpointed mutation');
      }
      // Inside the try, so that a refusal also takes the new entries out of the ledger again.
      assertCheckpointPossible(this.#turn);
    } catch (error) {
      this.#drop(this.#changes);
      await this.#write();
      throw error;
    }
  }

  /** A tool that fails may have changed some files, and some of them in part. */
  async #keepWhatHappened(): Promise<void> {
    const unchanged: CodeCheckpointChange[] = [];
    for (const change of this.#changes) {
      const now = await readCheckpointFile(change.path).catch(() => undefined);
      if (!now) continue; // a restore will find it unreadable, too
      const hash = checkpointContentHash(now.bytes);
      // If a tool writes the first of two files and then fails, the second still has its old hash
      // and is dropped, while the first gets the hash of what was really written.
      if (hash === change.beforeHash) unchanged.push(change);
      else change.afterHash = hash;
    }
    this.#drop(unchanged);
    // The write must not throw, or its error would hide the one of the tool. The turn is marked
    // unavailable instead.
    await this.#write().catch((error: unknown) => {
      log.warn('code-checkpoints: the changes of a failed tool are unknown: %s', errorMessageOf(error));
      recordCheckpointFailure(this.#turn);
    });
  }

  async #recordVerifiedCounts(): Promise<void> {
    let isCounted = false;
    for (const change of this.#changes) {
      // All changes of this turn to the same file, oldest first. Counts go to the last one and
      // cover the whole chain: if one call adds 2 lines and the next adds 3, the second change
      // carries 5.
      const chain = this.#entry.changes.filter(({ path }) => path === change.path);
      // A change that was dropped is not in the chain and is skipped here as well.
      if (chain.at(-1) !== change || !isUnbroken(chain)) continue;
      const { bytes } = await readCheckpointFile(change.path);
      // The file must hold what the entry promises, or the counts would describe something else.
      if (checkpointContentHash(bytes) !== change.afterHash) continue;
      const before = decodeCheckpointText(await loadCheckpointImage(this.#turn.dir, chain[0]!));
      const { added, removed, exact } = countLineChanges(before, decodeCheckpointText(bytes));
      if (!exact) continue;
      change.addedLines = added;
      change.removedLines = removed;
      isCounted = true;
    }
    if (isCounted) await this.#write();
  }

  #drop(changes: readonly CodeCheckpointChange[]): void {
    this.#entry.changes = this.#entry.changes.filter((change) => !changes.includes(change));
  }

  #write(): Promise<void> {
    return writeCheckpointLedger(this.#turns, this.#entry);
  }
}

/**
 * Each change must start from what the one before left. A to B, then B to C is unbroken. A to B,
 * then X to C is not: the file was changed in between, and those lines are not the turn's.
 */
const isUnbroken = (chain: readonly CodeCheckpointChange[]): boolean =>
  chain.every(({ beforeHash }, index) => index === 0 || chain[index - 1]!.afterHash === beforeHash);

async function markTurnUnsupported(
  turns: CodeCheckpointTurn[],
  turn: ActiveCheckpointTurn,
  reason: UnavailableReason | (string & {}),
): Promise<void> {
  const { sessionId, messageId } = turn;
  markCheckpointTurnUnavailable(turn, reason);
  const entry = entryOf(turns, turn);
  // Marking the entry also empties its changes. A turn that is not in the ledger yet gets an
  // entry, so the mark outlives the running turn.
  if (entry) markCheckpointTurnUnavailable(entry, reason);
  else turns.push({ sessionId, messageId, unavailable: true, consumed: false, changes: [] });
  await writeCheckpointLedger(turns);
}

/** For changes whose originals nobody can keep: those in a container, or of a whole folder. */
export async function markCheckpointUnsupported(sessionId?: string, reason = 'unsupported edits'): Promise<void> {
  const current = activeCheckpointTurn.getStore();
  if (isCheckpointRequired()) {
    // Blocks the later automatic writes of the turn too, not only this call.
    if (current) current.automaticWritesBlocked = true;
    throw new CodeCheckpointRequiredError();
  }
  // Without a session only the current turn is meant. With one, all its running turns are, as it
  // is not known which of them made the change.
  const found = sessionId === undefined ? [current] : activeTurnsOf(sessionId);
  const turns = found.filter((turn) => turn !== undefined && !turn.deleted) as ActiveCheckpointTurn[];
  if (turns.length === 0) return;
  // Marked in memory before waiting for the lock, so captures that begin meanwhile already see it.
  for (const turn of turns) markCheckpointTurnUnavailable(turn, reason);
  try {
    await withLedgerLock(async () => {
      const ledger = await loadCheckpointLedger();
      for (const turn of turns) await markTurnUnsupported(ledger, turn, reason);
    });
  } catch (error) {
    log.warn('code-checkpoints: a turn was not marked: %s', errorMessageOf(error));
    // The tool is not stopped by a ledger that fails. The marks wait in memory until they can be
    // folded in.
    for (const turn of turns) recordCheckpointFailure(turn);
  }
}
