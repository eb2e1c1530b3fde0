/*
 * Builds the review of a session's latest turn: for each changed file its operation, line counts
 * and diff hunks. Under the ledger lock it makes sure that the session is at rest, reads the
 * ledger, joins repeated changes of one file and describes each against the file on disk. Then it
 * reads the files again and checks the session and workspace once more, so that a change in the
 * meantime gives an error and not a mixed answer. Inner steps throw, and the exported entry turns
 * that into an answer with a code.
 */
import { realpath } from 'node:fs/promises';
import { relative, resolve, sep } from 'node:path';
import type { TurnReview, TurnReviewFile } from '../../contract/types/chat.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { countLineChanges, countTextLines } from '../../shared/line-changes.ts';
import { childAliveSessions } from '../conversation/sub-agents/child-alive-sessions.ts';
import { createLogger } from '../logging/logger.ts';
import { activeTurnsOf, hasPendingMark } from './active-turns.ts';
import {
  canonicalCheckpointPath,
  type CheckpointFile,
  checkpointContentHash,
  decodeCheckpointText,
  readCheckpointFile,
} from './checkpoint-file.ts';
import { computeDiffHunks } from './diff-hunks.ts';
import type { CodeCheckpointChange, CodeCheckpointTurn } from './ledger-format.ts';
import { withLedgerLock } from './ledger-lock.ts';
import { readCheckpointLedger } from './ledger.ts';
import { checkpointFolder, loadCheckpointImage } from './storage.ts';

const log = createLogger('code-checkpoints');

export interface CheckpointScope {
  readonly cwd: string;
  readonly extraAllowedDirectories: readonly string[];
}

export interface TurnReviewOptions {
  /** Only these, as the review shows them. */
  readonly selectedPaths?: readonly string[];
  /** Also files that changed since the turn, as they are now. */
  readonly currentDetails?: boolean;
}

export type TurnReviewAnswer = { ok: true; review: TurnReview } | { ok: false; error: string };

/**
 * A class of its own, so that only these codes are passed on. Another `CodedError`, such as that
 * of a nested lock, is logged and becomes `turn-review-failed`.
 */
class TurnReviewError extends CodedError {}

/**
 * For a turn that has no review to give; `stale` is for one whose records no longer agree with
 * each other or with what is found.
 */
const unavailable = () => new TurnReviewError('turn-review-unavailable');
const stale = () => new TurnReviewError('turn-review-stale');

/** What the latest turn of a session changed in files. */
export async function reviewTurnChanges(
  sessionId: string,
  turnId: string,
  scope: () => CheckpointScope,
  options: TurnReviewOptions = {},
): Promise<TurnReviewAnswer> {
  try {
    return { ok: true, review: await withLedgerLock(() => review(sessionId, turnId, scope, options)) };
  } catch (error) {
    if (error instanceof TurnReviewError) return { ok: false, error: error.code };
    log.warn('code-checkpoints: a turn cannot be reviewed: %s', errorMessageOf(error));
    return { ok: false, error: 'turn-review-failed' };
  }
}

/**
 * Called before and after the reading, because a turn or a child can start while files are
 * awaited.
 */
function assertAtRest(sessionId: string): void {
  const isBusy = childAliveSessions.has(sessionId) || hasPendingMark(sessionId) || activeTurnsOf(sessionId).length > 0;
  if (isBusy) throw unavailable();
}

async function review(
  sessionId: string,
  turnId: string,
  scope: () => CheckpointScope,
  { selectedPaths, currentDetails = false }: TurnReviewOptions,
): Promise<TurnReview> {
  assertAtRest(sessionId);
  // Strictly, so that a look at a turn never sets a ledger aside. Pending marks are not folded in
  // here, which is why a session that has one was refused above.
  const turns = await readCheckpointLedger(true);
  // Only the last entry of the session counts. The id of an older turn is refused even though its
  // record exists.
  const turn = turns.findLast((entry) => entry.sessionId === sessionId);
  if (!turn || turn.messageId !== turnId || turn.unavailable || turn.consumed) throw unavailable();

  const root = resolve(scope().cwd);
  const changes = groupChanges(turn, await selectionOf(root, selectedPaths));
  const files: TurnReviewFile[] = [];
  const seen: { change: ChangedFile; displayPath: string; hash: string | null }[] = [];
  for (const change of changes) {
    const displayPath = await turnReviewDisplayPath(root, change.path);
    const file = await readOrStale(change.path);
    const hash = checkpointContentHash(file.bytes);
    if (!currentDetails && hash !== change.last.afterHash) throw stale();
    // Noted before the skip below, so that a file that is not listed is still checked again at the
    // end.
    seen.push({ change, displayPath, hash });
    // Changed and changed back: h1 to h2 to h1 leaves nothing to show.
    if (change.first.beforeHash === change.last.afterHash) continue;
    files.push(await describe(change, { sessionId, turnId, displayPath, file, hash }));
  }
  // Reading takes time, and the answer must speak of one moment.
  for (const { change, displayPath, hash } of seen) {
    const now = await readOrStale(change.path);
    // The shown path is compared too, since the root can resolve to another place by now.
    const isSame =
      checkpointContentHash(now.bytes) === hash && (await turnReviewDisplayPath(root, change.path)) === displayPath;
    if (!isSame) throw stale();
  }
  assertAtRest(sessionId);
  if (resolve(scope().cwd) !== root) throw stale();
  return { sessionId, turnId, workspaceRoot: root, files };
}

