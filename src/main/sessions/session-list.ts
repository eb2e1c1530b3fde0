/*
 * Turns the transcript files of one store into list entries, and entries into sidebar rows. A page
 * takes the sorted files, cuts them by the cursor, tests their metadata, and opens a transcript
 * only for an entry it returns. Nothing is cached here: each call looks at the folder again, so
 * the order and the cursor test must agree for pages to join up. Which sessions a sidebar shows is
 * decided last, from the store's name and the session's kind.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { t } from '../../i18n/runtime.ts';
import { definedFields } from '../../shared/defined-fields.ts';
import { projectRootEquals } from '../../shared/project-names.ts';
import { parseWorkBoardOriginSessionId, shortSessionId } from '../../shared/session-ids.ts';
import type {
  SessionFamily,
  SessionKind,
  SessionListEntry,
  SessionMetadata,
  SessionSidebarRow,
  SessionStoreName,
  SubAgentSessionRef,
} from '../../shared/session-rows.ts';
import { deriveSessionTitle } from '../../shared/session-title.ts';
import { isSafeSessionId, type SessionFolders } from './session-folders.ts';
import type { SessionMetadataFiles } from './session-metadata.ts';
import { PREVIEW_CHARS, type SessionSummary, summarizeTranscript } from './session-summary.ts';

const SUFFIX = '.jsonl';
/** A longer transcript is listed without being read. */
const SUMMARY_BYTES = 8 * 1024 * 1024;

/**
 * Conditions add up, and an absent one does not filter, except `kind`.
 */
export interface SessionListQuery {
  limit?: number;
  /** With `beforeId`, where the page before ended. */
  before?: Date;
  /**
   * Has an effect only together with a valid `before`, for sessions of that same millisecond.
   */
  beforeId?: string;
  /**
   * Inclusive, unlike `before`.
   */
  after?: Date;
  /**
   * Absent means `main`, so a query for sub-agents or work board runs must name `subagent` or
   * `all`, or it finds nothing.
   */
  kind?: SessionKind | 'all';
  /** False leaves out what was started for nobody; absent, nothing is left out. */
  workBoardRuns?: boolean;
  originSessionId?: string;
  routineId?: string;
  projectRoot?: string;
  /**
   * Matters only with `projectRoot`: sessions without a project are then listed too.
   */
  includeUnscoped?: boolean;
}

interface StoredTranscript {
  id: string;
  modifiedAt: Date;
  size: number;
}

// The list of conversations is read from the folder itself, newest first, and only as far as the page needs.
export class SessionList {
  readonly #folders: SessionFolders;
  readonly #metadata: SessionMetadataFiles;

  constructor(folders: SessionFolders, metadata: SessionMetadataFiles) {
    this.#folders = folders;
    this.#metadata = metadata;
  }

