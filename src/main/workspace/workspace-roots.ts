import { realpath, stat } from 'node:fs/promises';
import type { WorkspaceRemovalCounts } from '../../contract/types/workspace.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { projectRootEquals } from '../../shared/project-names.ts';
import { createLogger } from '../logging/logger.ts';
import { normalizeStoredDirectories, readPermissionSettings } from '../permissions/settings/permission-settings.ts';
import { updateAdditionalDirectories } from '../permissions/settings/workspace-removal.ts';
import { defaultSettingsPath, SettingsUnreadableError } from '../settings/settings-file.ts';
import type { AuditLoggerPort } from '../conversation/service-ports.ts';
import {
  getDefaultWorkspaceRoot,
  listAuthorizedWorkspaceProjects,
  type WorkspaceProject,
} from './authorized-projects.ts';
import { detachSessionsFromProject } from './detach-sessions.ts';
import { countAbortedTurns, type LiveScopeOwner, revokeLiveScopes } from './live-scopes.ts';
import { reconcileWorkspaceRootsAtBoot } from './reconcile-roots.ts';
import { rootKey } from './root-key.ts';
import {
  codeOf,
  finishPendingRemoval,
  removalContext,
  type RemovalContext,
  type RemovalHooks,
  removeWorkspaceRoot,
} from './root-removal.ts';
import { withWorkspaceRootLock } from './workspace-root-lock.ts';

// The folders that the user opens for the agent and takes away again. A folder that is opened starts without anything that
// was ever granted in it; one that is taken away ends the work in it.
const log = createLogger('workspace');

type Awaitable<T> = T | Promise<T>;

export interface PathGrant {
  toolName: string;
  tier: string;
  path: string;
}

/** What the user allowed for good below a folder. */
export interface PathGrants {
  prunePathGrantsUnderRoot(root: string, context: RemovalContext): Awaitable<readonly PathGrant[]>;
  countPathGrantsUnderRoot(root: string, context: RemovalContext): Awaitable<number>;
}

/** The folders that schedules are bound to. */
export interface RoutineScopes {
  revokeWorkspaceRoot(root: string, context: RemovalContext): unknown;
  countRoutinesScopedToWorkspaceRoot(root: string, context: RemovalContext): Awaitable<number>;
}

export interface ProjectSessions {
  countSessionsInProject(root: string): number;
  detachSessionsFromProject(root: string): Promise<number>;
  reattachProjectRoot(root: string): void;
}

export interface WorkspaceRootNeeds {
  readonly permissionManager: PathGrants;
  /** All that keep conversations, and those among them whose conversations the user sees. */
  readonly sessionStores: readonly ProjectSessions[];
  readonly listedSessionStores: readonly ProjectSessions[];
  /** Asked each time: panes come and go. */
  readonly liveScopeOwners: () => readonly LiveScopeOwner[];
  /** Absent while there are no schedules. */
  readonly routinesStore?: RoutineScopes | undefined;
  readonly routineEngine?: LiveScopeOwner | undefined;
  /** Closes to plugins what is no longer open to anybody. */
  readonly retireSandboxGrants?: (() => unknown) | undefined;
}

export interface RemovedRoot {
  storedPath: string;
  runtimePath: string;
  operationId: string;
  /** False: something could not be cleared away, and the next start tries again. */
  completed: boolean;
  prunedGrants: readonly PathGrant[];
  detachedSessions: number;
  liveScopesRevoked: number;
}

/** What the steps of a removal found, beside their outcome. */
type Cleared = Pick<RemovedRoot, 'prunedGrants' | 'detachedSessions' | 'liveScopesRevoked'>;

export class WorkspaceRoots {
  readonly #needs: WorkspaceRootNeeds;

  constructor(needs: WorkspaceRootNeeds) {
    this.#needs = needs;
  }

  /** The default one comes first. Fails when the settings cannot be read: an empty list would look like a true one. */
  list(): WorkspaceProject[] {
    assertReadable();
    return listAuthorizedWorkspaceProjects();
  }

  async isDefault(path: string): Promise<boolean> {
    return (await rootKey(path)) === (await rootKey(getDefaultWorkspaceRoot()));
  }

  /** The folder that the user opened, however the caller spells it. */
  async find(path: string): Promise<string | undefined> {
    const open = normalizeStoredDirectories(readPermissionSettings().permissions.additionalDirectories);
    const named = open.find((root) => projectRootEquals(root, path));
    if (named !== undefined) return named;
    const [key, ...keys] = await Promise.all([path, ...open].map(rootKey));
    return open[keys.indexOf(key!)];
  }

  /** Where an open folder really lies, the default one included. */
  async realRootOf(path: string): Promise<string | undefined> {
    const key = await rootKey(path);
    for (const { projectRoot } of this.list()) {
      if ((await rootKey(projectRoot)) === key) return realpath(projectRoot).catch(() => undefined);
    }
    return undefined;
  }

