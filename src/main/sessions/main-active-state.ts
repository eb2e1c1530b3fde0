/*
 * Reads and writes one small file that records whether to resume the main conversation and which
 * session that was. Loading checks the stored value field by field and also looks up the session's
 * metadata, so the answer can differ from what the file says. Both mark methods replace the whole
 * record through the same write.
 */
import { readFileSync } from 'node:fs';
import { isRecord } from '../../shared/is-record.ts';
import type { MainActiveSessionState } from '../../shared/session-rows.ts';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import { isSafeSessionId, type SessionFolders } from './session-folders.ts';
import type { SessionMetadataFiles } from './session-metadata.ts';
import { metadataTurns } from './session-turns.ts';
import { EPOCH } from './tool-result-meta.ts';

const log = createLogger('sessions');

// Whether the main chat goes on with its last conversation at the next start, or begins a new one.
export class MainActiveState {
  readonly #path: string;
  readonly #metadata: SessionMetadataFiles;

  constructor(folders: SessionFolders, metadata: SessionMetadataFiles) {
    this.#path = folders.mainActiveState();
    this.#metadata = metadata;
  }

  load(): MainActiveSessionState | null {
    try {
      return this.#parse(JSON.parse(readFileSync(this.#path, 'utf8')));
    } catch (error) {
      // No file yet is a normal case and stays silent. Other failures, including an error thrown
      // while parsing, are logged and also give null.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') log.warn('loadMainActiveSessionState failed: %s', error);
      return null;
    }
  }

  markResume(sessionId: string): Promise<void> {
    return this.#write('resume', sessionId);
  }

  markFresh(): Promise<void> {
    return this.#write('fresh', null);
  }

  #parse(value: unknown): MainActiveSessionState | null {
    if (!isRecord(value)) return null;
    const { mainActiveMode, mainActiveSessionId: id } = value;
    // An unknown mode voids the whole record, whereas a bad time or id below only falls back to a
    // default.
    if (mainActiveMode !== 'resume' && mainActiveMode !== 'fresh') return null;
    const updatedAt = typeof value.updatedAt === 'string' ? value.updatedAt : EPOCH;
    // An unsafe id becomes null while the mode stays, so callers can meet `resume` without a
    // session.
    const mainActiveSessionId = isSafeSessionId(id) ? id : null;
    // The metadata are read only for an id that passed the check above.
    const isRoutine = mainActiveSessionId && this.#metadata.load(mainActiveSessionId)?.sessionKind === 'routine';
    return mainActiveMode === 'resume' && isRoutine
      ? { mainActiveMode: 'fresh', mainActiveSessionId: null, updatedAt } // a routine's run is not the user's conversation
      : { mainActiveMode, mainActiveSessionId, updatedAt };
  }

  async #write(mainActiveMode: 'resume' | 'fresh', mainActiveSessionId: string | null): Promise<void> {
    // The time is taken when the call is made, before the write gets its turn.
    const state: MainActiveSessionState = { mainActiveMode, mainActiveSessionId, updatedAt: new Date().toISOString() };
    await metadataTurns.run(this.#path, () => writeUtf8FileAtomic(this.#path, JSON.stringify(state)));
  }
}
