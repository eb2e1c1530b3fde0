import { randomUUID } from 'node:crypto';
import { isRecord } from '../../../shared/is-record.ts';
import {
  defaultSettingsPath,
  readSettingsDocument,
  settingsText,
  withSettingsFileLock,
  writeSettingsFile,
} from '../../settings/settings-file.ts';
import {
  isSameStoredDirectory,
  normalizeStoredDirectory,
  parsePendingRemovals,
  type WorkspaceRootRemovalIntent,
} from './permission-settings.ts';
import { storedDirectories } from './stored-directories.ts';

// A folder is taken from the agent in two steps. The first closes it and notes why; the second, once everything that
// belonged to it is cleared away, forgets the note. A host that ends in between finds the note at its next start.

interface StoredRoots {
  directories: string[];
  intents: WorkspaceRootRemovalIntent[];
  /** Kept as they are: a later version may understand them. */
  malformed: unknown[];
}

type Change<T> = (stored: StoredRoots) => { result: T; directories?: string[]; intents?: WorkspaceRootRemovalIntent[] };

function changeRoots<T>(path: string, change: Change<T>): Promise<T> {
  return withSettingsFileLock(path, async () => {
    const document = readSettingsDocument(path) ?? {};
    const permissions = isRecord(document.permissions) ? document.permissions : {};
    const { intents, malformed } = parsePendingRemovals(permissions.pendingWorkspaceRootRemovals);
    const changed = change({ directories: storedDirectories(document), intents, malformed });
    if (changed.directories || changed.intents) {
      const next = {
        ...permissions,
        ...(changed.directories && { additionalDirectories: changed.directories }),
        ...(changed.intents && { pendingWorkspaceRootRemovals: [...changed.intents, ...malformed] }),
      };
      await writeSettingsFile(path, settingsText({ ...document, permissions: next }));
    }
    return changed.result;
  });
}

export function updateAdditionalDirectories(
  update: (directories: readonly string[], pending: readonly WorkspaceRootRemovalIntent[]) => string[],
  path: string = defaultSettingsPath(),
): Promise<string[]> {
  return changeRoots(path, ({ directories, intents }) => {
    const result = update(directories, intents);
    const isSame = result.length === directories.length && result.every((entry, at) => entry === directories[at]);
    return { result, ...(!isSame && { directories: result }) };
  });
}

export interface BegunRemoval {
  intent: WorkspaceRootRemovalIntent;
  activeDirectories: string[];
  /** False: it had begun before. */
  created: boolean;
}

/** Nothing for a folder that is neither open nor being removed. */
export function beginWorkspaceRootRemoval(
  root: string,
  source: string,
  path: string = defaultSettingsPath(),
): Promise<BegunRemoval | null> {
  return changeRoots<BegunRemoval | null>(path, ({ directories, intents }) => {
    const isRoot = (entry: string) => isSameStoredDirectory(entry, root);
    const existing = intents.find(({ runtimePath, storedPath }) => isRoot(runtimePath) || isRoot(storedPath));
    const storedPath = directories.find(isRoot);
    if (storedPath === undefined) {
      return { result: existing ? { intent: existing, activeDirectories: directories, created: false } : null };
    }
    const intent = existing ?? {
      operationId: randomUUID(),
      storedPath,
      runtimePath: normalizeStoredDirectory(storedPath) ?? storedPath,
      requestedAt: new Date().toISOString(),
      source,
    };
    const activeDirectories = directories.filter((entry) => !isRoot(entry));
    return {
      result: { intent, activeDirectories, created: !existing },
      directories: activeDirectories,
      intents: existing ? intents : [...intents, intent],
    };
  });
}

/** False when there is no such removal any more. */
export function completeWorkspaceRootRemoval(
  operationId: string,
  path: string = defaultSettingsPath(),
): Promise<boolean> {
  return changeRoots(path, ({ directories, intents }) => {
    const intent = intents.find((candidate) => candidate.operationId === operationId);
    if (!intent) return { result: false };
    return {
      result: true,
      directories: directories.filter((entry) => !isSameStoredDirectory(entry, intent.runtimePath)),
      intents: intents.filter((candidate) => candidate !== intent),
    };
  });
}
