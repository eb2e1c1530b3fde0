import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { CodedError } from '../../shared/coded-error.ts';
import { isRecord } from '../../shared/is-record.ts';
import { projectRootEquals } from '../../shared/project-names.ts';
import type { SessionMetadata } from '../../shared/session-rows.ts';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import type { WireBindingRules } from './contracts.ts';
import { boundSessionMetadata, normalizeSessionMetadata } from './metadata-format.ts';
import { PaneSessions } from './pane-sessions.ts';
import { DetachedProjects } from './project-detach.ts';
import { isSafeSessionId, type SessionFolders } from './session-folders.ts';
import { metadataTurns } from './session-turns.ts';
import { invalidSession } from './transcripts.ts';

const log = createLogger('sessions');

const SUFFIX = '.meta.json';

interface MetadataNeeds {
  folders: SessionFolders;
  wireBinding?: WireBindingRules;
}

// What is known of a session besides its messages. A title, a goal and a list of tasks come from different hands at the
// same time: each change is made to what the file holds at its own turn, so none takes back another.
export class SessionMetadataFiles {
  readonly #needs: MetadataNeeds;
  readonly #projects = new DetachedProjects();
  readonly panes = new PaneSessions(() => this.#storedIds().map((id) => [id, this.load(id)?.paneTabId]));

  constructor(needs: MetadataNeeds) {
    this.#needs = needs;
  }

  /** A file that cannot be read counts as none here; whoever changes it is told. */
  load(sessionId: string): SessionMetadata | null {
    if (!isSafeSessionId(sessionId)) throw invalidSession('loadSessionMetadata', sessionId);
    try {
      return this.#read(sessionId);
    } catch (error) {
      log.warn(`loadSessionMetadata failed for ${sessionId}: %s`, error);
      return null;
    }
  }

  exists(sessionId: string): boolean {
    return isSafeSessionId(sessionId) && existsSync(this.#needs.folders.metadata(sessionId));
  }

  async save(sessionId: string, metadata: SessionMetadata): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('saveSessionMetadata', sessionId);
    const bounded = this.#bound(metadata);
    const admit = this.#projects.watch(bounded.projectRoot);
    await this.#locked(sessionId, () => this.#write(sessionId, admit(sessionId, bounded)));
  }

  /** Reads, changes and writes in one turn. Without a file the change starts from nothing; a broken one refuses it. */
  async update(sessionId: string, change: (current: SessionMetadata) => SessionMetadata): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('updateSessionMetadata', sessionId);
    await this.#locked(sessionId, async () => {
      const next = this.#bound(change(this.#readStrictly(sessionId) ?? {}));
      await this.#write(sessionId, this.#projects.admit(sessionId, next));
    });
  }

  countInProject(root: string): number {
    return this.#sessionsInProject(root, 'countSessionsInProject', 'workspace session metadata unreadable').length;
  }

  /** The answer counts the sessions that named the project. */
  async detachProject(root: string): Promise<number> {
    this.#projects.detach(root);
    // A save that asked before the project was gone may still be writing it; every later one is told.
    await Promise.all(this.#storedIds().map((id) => this.#locked(id, () => undefined)));
    const failure = 'workspace session metadata detach incomplete';
    const sessionIds = this.#sessionsInProject(root, 'detachSessionsFromProject', failure);
    for (const sessionId of sessionIds) {
      await this.#locked(sessionId, async () => {
        const current = this.#readStrictly(sessionId);
        if (current) await this.#write(sessionId, this.#projects.admit(sessionId, current));
      });
    }
    return sessionIds.length;
  }

  reattachProject(root: string): void {
    this.#projects.reattach(root);
  }

  /** Runs the removal of a session while nobody can write its metadata. */
  async remove(sessionId: string, removal: (metadataFile: string) => Promise<void>): Promise<void> {
    await this.#locked(sessionId, async () => {
      this.#projects.forgetSession(sessionId);
      await removal(this.#needs.folders.metadata(sessionId));
      this.panes.forget(sessionId);
    });
  }

  #locked<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> {
    return metadataTurns.run(this.#needs.folders.metadata(sessionId), work);
  }

  #bound(metadata: SessionMetadata): SessionMetadata {
    try {
      return boundSessionMetadata(metadata, this.#needs.wireBinding);
    } catch (error) {
      if (!(error instanceof CodedError)) throw error;
      throw new CodedError(error.code, `saveSessionMetadata: ${error.message}`, { cause: error });
    }
  }

  async #write(sessionId: string, metadata: SessionMetadata): Promise<void> {
    await writeUtf8FileAtomic(this.#needs.folders.metadata(sessionId), JSON.stringify(metadata, null, 2));
    this.panes.note(sessionId, metadata.paneTabId);
  }

  #read(sessionId: string): SessionMetadata | null {
    let text: string;
    try {
      text = readFileSync(this.#needs.folders.metadata(sessionId), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
    const value: unknown = JSON.parse(text);
    if (!isRecord(value)) throw new TypeError('not a record');
    return normalizeSessionMetadata(value, this.#needs.wireBinding);
  }

  #readStrictly(sessionId: string): SessionMetadata | null {
    try {
      return this.#read(sessionId);
    } catch (cause) {
      throw new CodedError('SESSION_METADATA_INVALID', 'session metadata unreadable', { cause });
    }
  }

  #storedIds(): string[] {
    return readdirSync(this.#needs.folders.sessions)
      .filter((name) => name.endsWith(SUFFIX))
      .map((name) => name.slice(0, -SUFFIX.length))
      .filter(isSafeSessionId);
  }

  #sessionsInProject(root: string, operation: string, failure: string): string[] {
    return this.#storedIds().filter((sessionId) => {
      try {
        return projectRootEquals(this.#read(sessionId)?.projectRoot, root);
      } catch (cause) {
        const name = cause instanceof Error ? cause.name : typeof cause;
        log.warn(`${operation}: invalid metadata for %s (%s)`, sessionId, name);
        throw new CodedError('SESSION_METADATA_INVALID', failure, { cause });
      }
    });
  }
}
