import { chmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { randomUUID } from 'node:crypto';
import type { SessionStoreName } from '../../shared/session-rows.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';

// Where a store keeps its conversations. Ids become file names, so whatever takes an id from outside asks here first
// whether it is one.

const SESSION_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,199}$/;

export const isSafeSessionId = (value: unknown): value is string => typeof value === 'string' && SESSION_ID.test(value);
export const isValidSessionId = isSafeSessionId;

export const createSessionId = (): string => randomUUID();

// The side chat and the sub-agents keep theirs apart, or the user's own list would show them.
const STORE_FOLDERS: Readonly<Record<SessionStoreName, string>> = {
  main: '',
  'side-chat': 'side-chat',
  subagent: 'sub-agents',
};

export class SessionFolders {
  readonly home: string;
  readonly name: SessionStoreName;
  /** Holds the conversations: their files, and a folder for each. */
  readonly sessions: string;
  readonly snapshots: string;
  readonly search: string;

  constructor(name: SessionStoreName, home: string = qorHome()) {
    this.home = home;
    this.name = name;
    this.sessions = join(home, STORE_FOLDERS[name], 'sessions');
    this.snapshots = join(home, STORE_FOLDERS[name], 'snapshots');
    this.search = join(home, STORE_FOLDERS[name], 'search');
  }

  transcript = (sessionId: string): string => join(this.sessions, `${sessionId}.jsonl`);
  metadata = (sessionId: string): string => join(this.sessions, `${sessionId}.meta.json`);
  /** What belongs to a conversation besides its text: stored results, captured output, the record of a running turn. */
  folder = (sessionId: string): string => join(this.sessions, sessionId);
  inFlightTurn = (sessionId: string): string => join(this.sessions, sessionId, 'turn-in-flight.json');
  snapshotFolder = (sessionId: string): string => join(this.snapshots, sessionId);
  snapshot = (sessionId: string, compactNum: number): string => join(this.snapshots, sessionId, `${compactNum}.jsonl`);
  /** Shared by all stores: the file tools keep one. */
  diffCache = (sessionId: string): string => join(this.home, 'diff-cache', sessionId);
  mainActiveState = (): string => join(this.sessions, '.main-active.json');

  ensure(): void {
    ensureOwnerOnlyFolder(this.sessions);
  }

  /** Every writer of a session's folder makes it here: one that others may enter is refused by the capture of output. */
  ensureSessionFolder(sessionId: string): string {
    this.ensure();
    return ensureOwnerOnlyFolder(this.folder(sessionId));
  }
}

function ensureOwnerOnlyFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: OWNER_ONLY_FOLDER });
  if (process.platform !== 'win32') chmodSync(path, OWNER_ONLY_FOLDER); // the umask, or an older version, may have opened it
  return path;
}
