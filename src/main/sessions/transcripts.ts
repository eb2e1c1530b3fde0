import { readFileSync, statSync } from 'node:fs';
import { chmod, readFile } from 'node:fs/promises';
import { t } from '../../i18n/runtime.ts';
import type { ChatMessage } from '../../shared/chat-message.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { OWNER_ONLY_FILE, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import type { SessionArtifacts, SessionSearch } from './contracts.ts';
import type { InFlightTurns } from './in-flight-turn.ts';
import { repairInterruptedTurn } from './interrupted-turn.ts';
import { appendJsonlRows, type FileState, parseJsonlRows, toJsonlText } from './jsonl-rows.ts';
import { assignMissingMessageIds, deriveMessageId, messageIdentityList } from './message-ids.ts';
import { computeProgressAppend } from './progress-append.ts';
import { isSafeSessionId, type SessionFolders } from './session-folders.ts';
import { transcriptTurns } from './session-turns.ts';
import { orderToolResultsByCall } from './tool-result-order.ts';
import { normalizeStoredOutputCapture, prepareSessionMessagesForDisk } from './transcript-rows.ts';
import { parseTurnJournalRecord } from './turn-journal-record.ts';

const log = createLogger('sessions');

interface TranscriptNeeds {
  folders: SessionFolders;
  inFlight: InFlightTurns;
  artifacts?: SessionArtifacts;
  search?: SessionSearch;
  /** The last thing the user said before the latest compaction. */
  latestCompactedPrompt(sessionId: string): ChatMessage | undefined;
}

/** What this process knows of a transcript since it last wrote it. Only a file that is still the same is appended to. */
interface TranscriptIdentity extends FileState {
  ids: string[];
}

const identities = new Map<string, TranscriptIdentity>();

export type ProgressResult = 'unchanged' | 'appended' | 'rewritten';

// The messages of the sessions: one file each, a line for every row. While a turn runs the file grows line by line;
// everything else replaces it whole.
export class Transcripts {
  readonly #needs: TranscriptNeeds;
  readonly #reportedRepairs = new Set<string>();

  constructor(needs: TranscriptNeeds) {
    this.#needs = needs;
  }