  page(query: SessionListQuery = {}): SessionListEntry[] {
    // 2.9 becomes 2 and -1 becomes 0; an absent limit or NaN means no limit.
    const limit = Number.isFinite(query.limit) ? Math.max(0, Math.floor(query.limit!)) : Infinity;
    const entries: SessionListEntry[] = [];
    // File times are tested first because metadata costs a read per session. The limit counts
    // entries that passed, so a page may look through many more files than it returns.
    for (const stored of this.#newestFirst().filter((each) => isOnPage(each, query))) {
      if (entries.length >= limit) break;
      // Missing or unreadable metadata leaves an empty record, which counts as a main session
      // without a project.
      const metadata = this.#metadata.load(stored.id) ?? {};
      if (passes(metadata, query)) entries.push(this.#toEntry(stored, metadata));
    }
    return entries;
  }

  /**
   * An empty transcript counts as no session, here as in the list.
   */
  has(sessionId: string): boolean {
    return this.#stat(sessionId) !== undefined;
  }

  /**
   * No query applies, so sessions that the default page hides are found as well.
   */
  entry(sessionId: string): SessionListEntry | null {
    const stored = this.#stat(sessionId);
    return stored ? this.#toEntry(stored, this.#metadata.load(sessionId) ?? {}) : null;
  }

  subAgentsOf(originSessionId: string): SubAgentSessionRef[] {
    if (originSessionId === '') return [];
    // Works from metadata and file times alone; no transcript is opened, so a child without a
    // stored title gets an empty one.
    return this.#newestFirst().flatMap(({ id, modifiedAt }) => {
      const metadata = this.#metadata.load(id);
      if (metadata?.sessionKind !== 'subagent' || metadata.originSessionId !== originSessionId) return [];
      const { spawnId, subAgentTitle, title, subAgentTaskState: taskState, originToolUseId: toolUseId } = metadata;
      if (!spawnId) return [];
      const shown = subAgentTitle ?? title ?? '';
      return { spawnId, childSessionId: id, title: shown, modifiedAt, ...definedFields({ taskState, toolUseId }) };
    });
  }

  #newestFirst(): StoredTranscript[] {
    // Equal times are ordered by descending id, `d c b`, which is what `id < beforeId` in
    // `isOnPage` relies on. Changing one without the other would skip or repeat rows. A file that
    // vanished or is empty drops out at the stat.
    return readdirSync(this.#folders.sessions)
      .filter((name) => name.endsWith(SUFFIX))
      .flatMap((name) => this.#stat(name.slice(0, -SUFFIX.length)) ?? [])
      .toSorted((a, b) => Number(b.modifiedAt) - Number(a.modifiedAt) || (a.id < b.id ? 1 : -1));
  }

  #stat(id: string): StoredTranscript | undefined {
    // The id is tested before it becomes part of a path. A missing file gives undefined, while
    // other failures of the stat are thrown.
    const file = isSafeSessionId(id) && statSync(this.#folders.transcript(id), { throwIfNoEntry: false });
    // Whole milliseconds: a date has no more, and a row between two of them would fall between two pages.
    return file && file.size > 0 ? { id, modifiedAt: new Date(Math.floor(file.mtimeMs)), size: file.size } : undefined;
  }

  #toEntry({ id, modifiedAt, size }: StoredTranscript, metadata: SessionMetadata): SessionListEntry {
    // Exactly 8 MiB is still read. The summary is made even when metadata has a title, since the
    // preview comes from it.
    const summary = size > SUMMARY_BYTES ? tooLarge(id, metadata) : this.#summary(id, metadata);
    const { sessionKind = 'main', originSessionId, routineTitle, title, subAgentTitle } = metadata;
    // An origin such as `work-board:7` gives item 7 and, failing the id test below, no
    // `originSessionId`. An ordinary origin gives the reverse.
    const workBoardItemId = sessionKind === 'subagent' ? parseWorkBoardOriginSessionId(originSessionId) : null;
    const { routineId, routineFiredAt, projectRoot, projectName, paneTabId, parentSessionId } = metadata;
    const { branchedFromCompactNum, branchedAt, archivedAt, unreadSince } = metadata;
    return {
      id,
      modifiedAt,
      sessionKind,
      title: deriveSessionTitle({ sessionId: id, title: title ?? subAgentTitle ?? summary.title }, t),
      preview: summary.preview,
      ...(workBoardItemId !== null && { workBoardItemId }),
      ...(isSafeSessionId(originSessionId) && { originSessionId }),
      ...definedFields({
        routineId,
        routineTitle,
        routineFiredAt,
        projectRoot,
        projectName,
        paneTabId,
        parentSessionId,
        branchedFromCompactNum,
        branchedAt,
        archivedAt,
        unreadSince,
      }),
    };
  }

  #summary(id: string, { routineTitle }: SessionMetadata): SessionSummary {
    try {
      // Read whole and synchronously, which is why the caller checks the size first.
      return summarizeTranscript(id, readFileSync(this.#folders.transcript(id), 'utf8'), routineTitle);
    } catch {
      return summarizeTranscript(id, '', routineTitle); // removed or locked since it was listed
    }
  }
}

