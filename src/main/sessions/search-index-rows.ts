import { existsSync, readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import type { ChatMessage } from '../../shared/chat-message.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { displaySafeLabel } from '../../shared/display-safe-text.ts';
import { maskAuthorizationValues } from '../../shared/dlp/authorization-values.ts';
import { scrubCredentialShapes } from '../../shared/dlp/credential-shapes.ts';
import { isPiiRedactionEnabled, maskSensitiveData } from '../../shared/dlp/personal-data.ts';
import { projectRootKey } from '../../shared/project-names.ts';
import { sanitizeDisplayText } from '../../shared/session-title.ts';
import { createLogger } from '../logging/logger.ts';
import type { SessionSearch } from './contracts.ts';
import {
  type SessionIndexInput,
  SessionSearchIndex,
  type SessionSearchHit,
  type SessionSearchOptions,
} from './search-index.ts';
import { isSafeSessionId } from './session-folders.ts';
import { deriveSessionSummary } from './session-summary.ts';
import type { SessionStore } from './session-store.ts';

const log = createLogger('sessions');

const SUFFIX = '.jsonl';

type Store = Pick<SessionStore, 'folders' | 'loadSession' | 'loadSessionMetadata'>;

// Keeps one row for each conversation of a store. The index is open only while it is used, so that it can be deleted
// and made again at any time.
export class SessionSearchRows implements SessionSearch {
  readonly #store: Store;
  #isClosed = false;

  constructor(store: Store) {
    this.#store = store;
  }

  searchSessions(text: string, options: SessionSearchOptions = {}): SessionSearchHit[] {
    if (Array.from(text.trim()).length < 2) return [];
    const { projectRoot } = options;
    const query = { ...options, ...(projectRoot !== undefined && { projectRoot: projectRootKey(projectRoot) ?? '' }) };
    const hits = this.#withIndex((index) => index.query(text, query)) ?? [];
    return hits.map(({ title, ...hit }) => {
      const shownTitle = sanitizeDisplayText(title ?? '');
      return {
        ...hit,
        ...(shownTitle !== '' && { title: shownTitle }),
        matchedMessage: maskSensitiveData(displaySafeLabel(hit.matchedMessage), { pii: isPiiRedactionEnabled() })
          .masked,
      };
    });
  }

  /** Null for a conversation that holds nothing to be found, or that is gone. */
  buildIndexInput(sessionId: string, messages: readonly ChatMessage[]): SessionIndexInput | null {
    const content = searchableText(messages);
    const file = statSync(this.#store.folders.transcript(sessionId), { throwIfNoEntry: false });
    if (content === '' || !file) return null;
    const metadata = this.#store.loadSessionMetadata(sessionId);
    const { routineId, routineTitle, projectRoot, sessionKind = 'main' } = metadata ?? {};
    return {
      sessionId,
      content,
      timestamp: new Date(Math.floor(file.mtimeMs)).toISOString(),
      sessionKind,
      routineId: routineId ?? '',
      projectRoot: projectRootKey(projectRoot) ?? '',
      title: metadata?.title ?? deriveSessionSummary(sessionId, messages, routineTitle).title,
    };
  }

  indexSessionForSearch(sessionId: string, messages: readonly ChatMessage[]): void {
    const input = this.buildIndexInput(sessionId, messages);
    this.#withIndex((index) => (input ? index.upsertSession(input) : index.deleteSession(sessionId)));
  }

  deleteSessionFromSearchIndex(sessionId: string): void {
    this.#withIndex((index) => index.deleteSession(sessionId));
  }

  /** For the start: an index that holds everything is trusted, any other is completed while the application runs. */
  async verifyOrRebuildSearchIndex(): Promise<void> {
    const { search } = this.#store.folders;
    const index = new SessionSearchIndex(search);
    // Most people never use a side chat or a sub-agent: a database for nothing would cost every start its opening.
    if (!existsSync(index.getDbPath()) && this.#storedSessionIds().length === 0) return;
    try {
      const isOpen = index.open();
      const canContinue = isOpen && index.isRebuilding;
      if (isOpen && !canContinue && index.rowCount() > 0) return;
      const sessionIds = this.#storedSessionIds();
      if (isOpen && sessionIds.length === 0) {
        index.isRebuilding = false;
        return;
      }
      log.info('search index rebuild starting (%d session file(s))', sessionIds.length);
      if (!canContinue) {
        index.close();
        await SessionSearchIndex.deleteFile(search);
        if (!index.open()) {
          log.warn('search index rebuild failed: could not reopen index after reset');
          return;
        }
      }
      index.isRebuilding = true;
      if (!(await this.#refreshAll(index, sessionIds))) return;
      index.isRebuilding = false;
      log.info('search index rebuild complete (%d row(s))', index.rowCount());
    } finally {
      index.close();
    }
  }

  async repairAllSessionSearchRowsForProjectDetach(): Promise<void> {
    const { search } = this.#store.folders;
    const index = new SessionSearchIndex(search);
    try {
      if (!index.open()) {
        for (const end of ['', '-wal', '-shm']) await rm(index.getDbPath() + end, { force: true });
        if (!index.open()) throw new Error('search index could not be opened after reset');
      }
      await this.#refreshAll(index, this.#storedSessionIds());
    } catch (cause) {
      const message = 'workspace session search index repair failed';
      throw new CodedError('SESSION_SEARCH_INDEX_REPAIR_FAILED', message, { cause });
    } finally {
      index.close();
    }
  }

  /** A rebuild that is still running stops, and goes on with the next start. */
  closeSearchIndex(): void {
    this.#isClosed = true;
  }

  /** Answers false when the application ended before the last session. */
  async #refreshAll(index: SessionSearchIndex, sessionIds: readonly string[]): Promise<boolean> {
    for (const sessionId of sessionIds) {
      await setImmediate(); // the user works meanwhile
      if (this.#isClosed) return false;
      const messages = this.#load(sessionId);
      const input = messages && this.buildIndexInput(sessionId, messages);
      if (input) index.replaceSession(input);
      else index.removeSession(sessionId);
    }
    const known = new Set(this.#storedSessionIds());
    for (const sessionId of index.sessionIds()) if (!known.has(sessionId)) index.removeSession(sessionId);
    return true;
  }

  /** A conversation that cannot be read now is left out, and found again after its next save. */
  #load(sessionId: string): ChatMessage[] | null {
    try {
      return this.#store.loadSession(sessionId);
    } catch {
      return null;
    }
  }

  #storedSessionIds(): string[] {
    return readdirSync(this.#store.folders.sessions)
      .filter((name) => name.endsWith(SUFFIX))
      .map((name) => name.slice(0, -SUFFIX.length))
      .filter(isSafeSessionId)
      .toSorted();
  }

  #withIndex<T>(work: (index: SessionSearchIndex) => T): T | undefined {
    const index = new SessionSearchIndex(this.#store.folders.search);
    try {
      return index.open() ? work(index) : undefined;
    } finally {
      index.close();
    }
  }
}

/** What the user and the assistant said. Secrets stay where they were said: this would be a second file that has them. */
function searchableText(messages: readonly ChatMessage[]): string {
  const texts = messages.flatMap(({ role, content, meta }) => {
    if (role === 'tool_result' || meta?.compactBoundary || meta?.requestOnly || meta?.resumesInterruptedTurn) return [];
    if (typeof content === 'string') return content;
    return content.flatMap((part) => (part.type === 'text' ? part.text : []));
  });
  return scrubCredentialShapes(maskAuthorizationValues(texts.join('\n').trim()), 'precise');
}
