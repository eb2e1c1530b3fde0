/*
 * Turns an untyped request for a list of conversations into a typed `SessionsQuery`.
 * `parseSessionsQuery` reads the outer fields and puts a default or undefined where one does not
 * hold. A sidebar is read only when a list of families came along, and `parseSidebarQuery` throws
 * when its frame is wrong. The small readers at the end bound numbers, dates, folders and lists
 * for both; none of them keeps state.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { isSessionKind, type SessionFamily, type SessionKind } from '../../../shared/session-rows.ts';
import { isValidSessionId } from '../../sessions/session-folders.ts';

// What windows and remote surfaces may ask of the list of conversations. All but the frame of a sidebar is forgiven: a
// field that does not hold counts as absent.
export interface SessionsQuery {
  limit: number;
  before?: Date;
  beforeId?: string;
  after?: Date;
  kind: SessionKind;
  families?: ReadonlySet<SessionFamily>;
  routineId?: string;
  projectRoot?: string;
  sidebar?: SidebarQuery;
}

export interface SidebarQuery {
  rootLimit: number;
  /** By project; they override `rootLimit`. */
  rootLimits: ReadonlyMap<string, number>;
  expandedParentIds: string[];
  selectedSessionId?: string;
  pinnedSessionIds: ReadonlySet<string>;
  showArchived: boolean;
  surfaces: SidebarSurface[];
  defaultProjectRoot?: string;
  /**
   * Undefined groups each conversation by its own root, while an empty list puts them all under
   * `defaultProjectRoot`.
   */
  projectRoots?: string[];
}

/** A pane that is open in the window, with the side chats that belong to it. */
export interface SidebarSurface {
  id: string;
  projectRoot?: string;
  modifiedAt: string;
  boundSessionIds: string[];
}

const MAX_ENTRIES = 100;
const DEFAULT_LIMIT = 20;
const MAX_ROOT_CHARS = 4_096;
const FAMILIES: readonly SessionFamily[] = ['main', 'routine', 'side-chat', 'subagent', 'work-board'];

export function parseSessionsQuery(value: unknown): SessionsQuery {
  const query = isRecord(value) ? value : {};
  const { limit, beforeId, kind, families, routineId } = query;
  // Filtering the known families by the request, not the other way round, drops unknown names and
  // duplicates. An empty array gives an empty set, which is not undefined and still lets a sidebar
  // be read.
  const asked = Array.isArray(families) ? new Set(FAMILIES.filter((family) => families.includes(family))) : undefined;
  return {
    limit: limitOf(limit, DEFAULT_LIMIT),
    before: dateOf(query['before']),
    beforeId: isValidSessionId(beforeId) ? beforeId : undefined,
    after: dateOf(query['after']),
    kind: isSessionKind(kind) ? kind : 'main',
    families: asked,
    routineId: typeof routineId === 'string' ? routineId : undefined,
    projectRoot: rootOf(query['projectRoot']),
    sidebar: asked && query['sidebar'] !== undefined ? parseSidebarQuery(query['sidebar']) : undefined,
  };
}

function parseSidebarQuery(value: unknown): SidebarQuery {
  // Only these three checks throw. A `rootLimit` of 500 passes and is cut to 100 below, but '5' or
  // NaN is refused.
  if (!isRecord(value) || !Number.isFinite(value['rootLimit']) || !Array.isArray(value['expandedParentIds'])) {
    throw new Error('Invalid sidebar query');
  }
  const { selectedSessionId, projectRoots, rootLimits } = value;
  // Read first because it is the fallback for each project: with 30 here, limits of 'x' and 0
  // become 30 and 1.
  const rootLimit = limitOf(value['rootLimit'], DEFAULT_LIMIT);
  return {
    rootLimit,
    rootLimits: new Map(
      Object.entries(isRecord(rootLimits) ? rootLimits : {}).map(([root, limit]) => [root, limitOf(limit, rootLimit)]),
    ),
    expandedParentIds: [...new Set(sessionIdsOf(value['expandedParentIds']))],
    selectedSessionId: isValidSessionId(selectedSessionId) ? selectedSessionId : undefined,
    pinnedSessionIds: new Set(sessionIdsOf(value['pinnedSessionIds'])),
    showArchived: value['showArchived'] === true,
    surfaces: firstOf(value['surfaces']).flatMap((surface) => surfaceOf(surface) ?? []),
    defaultProjectRoot: rootOf(value['defaultProjectRoot']),
    projectRoots: Array.isArray(projectRoots) ? firstOf(projectRoots).flatMap((root) => rootOf(root) ?? []) : undefined,
  };
}

/**
 * Without a usable id or time the whole pane is dropped by the caller's flatMap; a bad root or
 * bound id costs only itself. The time is written anew in UTC because panes and conversations are
 * later sorted by comparing these strings.
 */
function surfaceOf(value: unknown): SidebarSurface | undefined {
  if (!isRecord(value)) return undefined;
  const { id, modifiedAt } = value;
  if (typeof id !== 'string' || id === '' || id.length > 256) return undefined;
  const date = typeof modifiedAt === 'string' && modifiedAt.length <= 64 ? dateOf(modifiedAt) : undefined;
  if (!date) return undefined;
  return {
    id,
    projectRoot: rootOf(value['projectRoot']),
    modifiedAt: date.toISOString(),
    boundSessionIds: sessionIdsOf(value['boundSessionIds']),
  };
}

/**
 * Rounds down, then clamps to 1 to 100: 7.9 gives 7, -3 gives 1, 1000 gives 100. Infinity is not
 * finite and gives the fallback.
 */
const limitOf = (value: unknown, fallback: number): number =>
  Number.isFinite(value) ? Math.min(MAX_ENTRIES, Math.max(1, Math.floor(value as number))) : fallback;

/**
 * An unreadable string makes a Date whose number is NaN instead of throwing, hence the check.
 * Numeric timestamps are not accepted.
 */
function dateOf(value: unknown): Date | undefined {
  const date = typeof value === 'string' ? new Date(value) : undefined;
  return date && !Number.isNaN(Number(date)) ? date : undefined;
}

/**
 * Trimmed only for the test; the value goes back with its spaces.
 */
const rootOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_ROOT_CHARS ? value : undefined;

/**
 * Cuts before the entries are checked, so bad ones use up places: a valid id after 100 invalid
 * ones is lost.
 */
const firstOf = (value: unknown): unknown[] => (Array.isArray(value) ? value.slice(0, MAX_ENTRIES) : []);
const sessionIdsOf = (value: unknown): string[] => firstOf(value).filter(isValidSessionId);
