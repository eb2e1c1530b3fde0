/*
 * Stores one row of searchable text per session in an SQLite full-text table and answers queries
 * with excerpts, newest first. A caller opens the index, works on it and closes it again; while it
 * is closed, writes do nothing and queries find nothing. The row number ties the two tables
 * together, and both are changed in one transaction so that they cannot drift apart.
 * upsertSession, deleteSession and query log their failures, while replaceSession and
 * removeSession throw them.
 */
import { chmodSync, closeSync, mkdirSync, openSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { errorMessageOf } from '../../shared/error-message.ts';
import { escapeRegExp } from '../../shared/escape-regexp.ts';
import type { SessionKind } from '../../shared/session-rows.ts';
import { isUnicodeBoundary } from '../../shared/text-window.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';

const log = createLogger('sessions');

export interface SessionIndexInput {
  sessionId: string;
  content: string;
  timestamp: string;
  sessionKind: SessionKind;
  routineId?: string;
  projectRoot?: string;
  title?: string;
}

export interface SessionSearchOptions {
  kind?: SessionKind | 'all';
  routineId?: string;
  projectRoot?: string;
  /**
   * Takes effect only together with projectRoot: rows that have no project, stored as an empty
   * string, then count too.
   */
  includeUnscoped?: boolean;
  limit?: number;
}

export interface SessionSearchHit {
  sessionId: string;
  title?: string;
  matchedMessage: string;
  timestamp: string;
  sessionKind: SessionKind;
}

const SEARCH_RESULT_LIMIT = 50;
const SHORTEST_QUERY = 2;
/** The tokenizer cuts text into pieces of three characters and finds nothing shorter. */
const TRIGRAM = 3;
const EXCERPT_CHARS = 160;
const EXCERPT_LEAD = 40;

/**
 * The insert lists its values in this order, and its eight placeholders are the row number and
 * these seven.
 */
const COLUMNS = ['sessionId', 'content', 'timestamp', 'sessionKind', 'routineId', 'projectRoot', 'title'] as const;
type Row = Record<(typeof COLUMNS)[number], string>;

// Rows are numbered by their time, so that the newest hits come first without reading all of them. The second table
// knows the number of each session.
const SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE VIRTUAL TABLE IF NOT EXISTS sessions_fts USING fts5(
    sessionId UNINDEXED, content, timestamp UNINDEXED, sessionKind UNINDEXED, routineId UNINDEXED,
    projectRoot UNINDEXED, title UNINDEXED, tokenize='trigram');
  CREATE TABLE IF NOT EXISTS session_rows (number INTEGER PRIMARY KEY, sessionId TEXT NOT NULL UNIQUE);
`;
/**
 * Room for the rows of one millisecond. A time of some 1.7e12 ms gives a number near 1.7e15, below
 * 2^53, so it stays exact as a JavaScript number.
 */
const ROWS_PER_MILLISECOND = 1_000;
/**
 * Kept in the user_version of the database, which is 0 in a new file, so a new index carries no
 * mark.
 */
const REBUILDING = 2;

/**
 * Finds conversations by what was said in them. Everything here can be made again from the transcripts, so a failure
 * costs hits and nothing else.
 */
export class SessionSearchIndex {
  readonly #folder: string;
  #database: DatabaseSync | undefined;

  constructor(searchFolder: string) {
    this.#folder = searchFolder;
  }

  /**
   * Close the index first. The two companions go with the database they belong to. Errors are
   * swallowed, so a caller learns only from the next open whether the index is usable.
   */
  static async deleteFile(searchFolder: string): Promise<void> {
    const path = join(searchFolder, 'index.db');
    const files = [path, `${path}-wal`, `${path}-shm`];
    await Promise.all(files.map((file) => rm(file, { force: true }).catch(() => undefined)));
  }

  getDbPath(): string {
    return join(this.#folder, 'index.db');
  }

  open(): boolean {
    if (this.#database) return true;
    const path = this.getDbPath();
    let database: DatabaseSync | undefined;
    try {
      mkdirSync(this.#folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
      closeSync(openSync(path, 'a', OWNER_ONLY_FILE)); // its companions take their mode from it
      const { DatabaseSync: Database } = process.getBuiltinModule('node:sqlite');
      database = new Database(path, { timeout: 1_000 });
      // A file that is no database fails here at the latest. The field is set only afterwards, so
      // a failed open leaves the index closed.
      database.exec(SCHEMA);
      this.#database = database;
    } catch (error) {
      log.warn('open failed: %s', errorMessageOf(error));
      if (database?.isOpen) database.close();
      return false;
    }
    // The modes above apply only to what is newly created; a folder or file that was there before
    // is narrowed here.
    this.#makePrivate(path);
    return true;
  }

  close(): void {
    try {
      this.#database?.close();
    } catch {
      // Closed it is, one way or the other.
    }
    this.#database = undefined;
  }

  /** -1 when nobody can say. */
  rowCount(): number {
    try {
      return Number(this.#database?.prepare('SELECT COUNT(*) AS c FROM session_rows').get()?.c ?? -1);
    } catch {
      return -1;
    }
  }

  /** A rebuild that was cut short leaves its mark, and the next start goes on with it. */
  get isRebuilding(): boolean {
    return this.#database?.prepare('PRAGMA user_version').get()?.user_version === REBUILDING;
  }

  set isRebuilding(value: boolean) {
    this.#database?.exec(`PRAGMA user_version = ${value ? REBUILDING : 0}`);
  }

  sessionIds(): string[] {
    const rows = this.#database?.prepare('SELECT sessionId FROM session_rows').all() ?? [];
    return rows.map(({ sessionId }) => sessionId as string);
  }

  upsertSession(input: SessionIndexInput): void {
    try {
      this.replaceSession(input);
    } catch (error) {
      log.warn('upsertSession failed for %s: %s', input.sessionId, errorMessageOf(error));
    }
  }

  deleteSession(sessionId: string): void {
    try {
      this.removeSession(sessionId);
    } catch (error) {
      log.warn('deleteSession failed for %s: %s', sessionId, errorMessageOf(error));
    }
  }

  /** Like `upsertSession`, but its failures are the caller's. */
  replaceSession(input: SessionIndexInput): void {
    const database = this.#database;
    if (!database) return;
    const row: Row = { routineId: '', projectRoot: '', title: '', ...input };
    const { sessionId } = row;
    const number = this.#numberOf(sessionId);
    // The number from session_rows allows a lookup by rowid; by sessionId, which is UNINDEXED, the
    // full-text table would have to be scanned.
    const stored = number && database.prepare('SELECT * FROM sessions_fts WHERE rowid = ?').get(number);
    // Taking a long text apart is the expensive step, and most saves change nothing that can be found.
    if (stored && COLUMNS.every((column) => stored[column] === row[column])) return;
    this.#inTransaction(() => {
      // The old row goes first: sessionId is UNIQUE in session_rows, and the number it held can be
      // given out again.
      this.removeSession(sessionId);
      const next = this.#nextNumber(row.timestamp);
      database
        .prepare(`INSERT INTO sessions_fts (rowid, ${COLUMNS.join(', ')}) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`)
        .run(next, ...COLUMNS.map((column) => row[column]));
      database.prepare('INSERT INTO session_rows VALUES (?, ?)').run(next, sessionId);
    });
  }

  removeSession(sessionId: string): void {
    const number = this.#numberOf(sessionId);
    if (number === undefined) return;
    this.#inTransaction(() => {
      this.#database!.prepare('DELETE FROM sessions_fts WHERE rowid = ?').run(number);
      this.#database!.prepare('DELETE FROM session_rows WHERE sessionId = ?').run(sessionId);
    });
  }

  query(text: string, options: SessionSearchOptions = {}): SessionSearchHit[] {
    const words = text.trim();
    const length = Array.from(words).length;
    if (!this.#database || length < SHORTEST_QUERY) return [];
    const { kind = 'main', routineId, projectRoot, includeUnscoped, limit = SEARCH_RESULT_LIMIT } = options;
    // Each entry is a condition followed by its values, so placeholders and values keep the same
    // order when they are joined. Two characters are too few for the trigram index and are
    // compared with LIKE, which has to read the texts. The ! marks the next character as literal:
    // 0% becomes %0!%%.
    const conditions: [string, ...string[]][] = [
      length < TRIGRAM
        ? ['lower(content) LIKE lower(?) ESCAPE ?', `%${words.replace(/[%_!]/g, '!$&')}%`, '!']
        : ['sessions_fts MATCH ?', `"${words.replaceAll('"', '""')}"`], // one phrase: none of it is query syntax
    ];
    if (kind !== 'all') conditions.push(['sessionKind = ?', kind]);
    if (routineId !== undefined) conditions.push(['routineId = ?', routineId]);
    if (projectRoot !== undefined && includeUnscoped) {
      conditions.push(['(projectRoot = ? OR projectRoot = ?)', projectRoot, '']);
    } else if (projectRoot !== undefined) {
      conditions.push(['projectRoot = ?', projectRoot]);
    }
    try {
      const where = conditions.map(([condition]) => condition).join(' AND ');
      const rows = this.#database
        .prepare(
          `SELECT sessionId, title, timestamp, sessionKind, content FROM sessions_fts WHERE ${where}
           ORDER BY rowid DESC LIMIT ?`,
        )
        .all(...conditions.flatMap(([, ...values]) => values), limit) as unknown as Row[];
      return rows.map(({ sessionId, title, timestamp, sessionKind, content }) => ({
        sessionId,
        ...(title !== '' && { title }),
        matchedMessage: excerptAround(content, words),
        timestamp,
        sessionKind: sessionKind as SessionKind,
      }));
    } catch (error) {
      log.warn('query failed: %s', errorMessageOf(error));
      return [];
    }
  }

  #numberOf(sessionId: string): number | undefined {
    const row = this.#database?.prepare('SELECT number FROM session_rows WHERE sessionId = ?').get(sessionId);
    return row?.number as number | undefined;
  }

  /**
   * Numbers run up from the timestamp's millisecond: 300000 ms starts at 300000000, and a second
   * row of that millisecond gets 300000001. A time that cannot be parsed counts as 0.
   */
  #nextNumber(timestamp: string): number {
    const first = (Date.parse(timestamp) || 0) * ROWS_PER_MILLISECOND;
    const last = this.#database!.prepare(
      'SELECT MAX(number) AS last FROM session_rows WHERE number BETWEEN ? AND ?',
    ).get(first, first + ROWS_PER_MILLISECOND - 1)?.last;
    // MAX over no rows gives null, and then the first number is free.
    return typeof last === 'number' ? last + 1 : first;
  }

  #inTransaction(work: () => void): void {
    const database = this.#database!;
    // SQLite refuses a BEGIN inside a transaction. When replaceSession calls removeSession, the
    // inner work joins the running transaction and the outer call commits it or rolls it back.
    if (database.isTransaction) return work();
    // Takes the write lock at the start, so a writer on another connection is met here and not
    // between two steps.
    database.exec('BEGIN IMMEDIATE');
    try {
      work();
      database.exec('COMMIT');
    } catch (error) {
      // Some errors make SQLite roll back by itself; another ROLLBACK would then throw and hide
      // the first error.
      if (database.isTransaction) database.exec('ROLLBACK');
      throw error;
    }
  }

  #makePrivate(path: string): void {
    if (process.platform === 'win32') return;
    try {
      chmodSync(this.#folder, OWNER_ONLY_FOLDER);
      chmodSync(path, OWNER_ONLY_FILE);
    } catch (error) {
      log.debug('chmod 0o600 on index.db failed (file may be world-readable): %s', errorMessageOf(error));
    }
  }
}

function excerptAround(content: string, words: string): string {
  // The index and this expression may fold case differently. Without a match the excerpt shows the
  // start of the text.
  const match = new RegExp(escapeRegExp(words), 'iu').exec(content)?.index ?? 0;
  // In a long text, a match at 100 gives the excerpt from 60 to 220. A start that would split a
  // character moves forward by one, such an end moves back by one, and an ellipsis marks a side
  // where text was left out.
  let start = Math.max(0, match - EXCERPT_LEAD);
  if (!isUnicodeBoundary(content, start)) start += 1;
  let end = Math.min(content.length, start + EXCERPT_CHARS);
  if (!isUnicodeBoundary(content, end)) end -= 1;
  return `${start > 0 ? '…' : ''}${content.slice(start, end)}${end < content.length ? '…' : ''}`;
}
