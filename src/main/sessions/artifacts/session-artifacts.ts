/*
 * Decides how long stored tool results and captured command output stay beside a session's
 * transcript. Reading and writing are passed on to the two stores; what is added here is the
 * knowledge of who still needs a file. A capture is kept while the conversation or a snapshot
 * names it, or while it is unpublished, that is, from its start or copy until a save names it or
 * it is abandoned. Pruning happens after a save and before a new capture, and is skipped when the
 * snapshots cannot be read.
 */
import { existsSync, readFileSync } from 'node:fs';
import type {
  ChatMessage,
  OutputCaptureMeta,
  ToolResultMessage,
  ToolResultTruncation,
} from '../../../shared/chat-message.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SessionArtifacts, ToolOutputCaptureHandle, ToolResultArtifact } from '../contracts.ts';
import { parseJsonlRows } from '../jsonl-rows.ts';
import type { SessionFolders } from '../session-folders.ts';
import { referencesOf, SnapshotReferences } from './snapshot-references.ts';
import { ToolOutputArtifactStore } from './tool-output-store.ts';
import { toolResultArtifactKey, ToolResultArtifacts } from './tool-result-artifacts.ts';

const log = createLogger('sessions');

/** What a session store keeps beside its transcripts, and for how long. */
export class SessionArtifactFiles implements SessionArtifacts {
  readonly #folders: SessionFolders;
  readonly #results: ToolResultArtifacts;
  readonly #output: ToolOutputArtifactStore;
  readonly #snapshots: SnapshotReferences;
  /** Captures that no saved file refers to yet. */
  readonly #unpublished = new Map<string, Set<string>>();

  constructor(folders: SessionFolders) {
    this.#folders = folders;
    this.#results = new ToolResultArtifacts(folders);
    this.#output = new ToolOutputArtifactStore(folders.sessions);
    this.#snapshots = new SnapshotReferences(folders);
  }

  writeToolResultArtifact(sessionId: string, row: ToolResultMessage, truncated: ToolResultTruncation): boolean {
    return this.#results.writeToolResultArtifact(sessionId, row, truncated);
  }

  loadToolResultArtifact(sessionId: string, toolUseId: string): ToolResultArtifact | null {
    return this.#results.loadToolResultArtifact(sessionId, toolUseId);
  }

  toolResultArtifactKey(toolUseId: string): string {
    return toolResultArtifactKey(toolUseId);
  }

  /**
   * The keys named by snapshots are handed over as a function, so they are looked up on demand.
   */
  cleanupToolResultArtifacts(sessionId: string, keep: ReadonlySet<string>): void {
    this.#results.cleanup(sessionId, keep, () => this.loadCheckpointToolResultArtifactKeys(sessionId));
  }

  /**
   * An empty set says that snapshots need nothing; undefined says that this could not be found
   * out, and the two must not be confused.
   */
  loadCheckpointToolResultArtifactKeys(sessionId: string): Set<string> | undefined {
    const references = this.#snapshots.find(sessionId);
    return references && new Set([...references.toolUseIds].map(toolResultArtifactKey));
  }

  startToolOutputCapture(sessionId: string, toolUseId: string): ToolOutputCaptureHandle {
    // The pruning runs inside start, before room is measured, so that files no longer needed do
    // not use up the limit.
    const capture = this.#output.start(sessionId, toolUseId, () => this.#pruneUnsaved(sessionId));
    const { captureId } = capture;
    const unpublished = this.#unpublishedOf(sessionId).add(captureId);
    return {
      captureId,
      append: (bytes) => capture.append(bytes),
      waitForDrain: () => capture.waitForDrain(),
      finish: async (interrupted) => {
        const info = await capture.finish(interrupted);
        // An unavailable capture has no output to protect.
        if (info.status === 'unavailable') unpublished.delete(captureId);
        return info;
      },
      // Deletes no file; the capture merely loses its protection for the next pruning.
      abandon: () => void unpublished.delete(captureId),
    };
  }

  validateReference(sessionId: string, toolUseId: string, capture: OutputCaptureMeta): boolean {
    return this.#output.validateReference(sessionId, toolUseId, capture);
  }

  loadToolOutputArtifact(sessionId: string, toolUseId: string, capture: OutputCaptureMeta): string | null {
    return this.#output.read(sessionId, toolUseId, capture);
  }

  cleanupToolOutputArtifacts(sessionId: string, keep: ReadonlySet<string>): void {
    // Captures named by the save leave the unpublished set here. Otherwise they would stay
    // protected after a later save had dropped them.
    this.markCapturesPublished(sessionId, keep);
    this.#prune(sessionId, keep);
  }

  /**
   * From here on, references in the transcript or a snapshot are all that holds these captures.
   */
  markCapturesPublished(sessionId: string, captureIds: ReadonlySet<string>): void {
    for (const captureId of captureIds) this.#unpublished.get(sessionId)?.delete(captureId);
  }

  async copyToolOutputArtifacts(sourceId: string, targetId: string, messages: readonly ChatMessage[]): Promise<void> {
    for (const row of messages) {
      const capture = row.role === 'tool_result' ? row.meta?.outputArtifact : undefined;
      if (row.role !== 'tool_result' || !capture) continue;
      try {
        const isCopied = await this.#output.copy(sourceId, targetId, row.toolUseId, capture);
        // The target has not been saved with this reference yet, so a pruning before that would
        // take the copy away.
        if (isCopied) this.#unpublishedOf(targetId).add(capture.captureId);
      } catch (error) {
        // The new session says of this one result that its output is not there.
        log.warn({ sourceId, targetId }, 'captured output was not copied: %s', errorMessageOf(error));
      }
    }
  }

  /**
   * The set is stored even when new and empty, because a capture's handle keeps hold of it and
   * must change the same set that pruning reads.
   */
  #unpublishedOf(sessionId: string): Set<string> {
    const unpublished = this.#unpublished.get(sessionId) ?? new Set();
    this.#unpublished.set(sessionId, unpublished);
    return unpublished;
  }

  /** Room for a new capture is made of what no message refers to any more. */
  #pruneUnsaved(sessionId: string): void {
    // What counts is the transcript on disk. Captures known only to the running conversation are
    // covered by the unpublished set.
    const path = this.#folders.transcript(sessionId);
    const rows = existsSync(path) ? parseJsonlRows<ChatMessage>(readFileSync(path, 'utf8'), () => undefined) : [];
    this.#prune(sessionId, referencesOf(rows).captureIds);
  }

  #prune(sessionId: string, keep: ReadonlySet<string>): void {
    // Spares the reading of snapshots for sessions that never captured anything.
    if (!this.#output.hasCaptures(sessionId)) return;
    const snapshots = this.#snapshots.find(sessionId);
    if (!snapshots) return;
    // With a in the transcript, b in a snapshot and c unpublished, a stored d is the one that
    // goes.
    this.#output.prune(sessionId, keep.union(snapshots.captureIds).union(this.#unpublishedOf(sessionId)));
  }
}