async function selectionOf(
  root: string,
  paths: readonly string[] | undefined,
): Promise<ReadonlySet<string> | undefined> {
  // Without a selection the whole turn is reviewed, while an empty selection is an error.
  if (!paths) return undefined;
  if (paths.length === 0) throw unavailable();
  const realRoot = await realpath(root);
  // Shown paths are relative to the real root, so they are resolved against it. The whole path of
  // a file elsewhere passes through `resolve` as it is.
  return new Set(paths.map((path) => canonicalCheckpointPath(resolve(realRoot, path))));
}

interface ChangedFile {
  readonly path: string;
  readonly first: CodeCheckpointChange;
  readonly last: CodeCheckpointChange;
}

function groupChanges({ changes }: CodeCheckpointTurn, selected: ReadonlySet<string> | undefined): ChangedFile[] {
  const files = new Map<string, ChangedFile>();
  for (const change of changes) {
    const { path, beforeHash } = change;
    if (selected && !selected.has(path)) continue;
    const known = files.get(path);
    // A change that does not start where the last one ended means that something else wrote to the
    // file during the turn.
    if (known && known.last.afterHash !== beforeHash) throw stale();
    // `first` stays and `last` moves on: h1 to h2 and h2 to h3 keep the image of h1 and the final
    // hash h3.
    files.set(path, { path, first: known?.first ?? change, last: change });
  }
  // Some selected path was not changed by this turn. The whole request is refused, not just that
  // path.
  if (selected && files.size < selected.size) throw unavailable();
  return [...files.values()];
}

async function readOrStale(path: string): Promise<CheckpointFile> {
  try {
    // The `await` is needed: without it a rejection would pass by the catch.
    return await readCheckpointFile(path);
  } catch {
    throw stale();
  }
}

/** Relative to the workspace. A file elsewhere shows its whole path, and no message can point into it. */
export async function turnReviewDisplayPath(root: string, path: string): Promise<string> {
  const realRoot = await realpath(root).catch(() => root);
  const shown = relative(realRoot, path);
  // With the root `/w`, `/w/a/b.ts` is shown as `a/b.ts`. `/x/c.ts` would give `../x/c.ts`, so its
  // whole path is shown, as it is for the root itself.
  const isInside = shown !== '' && !shown.startsWith(`..${sep}`) && resolve(realRoot, shown) === path;
  return (isInside ? shown : path).replaceAll(sep, '/');
}

interface Described {
  readonly sessionId: string;
  readonly turnId: string;
  readonly displayPath: string;
  readonly file: CheckpointFile;
  readonly hash: string | null;
}

async function describe(
  { first, last, path }: ChangedFile,
  { sessionId, turnId, displayPath, file, hash }: Described,
): Promise<TurnReviewFile> {
  const { bytes } = file;
  const image = await loadCheckpointImage(checkpointFolder(), first);
  const before = textOrNothing(image);
  const current = textOrNothing(bytes);
  const isText = before !== undefined && current !== undefined;
  const matches = hash === last.afterHash;
  // Lines are counted only while the file is as the turn left it. Otherwise, or when the count is
  // not exact, the numbers recorded with the last change are used, and 0 if there are none.
  const counts = isText && matches ? countLineChanges(before, current) : undefined;
  const { addedLines, removedLines } = last;
  const isRecorded = addedLines !== undefined && removedLines !== undefined;
  const lineCount = countTextLines(current ?? '');
  // One side is absent: the file was created by the turn, or is not there now.
  const isWhole = first.before === null || bytes === null;
  // Only a file outside the workspace is shown by its own path, so a difference means that it lies
  // inside.
  const isInside = displayPath !== path.replaceAll(sep, '/');
  return {
    path: displayPath,
    bytes: bytes?.length ?? 0,
    lineCount,
    added: counts?.exact ? counts.added : (addedLines ?? 0),
    removed: counts?.exact ? counts.removed : (removedLines ?? 0),
    operation: first.before === null ? 'create' : last.afterHash === null ? 'delete' : 'modify',
    countsKnown: counts?.exact === true || isRecorded,
    referenceable: matches && isText && bytes !== null && lineCount > 0 && isInside,
    hunks: isText ? computeDiffHunks(before, current, isWhole, JSON.stringify([sessionId, turnId, displayPath])) : [],
  };
}

/** A picture that the agent copied has changed, too; only its lines cannot be shown. */
function textOrNothing(bytes: Buffer | null): string | undefined {
  try {
    return decodeCheckpointText(bytes);
  } catch {
    return undefined;
  }
}
