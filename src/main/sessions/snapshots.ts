/*
 * Writes, reads and prunes the rows that a conversation held at each compaction, one JSONL file
 * per session and compactNum. The session's metadata lists the checkpoints, and the number ties a
 * checkpoint to its file and to the boundary row in the transcript. Saves wait in snapshotTurns,
 * the last in the order of turns, so work inside such a turn must not wait for a metadata or
 * transcript turn. Pruning goes the other way round: it removes files first and then changes the
 * metadata in an update of its own.
 */
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import type { ChatMessage } from '../../shared/chat-message.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import type { SessionArtifacts } from './contracts.ts';
import { parseJsonlRows, toJsonlText } from './jsonl-rows.ts';
import type { SessionMetadataFiles } from './session-metadata.ts';
import { isSafeSessionId, type SessionFolders } from './session-folders.ts';
import { snapshotTurns } from './session-turns.ts';
import { normalizeStoredOutputCapture, prepareSessionMessagesForDisk } from './transcript-rows.ts';
import { invalidSession, isPrompt } from './transcripts.ts';

const log = createLogger('sessions');

interface SnapshotNeeds {
  folders: SessionFolders;
  metadata: SessionMetadataFiles;
  artifacts?: SessionArtifacts;
}

// What a conversation held when it was compacted: one can look at it again, and branch off from there.
export class CompactionSnapshots {
  readonly #needs: SnapshotNeeds;

  constructor(needs: SnapshotNeeds) {
    this.#needs = needs;
  }

  async save(sessionId: string, compactNum: number, rows: readonly ChatMessage[]): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('saveCheckpointSnapshot', sessionId);
    const { folders, artifacts } = this.#needs;
    const path = folders.snapshot(sessionId, compactNum);
    // The path is the key, so saves of the same snapshot follow one another while those of other
    // numbers need not wait.
    await snapshotTurns.run(path, async () => {
      const { messages, keepCaptureIds } = prepareSessionMessagesForDisk(sessionId, rows, artifacts);
      await writeUtf8FileAtomic(path, toJsonlText(messages));
      // This comes after the write: if that fails, the captures are not marked as published for a
      // snapshot that does not exist.
      artifacts?.markCapturesPublished(sessionId, keepCaptureIds);
    });
  }

  /**
   * Null means an unusable id or number, or no such file. Any other read error is thrown, so it is
   * not mistaken for a missing snapshot.
   */
  load(sessionId: string, compactNum: number): ChatMessage[] | null {
    if (!isSafeSessionId(sessionId) || !Number.isSafeInteger(compactNum)) return null;
    const { folders, artifacts } = this.#needs;
    let text: string;
    try {
      text = readFileSync(folders.snapshot(sessionId, compactNum), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
    const rows = parseJsonlRows<ChatMessage>(text, () =>
      log.warn({ sessionId, compactNum }, 'skipping malformed checkpoint snapshot line'),
    );
    return rows.map((row) => normalizeStoredOutputCapture(sessionId, row, artifacts));
  }

  /**
   * Takes the snapshot with the highest number, wherever its checkpoint stands in the list, and
   * the last prompt in it. Undefined when there are no numbered checkpoints, no file or no prompt.
   */
  latestPrompt(sessionId: string): ChatMessage | undefined {
    const latest = latestCompactNum(this.#needs.metadata.load(sessionId)?.checkpoints);
    return latest === undefined ? undefined : this.load(sessionId, latest)?.findLast(isPrompt);
  }

  /** A rewind to before a compaction takes back what that compaction left behind. */
  async pruneDiscardedByRewind(sessionId: string, removedRows: readonly ChatMessage[]): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('pruneCheckpointsDiscardedByRewind', sessionId);
    const { folders, metadata } = this.#needs;
    // An empty array drops the row from flatMap, so a removed boundary 2 followed by an answer
    // gives the set {2}.
    const discarded = new Set(
      removedRows.flatMap(({ meta }) =>
        meta?.compactBoundary && Number.isSafeInteger(meta.compactNum) ? meta.compactNum! : [],
      ),
    );
    const isDiscarded = ({ compactNum }: { compactNum?: number }) =>
      compactNum !== undefined && discarded.has(compactNum);
    // Without a matching checkpoint neither files nor metadata are touched.
    if (!metadata.load(sessionId)?.checkpoints?.some(isDiscarded)) return;

    // A file that is already gone is no error because of force. Other failures are logged and the
    // loop goes on, so the metadata is still brought up to date.
    for (const compactNum of discarded) {
      try {
        await rm(folders.snapshot(sessionId, compactNum), { force: true });
      } catch (error) {
        log.warn(
          { sessionId, compactNum },
          'pruneCheckpointsDiscardedByRewind: failed to remove snapshot: %s',
          errorMessageOf(error),
        );
      }
    }
    await metadata.update(sessionId, ({ checkpoints = [], summaryPreamble, ...rest }) => {
      // This must look at the checkpoints before the filter, for a kept one can't be discarded and
      // the preamble would then survive each rewind. Of 1, 2 and 3 with 2 discarded, the latest is
      // 3 and the preamble stays; with 3 discarded it goes.
      const latest = latestCompactNum(checkpoints);
      const kept = checkpoints.filter((checkpoint) => !isDiscarded(checkpoint));
      return {
        ...rest,
        ...(summaryPreamble !== undefined && !(latest !== undefined && discarded.has(latest)) && { summaryPreamble }),
        ...(kept.length > 0 && { checkpoints: kept }),
      };
    });
  }
}

export function latestCompactNum(checkpoints: readonly { compactNum?: number }[] = []): number | undefined {
  const nums = checkpoints.flatMap(({ compactNum }) => compactNum ?? []);
  // Math.max of nothing is -Infinity, so an empty list has to be caught first.
  return nums.length > 0 ? Math.max(...nums) : undefined;
}
