import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { projectRootKey } from '../../../shared/project-names.ts';
import { UUID_PATTERN } from '../../../shared/uuid.ts';
import { displayPath } from '../../home/display-path.ts';
import { createLogger } from '../../logging/logger.ts';
import { defaultSettingsPath, readSettingsDocument, type SettingsDocument } from '../../settings/settings-file.ts';
import {
  DEFAULT_REVIEWER,
  isInvalidReviewer,
  normalizeReviewerSettings,
  type ReviewerSettings,
} from './reviewer-settings.ts';
import { storedDirectories } from './stored-directories.ts';

// The folders that the user opened for the agent, and whether a model reviews its calls. They are read anew each time,
// and what cannot be understood grants nothing.
const log = createLogger('permission-settings');

/** The removal of a folder has begun: it is closed already, and what belonged to it is still being cleared away. */
export interface WorkspaceRootRemovalIntent {
  operationId: string;
  storedPath: string;
  runtimePath: string;
  requestedAt: string;
  /** Who asked for it. */
  source: string;
}

export type PermissionSettingsFault =
  | { kind: 'file-unreadable' | 'reviewer-mode-invalid'; filePath: string; detail: string }
  | { kind: 'pending-removals-malformed'; filePath: string; entries: number };

export interface PermissionSettings {
  permissions: {
    additionalDirectories: string[];
    blockReadsOutsideWorkingDirectories: boolean;
    pendingWorkspaceRootRemovals: WorkspaceRootRemovalIntent[];
    reviewer: ReviewerSettings;
  };
  fault: PermissionSettingsFault | null;
}

export function readPermissionSettings(path: string = defaultSettingsPath()): PermissionSettings {
  try {
    return normalizePermissionSettings(readSettingsDocument(path) ?? {}, displayPath(path));
  } catch (error) {
    const detail = errorMessageOf(error);
    log.warn(
      'permission settings at %s are unreadable: %s — file preserved untouched, no directories granted',
      displayPath(path),
      detail,
    );
    const closed = {
      additionalDirectories: [],
      blockReadsOutsideWorkingDirectories: true,
      pendingWorkspaceRootRemovals: [],
      reviewer: DEFAULT_REVIEWER,
    };
    return { permissions: closed, fault: { kind: 'file-unreadable', filePath: displayPath(path), detail } };
  }
}

export function normalizePermissionSettings(document: SettingsDocument, filePath: string): PermissionSettings {
  const permissions = isRecord(document.permissions) ? document.permissions : {};
  const { intents, malformed } = parsePendingRemovals(permissions.pendingWorkspaceRootRemovals);
  if (malformed.length > 0) {
    log.warn(
      'permissions.pendingWorkspaceRootRemovals in %s holds %d entry/entries that could not be interpreted — kept on disk, skipped at runtime',
      filePath,
      malformed.length,
    );
  }
  // A half-understood removal closes its folder all the same.
  const named = malformed.filter(isRecord).flatMap(({ runtimePath, storedPath }) => [runtimePath, storedPath]);
  const closed = new Set(
    [...intents.map(({ runtimePath }) => runtimePath), ...named.filter((path) => typeof path === 'string')].map(keyOf),
  );
  return {
    permissions: {
      additionalDirectories: storedDirectories(document).filter((path) => !closed.has(keyOf(path))),
      blockReadsOutsideWorkingDirectories: permissions.blockReadsOutsideWorkingDirectories === true,
      pendingWorkspaceRootRemovals: intents,
      reviewer: normalizeReviewerSettings(permissions.reviewer),
    },
    fault: faultOf(permissions.reviewer, malformed.length, filePath),
  };
}

function faultOf(reviewer: unknown, entries: number, filePath: string): PermissionSettingsFault | null {
  if (isInvalidReviewer(reviewer)) {
    const detail = 'Permission reviewer mode must be llm or disabled.';
    return { kind: 'reviewer-mode-invalid', filePath, detail };
  }
  return entries > 0 ? { kind: 'pending-removals-malformed', filePath, entries } : null;
}

export function parsePendingRemovals(value: unknown): { intents: WorkspaceRootRemovalIntent[]; malformed: unknown[] } {
  const intents: WorkspaceRootRemovalIntent[] = [];
  const malformed: unknown[] = [];
  for (const entry of Array.isArray(value) ? value : []) {
    const isKnown = isIntent(entry) && !intents.some(({ operationId }) => operationId === entry.operationId);
    if (isKnown) intents.push(entry);
    else malformed.push(entry);
  }
  return { intents, malformed };
}

const isIntent = (entry: unknown): entry is WorkspaceRootRemovalIntent =>
  isRecord(entry) &&
  typeof entry.operationId === 'string' &&
  UUID_PATTERN.test(entry.operationId) &&
  [entry.storedPath, entry.runtimePath, entry.requestedAt, entry.source].every(
    (field) => typeof field === 'string' && field !== '',
  );

/**
 * The folder that a stored entry means, or nothing. It never looks at the disk: a folder on a server that is gone would
 * hold the whole host.
 */
export function normalizeStoredDirectory(stored: string): string | undefined {
  const path = stored.trim();
  if (path.includes('\0')) return undefined;
  if (path === '~' || /^~[/\\]/.test(path)) return join(homedir(), path.slice(1));
  return isAbsolute(path) ? resolve(path) : undefined;
}

export const normalizeStoredDirectories = (stored: readonly string[]): string[] =>
  stored.flatMap((path) => normalizeStoredDirectory(path) ?? []);

/** Equal for all spellings of one folder; an entry that names none is equal to itself alone. */
const keyOf = (path: string): string => projectRootKey(normalizeStoredDirectory(path)) ?? path;

export const isSameStoredDirectory = (a: string, b: string): boolean => keyOf(a) === keyOf(b);
