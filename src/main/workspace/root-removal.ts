/*
 * Removes a folder in two halves: the removal is first noted in the settings, then the cleanup
 * hooks run and the note is deleted if none of them failed. Errors of the hooks are gathered and
 * turned into an outcome with completed set to false, which leaves the note for another attempt.
 * removeWorkspaceRoot takes the folder's lock itself; completeWorkspaceRootRemoval and
 * finishPendingRemoval do not, so their callers have to hold it.
 */
import { errorMessageOf } from '../../shared/error-message.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { projectRootEquals, projectRootKey } from '../../shared/project-names.ts';
import { createLogger } from '../logging/logger.ts';
import {
  normalizeStoredDirectories,
  readPermissionSettings,
  type WorkspaceRootRemovalIntent,
} from '../permissions/settings/permission-settings.ts';
import {
  beginWorkspaceRootRemoval,
  completeWorkspaceRootRemoval as commitWorkspaceRootRemoval,
} from '../permissions/settings/workspace-removal.ts';
import { getDefaultWorkspaceRoot } from './authorized-projects.ts';
import { withWorkspaceRootLock } from './workspace-root-lock.ts';

// Takes a folder from the agent, with everything that was granted in it. What could not be cleared away stays noted and
// is tried again at the next start; until then the folder is closed all the same.
const log = createLogger('workspace');

export interface RemovalContext {
  /** Folders below the removed one that stay open, and keep what was granted in them. */
  readonly preserveRoots: readonly string[];
}

type Awaitable<T> = T | Promise<T>;

/**
 * The hooks run in the order written here. A removal that stayed pending runs them all again, also
 * those that succeeded before, so they must bear being repeated.
 */
export interface RemovalHooks {
  onInactive?(intent: WorkspaceRootRemovalIntent, context: RemovalContext): Awaitable<unknown>;
  /** Answers how many grants went. */
  beforeRemove?(runtimePath: string, context: RemovalContext): Awaitable<number | void>;
  beforeComplete?(runtimePath: string, context: RemovalContext): Awaitable<unknown>;
}

export interface RemovalOptions extends RemovalHooks {
  settingsPath?: string;
  /**
   * Used for pruning only when there is no beforeRemove hook; that hook takes its place entirely.
   */
  permissionManager?: {
    prunePathGrantsUnderRoot(root: string, context: RemovalContext): Awaitable<readonly unknown[]>;
  };
}

export interface RemovalOutcome {
  intent: WorkspaceRootRemovalIntent;
  context: RemovalContext;
  prunedGrants: number;
  completed: boolean;
  /**
   * Set when completed is false: the code of the first failure, or that of the failed write.
   */
  code?: string;
}

/**
 * Accepts whatever was thrown, also null or undefined. An error with the code 'EIO' gives 'EIO'; a
 * numeric code or none gives 'UNKNOWN'.
 */
export const codeOf = (error: unknown): string => {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === 'string' ? code : 'UNKNOWN';
};

export async function completeWorkspaceRootRemoval(
  intent: WorkspaceRootRemovalIntent,
  options: RemovalOptions,
): Promise<RemovalOutcome> {
  const { settingsPath, permissionManager } = options;
  const { runtimePath, operationId } = intent;
  // Worked out before the hooks and outside the guard: if the settings cannot be read, the call
  // rejects and no hook runs.
  const context = removalContext(runtimePath, settingsPath);
  const failures: unknown[] = [];
  // Turns an error into an entry in failures, so that a failing step does not keep the later ones
  // from closing what they can.
  const guarded = async <T>(step: () => Awaitable<T>): Promise<T | undefined> => {
    try {
      return await step();
    } catch (error) {
      failures.push(error);
      return undefined;
    }
  };

  await guarded(() => options.onInactive?.(intent, context));
  // The hook answers with a number, the manager with a list whose length counts. With neither, or
  // after a failure, the count becomes 0 below.
  const pruned = await guarded(async () =>
    options.beforeRemove
      ? await options.beforeRemove(runtimePath, context)
      : (await permissionManager?.prunePathGrantsUnderRoot(runtimePath, context))?.length,
  );
  await guarded(() => options.beforeComplete?.(runtimePath, context));

  const outcome = { intent, context, prunedGrants: pruned ?? 0 };
  if (failures.length > 0) {
    const error = new AggregateError(failures, 'workspace-root-cleanup-failed');
    log.warn({ err: error }, 'the removal of a workspace folder stays pending: %s', errorMessageOf(failures[0]));
    // Returns before the commit, so the note survives. The log names the first failure as well and
    // carries the others in the AggregateError.
    return { ...outcome, completed: false, code: codeOf(failures[0]) };
  }
  try {
    const isWritten = await commitWorkspaceRootRemoval(operationId, settingsPath);
    // A commit that wrote nothing may mean that the note was gone already, which is as good as
    // done. Only a note that is still there makes this a 'PERSIST_ERROR'.
    const isStillPending = () =>
      readPermissionSettings(settingsPath).permissions.pendingWorkspaceRootRemovals.some(
        (pending) => pending.operationId === operationId,
      );
    if (isWritten || !isStillPending()) return { ...outcome, completed: true };
    return { ...outcome, completed: false, code: 'PERSIST_ERROR' };
  } catch (error) {
    return { ...outcome, completed: false, code: codeOf(error) };
  }
}

/** Nothing when the folder is not one that the user opened. Throws when the removal could not be noted. */
export function removeWorkspaceRoot(
  root: string,
  { source, ...options }: RemovalOptions & { source: string },
): Promise<RemovalOutcome | undefined> {
  // One lock spans noting and cleanup, so nobody who takes the same lock can open the folder again
  // in between.
  return withWorkspaceRootLock(root, async () => {
    const begun = await beginWorkspaceRootRemoval(root, source, options.settingsPath);
    return begun ? completeWorkspaceRootRemoval(begun.intent, options) : undefined;
  });
}

/** Under the folder's lock, before it is opened again: what an earlier removal left would close it once more. */
export async function finishPendingRemoval(root: string, options: RemovalOptions): Promise<RemovalOutcome | undefined> {
  const { pendingWorkspaceRootRemovals } = readPermissionSettings(options.settingsPath).permissions;
  const intent = pendingWorkspaceRootRemovals.find(({ runtimePath }) => projectRootEquals(runtimePath, root));
  return intent && completeWorkspaceRootRemoval(intent, options);
}

export function removalContext(removed: string, settingsPath?: string): RemovalContext {
  const { additionalDirectories } = readPermissionSettings(settingsPath).permissions;
  // The default workspace is added to the stored folders, so its grants also survive when a folder
  // above it is removed.
  const open = [getDefaultWorkspaceRoot(), ...normalizeStoredDirectories(additionalDirectories)];
  const key = projectRootKey(removed);
  // Keys are compared, not the written paths. Removing /a while /a, /a/b and /c are open preserves
  // /a/b alone: /a is the folder itself and /c lies elsewhere. If the removed folder has no key,
  // nothing is preserved.
  const isBelow = (other: string) => key !== undefined && other !== key && isPathWithin(key, other);
  return { preserveRoots: open.filter((root) => isBelow(projectRootKey(root) ?? '')) };
}
