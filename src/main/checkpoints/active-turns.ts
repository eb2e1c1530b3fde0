import { AsyncLocalStorage } from 'node:async_hooks';
import { createLogger } from '../logging/logger.ts';
import type { CodeCheckpointTurn } from './ledger-format.ts';
import { checkpointFolder } from './storage.ts';

const log = createLogger('code-checkpoints');

/** A turn that is running. */
export interface ActiveCheckpointTurn {
  readonly sessionId: string;
  readonly messageId: string;
  /** The storage that it began with. */
  readonly dir: string;
  unavailable: boolean;
  /** Its session was deleted while it ran. */
  deleted: boolean;
  /** Its entry is in the ledger. */
  admitted: boolean;
  /** What cannot be taken back is no longer written without a question. */
  automaticWritesBlocked: boolean;
}

export type UnavailableReason =
  | 'child alive'
  | 'read error'
  | 'pruned record'
  | 'storage limit'
  | 'invalid ledger'
  | 'unsupported edits'
  | 'uncapturable original';

export const activeCheckpointTurns = new Set<ActiveCheckpointTurn>();

/** Follows everything that a turn starts. */
export const activeCheckpointTurn = new AsyncLocalStorage<ActiveCheckpointTurn>();

export const activeTurnsOf = (sessionId: string): ActiveCheckpointTurn[] =>
  [...activeCheckpointTurns].filter((turn) => turn.dir === checkpointFolder() && turn.sessionId === sessionId);

export function markCheckpointTurnUnavailable(
  turn: ActiveCheckpointTurn | CodeCheckpointTurn,
  reason: UnavailableReason | (string & {}),
): void {
  if (!turn.unavailable) log.info({ sessionId: turn.sessionId, reason }, 'changes of a turn cannot be taken back');
  turn.unavailable = true;
  if ('changes' in turn) turn.changes = [];
}

interface PendingMark {
  readonly dir: string;
  readonly sessionId: string;
  /** By message: whether the turn may have had changes in the ledger. */
  readonly turns: Map<string, boolean>;
}

// Turns that must become unavailable, noted while the ledger could not be written.
const pendingMarks = new Map<string, PendingMark>();

const markKey = (dir: string, sessionId: string) => `${dir}\0${sessionId}`;

export const hasPendingMark = (sessionId: string): boolean => pendingMarks.has(markKey(checkpointFolder(), sessionId));

/** The ledger cannot tell what the turn changes from here on. */
export function recordCheckpointFailure(turn: ActiveCheckpointTurn): void {
  markCheckpointTurnUnavailable(turn, 'read error');
  const { dir, sessionId, messageId, admitted } = turn;
  const key = markKey(dir, sessionId);
  const mark = pendingMarks.get(key) ?? { dir, sessionId, turns: new Map<string, boolean>() };
  mark.turns.set(messageId, admitted || mark.turns.get(messageId) === true);
  pendingMarks.set(key, mark);
}

/** Answers what forgets the marks again. One that is made meanwhile stays. */
export function foldPendingMarks(dir: string, turns: CodeCheckpointTurn[]): () => void {
  const folded: [string, PendingMark][] = [];
  for (const [key, mark] of pendingMarks) {
    if (mark.dir !== dir) continue;
    folded.push([key, mark]);
    const ofSession = turns.filter(({ sessionId }) => sessionId === mark.sessionId);
    for (const [messageId, hadChanges] of mark.turns) {
      const entry = ofSession.find((turn) => turn.messageId === messageId);
      if (entry) {
        markCheckpointTurnUnavailable(entry, 'read error');
        continue;
      }
      // Its changes lie between the earlier turns and the files of today.
      if (hadChanges) for (const earlier of ofSession) markCheckpointTurnUnavailable(earlier, 'pruned record');
      turns.push({ sessionId: mark.sessionId, messageId, unavailable: true, consumed: false, changes: [] });
    }
  }
  const sizes = new Map(folded.map(([key, mark]) => [key, mark.turns.size]));
  return () => {
    for (const [key, mark] of folded) {
      if (pendingMarks.get(key) === mark && mark.turns.size === sizes.get(key)) pendingMarks.delete(key);
    }
  };
}
