/*
 * Finds out which stored results and captures are still named by a session's snapshots. The
 * references of the .jsonl files in the snapshot folder are merged into one answer, and a single
 * unreadable file makes that answer undefined. What was found in a file is remembered by path and
 * reused while size and modification time stay the same. The rule for what counts as a reference
 * is shared with the pruning of transcripts.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { parseOutputCaptureMeta } from '../../conversation/history/output-capture.ts';
import { createLogger } from '../../logging/logger.ts';
import { parseJsonlRows } from '../jsonl-rows.ts';
import type { SessionFolders } from '../session-folders.ts';
import { isHostStubText, parseArtifactUnavailable, parseToolResultTruncation } from '../tool-result-meta.ts';

const log = createLogger('sessions');

export interface StoredReferences {
  toolUseIds: Set<string>;
  captureIds: Set<string>;
}

/**
 * Size and time together tell whether the remembered references still fit the file.
 */
interface KnownFile extends StoredReferences {
  size: number;
  mtimeMs: number;
}

// Stored results that the conversation itself no longer names may still be named by what it was before a compaction.
// Those files are written once, so each is read once.
export class SnapshotReferences {
  readonly #folders: SessionFolders;
  readonly #known = new Map<string, KnownFile>();

  constructor(folders: SessionFolders) {
    this.#folders = folders;
  }

  /** Nothing when a snapshot cannot be read: then nobody can say what may go. */
  find(sessionId: string): StoredReferences | undefined {
    const folder = this.#folders.snapshotFolder(sessionId);
    const found: StoredReferences = { toolUseIds: new Set(), captureIds: new Set() };
    for (const name of filesOf(folder)) {
      try {
        const { toolUseIds, captureIds } = this.#read(join(folder, name));
        // union makes a new set, so the remembered sets of a file are never added to.
        found.toolUseIds = found.toolUseIds.union(toolUseIds);
        found.captureIds = found.captureIds.union(captureIds);
      } catch (error) {
        log.warn(`loadCheckpointToolResultArtifactKeys: failed to scan ${name}: ${errorMessageOf(error)}`);
        // A partial answer would look complete and let files go that this snapshot may still name.
        return undefined;
      }
    }
    return found;
  }

  #read(path: string): KnownFile {
    // Taken before reading: if the file changes in between, the older values no longer match at
    // the next call and it is read again.
    const { size, mtimeMs } = statSync(path);
    const known = this.#known.get(path);
    if (known?.size === size && known.mtimeMs === mtimeMs) return known;
    const read = { size, mtimeMs, ...referencesOf(parseJsonlRows(readFileSync(path, 'utf8'), () => undefined)) };
    this.#known.set(path, read);
    return read;
  }
}

/**
 * The two kinds follow different rules. A tool use counts when its row is a stub or marked as
 * truncated and its artifact is not noted as unavailable; a capture counts wherever a result
 * carries a valid description of it.
 */
export function referencesOf(rows: readonly ChatMessage[]): StoredReferences {
  const results = rows.filter((row) => row.role === 'tool_result');
  const stored = results.filter(
    ({ content, meta }) =>
      !parseArtifactUnavailable(meta?.artifactUnavailable) &&
      (isHostStubText(content) || parseToolResultTruncation(meta?.truncated) !== undefined),
  );
  // A missing or malformed description adds nothing, because flatMap drops the empty array.
  return {
    toolUseIds: new Set(stored.map(({ toolUseId }) => toolUseId)),
    captureIds: new Set(results.flatMap(({ meta }) => parseOutputCaptureMeta(meta?.outputArtifact)?.captureId ?? [])),
  };
}

function filesOf(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => name.endsWith('.jsonl'));
  } catch {
    return []; // it was never compacted
  }
}