  /** Takes a canonical path that was checked. A folder that is open already stays as it is. */
  add(path: string): Promise<void> {
    return withWorkspaceRootLock(path, async () => {
      await assertFolder(path);
      assertReadable();
      // What an earlier removal left behind would close the folder again at the next start.
      const earlier = await finishPendingRemoval(path, this.#removal().hooks);
      if (earlier && !earlier.completed) {
        throw new CodedError('workspace-root-removal-pending', 'An earlier removal of this folder cannot be finished.');
      }
      if ((await this.find(path)) !== undefined) return;

      const context = removalContext(path);
      await this.#prunePathGrants(path, context);
      await this.#pruneRoutineScopes(path, context);
      for (const store of this.#needs.sessionStores) store.reattachProjectRoot(path);
      await updateAdditionalDirectories((directories) => [...directories, path]);
    });
  }

  /** What would end with the folder. Changes nothing. */
  async preview(root: string): Promise<WorkspaceRemovalCounts> {
    const { listedSessionStores, permissionManager, routinesStore } = this.#needs;
    const context = removalContext(root);
    const [streamingSessions, pathGrants, routines] = await Promise.all([
      countAbortedTurns(this.#needs.liveScopeOwners(), root, context),
      permissionManager.countPathGrantsUnderRoot(root, context),
      routinesStore?.countRoutinesScopedToWorkspaceRoot(root, context) ?? 0,
    ]);
    const detachableSessions = listedSessionStores.reduce((sum, store) => sum + store.countSessionsInProject(root), 0);
    return { streamingSessions, pathGrants, routines, detachableSessions };
  }

  /** Nothing when the user never opened the folder. Fails when the removal could not even be noted. */
  async remove(path: string, source: string): Promise<RemovedRoot | undefined> {
    const stored = await this.find(path);
    const { hooks, cleared } = this.#removal();
    const outcome = await removeWorkspaceRoot(stored ?? path, { ...hooks, source });
    if (!outcome) return undefined;
    const { intent, completed } = outcome;
    const { storedPath, runtimePath, operationId } = intent;
    return { storedPath, runtimePath, operationId, completed, ...cleared };
  }

  /** Finishes what an earlier run left, and closes folders that are gone from the disk. */
  reconcile(auditLogger: AuditLoggerPort): Promise<unknown> {
    return reconcileWorkspaceRootsAtBoot({ source: 'boot', auditLogger, ...this.#removal().hooks });
  }

  #removal(): { hooks: RemovalHooks; cleared: Cleared } {
    const { permissionManager, sessionStores } = this.#needs;
    const cleared: Cleared = { prunedGrants: [], detachedSessions: 0, liveScopesRevoked: 0 };
    const hooks: RemovalHooks = {
      onInactive: async ({ runtimePath }, context) => {
        cleared.liveScopesRevoked = await this.#revokeLiveScopes(runtimePath, context);
      },
      beforeRemove: async (root, context) => {
        cleared.prunedGrants = await permissionManager.prunePathGrantsUnderRoot(root, context);
        return cleared.prunedGrants.length;
      },
      beforeComplete: async (root) => {
        cleared.detachedSessions = await detachSessionsFromProject(root, sessionStores);
      },
    };
    return { hooks, cleared };
  }

  async #revokeLiveScopes(root: string, context: RemovalContext): Promise<number> {
    const failures: unknown[] = [];
    try {
      await this.#needs.retireSandboxGrants?.();
    } catch (error) {
      failures.push(error);
    }
    return revokeLiveScopes(this.#needs.liveScopeOwners(), root, context, failures);
  }

  async #prunePathGrants(root: string, context: RemovalContext): Promise<void> {
    try {
      await this.#needs.permissionManager.prunePathGrantsUnderRoot(root, context);
    } catch (error) {
      log.error({ err: error, stage: 'prune-path-grants' }, 'a folder is not opened: old permissions in it remain');
      throw new CodedError(codeOf(error), 'workspace-root-grant-prune-failed', { cause: error });
    }
  }

  async #pruneRoutineScopes(root: string, context: RemovalContext): Promise<void> {
    const { routinesStore, routineEngine } = this.#needs;
    try {
      await routinesStore?.revokeWorkspaceRoot(root, context);
    } catch (error) {
      log.error(
        { err: error, stage: 'prune-routine-scopes' },
        'a folder is not opened: schedules are still bound to it',
      );
      if (routineEngine) await revokeLiveScopes([routineEngine], root, context).catch(() => {}); // it was logged
      throw new CodedError(codeOf(error), 'workspace-root-routine-prune-failed', { cause: error });
    }
  }
}

function assertReadable(): void {
  if (readPermissionSettings().fault?.kind === 'file-unreadable') {
    throw new SettingsUnreadableError(defaultSettingsPath());
  }
}

async function assertFolder(path: string): Promise<void> {
  let isFolder: boolean;
  try {
    isFolder = (await stat(path)).isDirectory();
  } catch (cause) {
    throw new CodedError('workspace-root-not-found', undefined, { cause });
  }
  if (!isFolder) throw new CodedError('workspace-root-not-directory');
}