/**
 * With `before` at 2000 ms and `beforeId` `d`, sessions `c` and `b` of that moment pass, as does
 * anything older; `d` itself and a session at 3000 ms do not.
 */
function isOnPage({ id, modifiedAt }: StoredTranscript, { before, beforeId, after }: SessionListQuery): boolean {
  const time = Number(modifiedAt);
  if (isDate(after) && time < Number(after)) return false;
  if (!isDate(before) || time < Number(before)) return true;
  return time === Number(before) && beforeId !== undefined && id < beforeId;
}

/**
 * An invalid date counts as no bound. Compared as NaN, an invalid `before` would fail both tests
 * and empty the page.
 */
const isDate = (date: Date | undefined): date is Date => date !== undefined && !Number.isNaN(Number(date));

function passes(metadata: SessionMetadata, query: SessionListQuery): boolean {
  const { sessionKind = 'main', originSessionId, routineId, projectRoot } = metadata;
  const { kind = 'main', workBoardRuns } = query;
  if (kind !== 'all' && sessionKind !== kind) return false;
  // True and false are not opposites: true wants a sub-agent with a work board origin, false wants
  // an origin that is a session id. A session without an origin fails both.
  if (workBoardRuns === true) {
    if (sessionKind !== 'subagent' || parseWorkBoardOriginSessionId(originSessionId) === null) return false;
  } else if (workBoardRuns === false && !isSafeSessionId(originSessionId)) {
    return false;
  }
  if (query.originSessionId !== undefined && originSessionId !== query.originSessionId) return false;
  if (query.routineId !== undefined && routineId !== query.routineId) return false;
  if (query.projectRoot === undefined || projectRootEquals(projectRoot, query.projectRoot)) return true;
  // Reached when the roots differ: a session of another project stays out even with
  // `includeUnscoped`.
  return query.includeUnscoped === true && projectRoot === undefined;
}

/**
 * Uses only metadata and the id. The title is a fallback, as `#toEntry` prefers a stored one.
 */
function tooLarge(id: string, { routineTitle }: SessionMetadata): SessionSummary {
  const title = routineTitle
    ? t('be_memoryManager.sessionTitleWithRoutine', { routineTitle })
    : t('be_memoryManager.sessionTitleShort', { id: shortSessionId(id) });
  return { title, preview: t('be_memoryManager.sessionPreviewTooLarge') };
}

/** Null for a session that the store's list does not show. */
export function toSessionSidebarRow(store: SessionStoreName, entry: SessionListEntry): SessionSidebarRow | null {
  const family = familyOf(store, entry);
  if (!family) return null;
  // Fields taken out here are dropped, converted or returned under a condition; whatever stays in
  // `rest` reaches the row unchanged, and so would a field newly added to the entry.
  const { parentSessionId: _parent, preview, modifiedAt, originSessionId, paneTabId, ...rest } = entry;
  return {
    ...rest,
    modifiedAt: modifiedAt.toISOString(),
    family,
    ...(preview && { preview: preview.slice(0, PREVIEW_CHARS) }),
    ...(originSessionId && (family === 'side-chat' || family === 'subagent') && { originSessionId }),
    ...(paneTabId && family === 'side-chat' && { paneTabId }),
  };
}

/**
 * The main store keeps a session's own kind as its family, the side chat renames `main`, and the
 * sub-agent store splits by whether a work board item was found.
 */
function familyOf(store: SessionStoreName, { sessionKind, workBoardItemId }: SessionListEntry): SessionFamily | null {
  switch (store) {
    case 'main':
      return sessionKind === 'subagent' ? null : sessionKind;
    case 'side-chat':
      return sessionKind === 'main' ? 'side-chat' : null;
    case 'subagent':
      if (sessionKind !== 'subagent') return null;
      return workBoardItemId === undefined ? 'subagent' : 'work-board';
  }
}
