/*
 * Puts the files of a session back to their state before a chosen turn, under the ledger lock. The
 * turns from that one on are folded into one change per file, and each file on disk is compared
 * with the recorded hashes; a conflict ends the attempt with no file replaced. New contents are
 * then staged beside their targets, the comparison is repeated, and only after that are files
 * swapped or removed and the ledger rewritten. The `staged` map is shared between these steps, so
 * that leftovers can be deleted whatever the outcome.
 */
import { randomUUID } from 'node:crypto';
import { open, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { childAliveSessions } from '../conversation/sub-agents/child-alive-sessions.ts';
import { retryTransient } from '../files/retry-transient.ts';
import { createLogger } from '../logging/logger.ts';
import { ensureFileAccess } from '../shell-analysis/paths/file-admission.ts';
import { activeTurnsOf } from './active-turns.ts';
import { checkpointContentHash, readCheckpointFile } from './checkpoint-file.ts';
import type { CodeCheckpointChange, CodeCheckpointTurn } from './ledger-format.ts';
import { withLedgerLock } from './ledger-lock.ts';
import { loadCheckpointLedger, writeCheckpointLedger } from './ledger.ts';
import type { CheckpointScope } from './review.ts';
import { checkpointFolder, loadCheckpointImage } from './storage.ts';

const log = createLogger('code-checkpoints');

export type RestoreAnswer =
  | { ok: true }
  | { ok: false; error: 'code-checkpoint-unavailable' | 'code-restore-failed' }
  | { ok: false; error: 'code-restore-conflict'; conflictingFiles: string[] };

const refused = (error: 'code-checkpoint-unavailable' | 'code-restore-failed'): RestoreAnswer => ({ ok: false, error });
const conflict = (paths: readonly string[]): RestoreAnswer => ({
  ok: false,
  error: 'code-restore-conflict',
  conflictingFiles: paths.toSorted(),
});

/** Gives every file that was changed from a turn on the content that it had before the turn. */
export async function restoreCodeCheckpoint(
  sessionId: string,
  messageId: string,
  scope: CheckpointScope | (() => CheckpointScope),
): Promise<RestoreAnswer> {
  const staged = new Map<string, string>();
  let answer: RestoreAnswer;
  try {
    answer = await withLedgerLock(async () => {
      try {
        return await restore(sessionId, messageId, typeof scope === 'function' ? scope : () => scope, staged);
      } finally {
        // Still inside the lock, and after success too. Files that were renamed into place have
        // left the map, so only unused ones are deleted.
        await removeStaged(staged);
      }
    });
  } catch (error) {
    log.warn('code-checkpoints: files could not be restored: %s', errorMessageOf(error));
    answer = refused('code-restore-failed');
  }
  return answer;
}

async function restore(
  sessionId: string,
  messageId: string,
  scope: () => CheckpointScope,
  staged: Map<string, string>,
): Promise<RestoreAnswer> {
  if (childAliveSessions.has(sessionId)) return refused('code-checkpoint-unavailable');
  const turns = await loadCheckpointLedger();
  const ofSession = turns.filter((turn) => turn.sessionId === sessionId);
  const from = ofSession.findIndex((turn) => turn.messageId === messageId);
  // An unknown message gives index -1, and `ofSession[-1]` is undefined, so it is refused like a
  // consumed turn.
  const target = ofSession[from];
  if (!target || target.consumed) return refused('code-checkpoint-unavailable');
  const affected = ofSession.slice(from);
  // One later turn with unknown changes is enough to refuse, since the chain of hashes could not
  // be followed through it.
  if (affected.some(({ unavailable }) => unavailable) || activeTurnsOf(sessionId).length > 0) {
    return refused('code-checkpoint-unavailable');
  }

  const { changes, broken } = collapse(affected);
  const first = await compare(changes, scope);
  if (first.refused !== undefined) return conflict([first.refused]);
  const conflicts = new Set([...broken, ...first.conflicts]);
  if (conflicts.size > 0) return conflict([...conflicts]);

  for (const change of first.toChange) await stage(change, staged);
  // Writing took time; nothing has been replaced yet.
  const second = await compare(changes, scope);
  if (second.refused !== undefined) return conflict([second.refused]);
  if (second.conflicts.length > 0) return conflict(second.conflicts);

  // There is no rollback. A throw in this loop leaves the earlier files restored and the ledger as
  // it was, so the same restore can be asked for again.
  for (const { path, before } of first.toChange) {
    if (before === null) await retryTransient(() => rm(path, { force: true }));
    else {
      await retryTransient(() => rename(staged.get(path)!, path));
      // The temporary name no longer exists, so cleanup has nothing to do for it.
      staged.delete(path);
    }
  }
  // These are the same objects that `turns` holds, so editing them edits the ledger that is
  // written below.
  for (const turn of affected) {
    turn.changes = [];
    turn.consumed = true;
  }
  // The target stays usable, and its entry now says that each file ends as it began. The turns
  // after it remain consumed and are refused from here on.
  target.consumed = false;
  target.changes = changes.map((change) => ({ ...change, afterHash: change.beforeHash }));
  await writeCheckpointLedger(turns, target);
  return { ok: true };
}

/** From the state before the first change of a file to the state after its last. */
function collapse(turns: readonly CodeCheckpointTurn[]): { changes: CodeCheckpointChange[]; broken: string[] } {
  const files = new Map<string, CodeCheckpointChange>();
  const broken = new Set<string>();
  for (const change of turns.flatMap((turn) => turn.changes)) {
    const { path, before, beforeHash, storageBytes, mode, afterHash } = change;
    const known = files.get(path);
    if (!known) {
      // A copy, because `afterHash` is moved forward below and the ledger's own entry must not
      // change with it.
      files.set(path, { path, before, beforeHash, storageBytes, mode, afterHash });
      continue;
    }
    // Each change must start where the last one ended. h1 to h2 and then h2 to h3 becomes h1 to h3
    // with the first image. If the second starts at h9, something else wrote in between and the
    // path is broken.
    if (known.afterHash !== beforeHash) broken.add(path);
    known.afterHash = afterHash;
  }
  return { changes: [...files.values()], broken: [...broken] };
}

interface Comparison {
  refused?: string;
  conflicts: string[];
  toChange: CodeCheckpointChange[];
}

/** A file that already holds what it is to get back is no conflict: an earlier attempt may have ended half way. */
async function compare(changes: readonly CodeCheckpointChange[], scope: () => CheckpointScope): Promise<Comparison> {
  const result: Comparison = { conflicts: [], toChange: [] };
  for (const change of changes) {
    const { path, before, beforeHash, afterHash } = change;
    // A truthy answer is a refusal. The scope is asked for again for each file, so a change of it
    // during the restore counts.
    if (ensureFileAccess(path, scope(), 'write')) return { ...result, refused: path };
    // A file that cannot be read ends up among the conflicts.
    const file = await readCheckpointFile(path).catch(() => undefined);
    const hash = file && checkpointContentHash(file.bytes);
    if (file && hash === beforeHash) continue;
    // Content is staged in the file's own folder, so that folder must still exist. A removal needs
    // none.
    if (file && hash === afterHash && (before === null || (await isFolder(dirname(path)))))
      result.toChange.push(change);
    else result.conflicts.push(path);
  }
  return result;
}

const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  );

async function stage(change: CodeCheckpointChange, staged: Map<string, string>): Promise<void> {
  const { path, mode } = change;
  const bytes = await loadCheckpointImage(checkpointFolder(), change);
  // The file did not exist before the turn; it will be removed, and there is nothing to stage.
  if (bytes === null) return;
  // In the target's folder, so that the rename stays on one file system and replaces the file in
  // one step.
  const temporary = join(dirname(path), `.qor-restore-${randomUUID()}`);
  await using file = await open(temporary, 'wx', 0o600);
  // Noted before the first byte is written, so that a half-written file is cleaned up as well.
  staged.set(path, temporary);
  await file.writeFile(bytes);
  await file.chmod(mode);
  // The content should be on disk before a rename lets it take the place of the old file.
  await file.sync();
}

async function removeStaged(staged: ReadonlyMap<string, string>): Promise<void> {
  for (const temporary of staged.values()) await rm(temporary, { force: true });
}