  async save(sessionId: string, rows: readonly ChatMessage[]): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('saveSession', sessionId);
    await this.#locked(sessionId, async () => {
      await this.#writeWhole(sessionId, rows);
      this.#needs.search?.indexSessionForSearch(sessionId, rows);
    });
  }

  async appendProgress(
    sessionId: string,
    rows: readonly ChatMessage[] | (() => readonly ChatMessage[]),
  ): Promise<ProgressResult> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('appendSessionProgress', sessionId);
    return this.#locked(sessionId, async () => {
      const path = this.#needs.folders.transcript(sessionId);
      const file = statSync(path, { throwIfNoEntry: false });
      const current = typeof rows === 'function' ? rows() : rows; // only now: what is written is how things stand now
      const ids = messageIdentityList(current);
      const known = identities.get(path);
      const isKnown = known && file && file.size === known.size && file.mtimeMs === known.mtimeMs;
      const added = ids && isKnown ? computeProgressAppend(known.ids, ids, current) : null;
      if (!ids || !added) {
        await this.#writeWhole(sessionId, current);
        return 'rewritten';
      }
      if (added.length === 0) return 'unchanged';
      identities.delete(path); // a failure in the middle leaves a file that nobody knows
      const { messages } = prepareSessionMessagesForDisk(sessionId, added, this.#needs.artifacts);
      identities.set(path, { ids, ...(await appendJsonlRows(path, messages)) });
      return 'appended';
    });
  }

  load(sessionId: string): ChatMessage[] | null {
    const stored = this.loadStored(sessionId);
    if (!stored) return null;
    const rows = orderToolResultsByCall(this.#withPrompt(sessionId, this.#withInterruptedTurn(sessionId, stored)));
    const { artifacts } = this.#needs;
    return assignMissingMessageIds(
      sessionId,
      rows.map((row) => normalizeStoredOutputCapture(sessionId, row, artifacts)),
    );
  }

  /** The rows as they lie in the file. */
  loadStored(sessionId: string): ChatMessage[] | null {
    const text = this.read(sessionId);
    if (!text) return null;
    return parseJsonlRows<ChatMessage>(text, () => log.warn({ sessionId }, 'skipping malformed session line'));
  }

  read(sessionId: string): string | null {
    if (!isSafeSessionId(sessionId)) return null;
    try {
      return readFileSync(this.#needs.folders.transcript(sessionId), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error; // whoever takes this for an empty session would save it as one
    }
  }

  whenSaved(sessionId: string): Promise<void> {
    return this.#locked(sessionId, () => undefined);
  }

  /** Runs the removal when nobody writes the transcript. */
  async remove(sessionId: string, removal: (transcript: string) => void | Promise<void>): Promise<void> {
    await this.#locked(sessionId, async () => {
      const path = this.#needs.folders.transcript(sessionId);
      await removal(path);
      identities.delete(path);
    });
  }

  /** The row that a search finds is made anew from the file, or goes with it. */
  async refreshSearch(sessionId: string): Promise<void> {
    const { search } = this.#needs;
    if (!search) return;
    await this.#locked(sessionId, () => {
      const rows = this.load(sessionId);
      if (rows) search.indexSessionForSearch(sessionId, rows);
      else search.deleteSessionFromSearchIndex(sessionId);
    });
  }

  #locked<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> {
    return transcriptTurns.run(this.#needs.folders.transcript(sessionId), work);
  }

  async #writeWhole(sessionId: string, rows: readonly ChatMessage[]): Promise<void> {
    const { folders, artifacts, inFlight } = this.#needs;
    const path = folders.transcript(sessionId);
    identities.delete(path);
    const prepared = prepareSessionMessagesForDisk(sessionId, rows, artifacts);
    const text = toJsonlText(prepared.messages);
    const before = await readFile(path, 'utf8').catch(() => undefined);
    // An unchanged conversation keeps its time, or looking at an old one would move it up the list.
    if (before !== text || !(await isMadePrivate(path))) await writeUtf8FileAtomic(path, text, OWNER_ONLY_FILE);
    inFlight.removeLeftover(sessionId);

    artifacts?.cleanupToolResultArtifacts(sessionId, prepared.keepArtifactKeys);
    artifacts?.cleanupToolOutputArtifacts(sessionId, prepared.keepCaptureIds);
    const ids = messageIdentityList(rows);
    const file = statSync(path, { throwIfNoEntry: false });
    if (ids && file) identities.set(path, { ids, size: file.size, mtimeMs: file.mtimeMs });
  }

  #withInterruptedTurn(sessionId: string, rows: ChatMessage[]): ChatMessage[] {
    const text = this.#needs.inFlight.readLeftover(sessionId);
    if (text === undefined) return rows;
    const record = parseTurnJournalRecord(text);
    if (!record) {
      log.warn({ sessionId }, 'ignoring unreadable turn in-flight record');
      return rows;
    }
    const repaired = repairInterruptedTurn(rows, record, (seed) => deriveMessageId(sessionId, seed), {
      toolResultUnknown: t('be_conversationLoop.hostExitToolResultUnknown'),
    });
    if (!this.#reportedRepairs.has(sessionId)) {
      this.#reportedRepairs.add(sessionId);
      log.info('session: recovered an interrupted turn (%d rows -> %d)', rows.length, repaired.length);
    }
    return repaired;
  }

  /** A conversation always has the request that it is about, even when a compaction took the row away. */
  #withPrompt(sessionId: string, rows: ChatMessage[]): ChatMessage[] {
    if (rows.some(isPrompt)) return rows;
    const prompt = this.#needs.latestCompactedPrompt(sessionId);
    if (!prompt) return rows;
    const firstOther = rows.findIndex((row) => !row.meta?.compactBoundary);
    return rows.toSpliced(firstOther === -1 ? rows.length : firstOther, 0, prompt);
  }
}

export const isPrompt = (row: ChatMessage): boolean => row.role === 'user' && !row.meta?.compactBoundary;

export function invalidSession(operation: string, sessionId: unknown): CodedError {
  return new CodedError('invalid-session-id', `${operation}: invalid sessionId "${String(sessionId)}"`);
}

async function isMadePrivate(path: string): Promise<boolean> {
  try {
    await chmod(path, OWNER_ONLY_FILE);
    return true;
  } catch {
    return false;
  }
}
