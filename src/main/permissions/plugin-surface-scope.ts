/*
 * Keeps the folders granted to plugin windows in one in-memory map, keyed by plugin, and builds
 * permission contexts that read from it. A context joins three layers: folders from the settings,
 * folders granted for the session and folders granted for its own turn. Session grants go back
 * into the map and reach the other contexts of that plugin, while turn grants stay in the context.
 * Revoking a workspace root filters the map, and a module variable holds the scope that the rest
 * of the process looks up.
 */
import type { RootRevocationOptions } from '../conversation/contracts.ts';
import { revocationOf } from '../conversation/session-switching/root-revocation.ts';
import type { ToolPermissionContext } from '../conversation/tool-ports.ts';
import type { LiveScopeOwner } from '../workspace/live-scopes.ts';

// The windows of plugins belong to no conversation. What the user opens for one of them holds for that plugin alone, as
// long as the application runs.

export interface PluginSurfaceRequest {
  readonly ownerPluginId?: string;
  readonly callerPluginId?: string;
}

export interface PluginSurfaceScopeNeeds {
  readonly readPersistedDirectories: () => readonly string[];
  readonly onSessionDirectoryAdded: () => void;
  readonly onSessionDirectoriesRevoked: () => void;
}

export interface PluginSurfacePermissionScope extends LiveScopeOwner {
  addSessionDirectory(subject: string, directory: string): void;
  createPermissionContext<C extends ToolPermissionContext>(request: PluginSurfaceRequest, base: C): C & FolderGrants;
}

type FolderGrants = Required<
  Pick<
    ToolPermissionContext,
    'additionalDirectories' | 'getAdditionalDirectories' | 'onTurnDirectoryGrant' | 'onSessionDirectoryGrant'
  >
>;

/**
 * The owner wins over the caller, and a request naming neither falls under 'host'. An owner 'a'
 * called by 'b' therefore shares the grants of 'a'.
 */
export const pluginPermissionGrantSubject = ({ ownerPluginId, callerPluginId }: PluginSurfaceRequest): string =>
  ownerPluginId ?? callerPluginId ?? 'host';

export function createPluginSurfacePermissionScope(needs: PluginSurfaceScopeNeeds): PluginSurfacePermissionScope {
  const granted = new Map<string, readonly string[]>();

  const addSessionDirectory = (subject: string, directory: string): void => {
    const directories = granted.get(subject) ?? [];
    // A repeated grant changes nothing and sends no notice.
    if (directories.includes(directory)) return;
    granted.set(subject, [...directories, directory]);
    needs.onSessionDirectoryAdded();
  };

  return {
    addSessionDirectory,
    createPermissionContext(request, base) {
      const subject = pluginPermissionGrantSubject(request);
      // Belongs to this one context; another context for the same plugin starts with an empty
      // list.
      const ofTurn: string[] = [];
      // Computed afresh on each call. With /a in the settings, /b granted for the session and /c
      // for the turn it gives /a, /b, /c; a folder present in two layers appears twice.
      // `additionalDirectories` below is a snapshot from creation, so later grants show up only
      // through `getAdditionalDirectories`.
      const current = () => [...needs.readPersistedDirectories(), ...(granted.get(subject) ?? []), ...ofTurn];
      return {
        ...base,
        additionalDirectories: current(),
        getAdditionalDirectories: current,
        onTurnDirectoryGrant(directory: string) {
          if (!ofTurn.includes(directory)) ofTurn.push(directory);
        },
        onSessionDirectoryGrant: (directory: string) => addSessionDirectory(subject, directory),
      };
    },
    revokeWorkspaceRoot(root: string, options: RootRevocationOptions) {
      const isRevoked = revocationOf(root, options);
      let sessionDirectoriesRemoved = 0;
      // Replacing or deleting the current key while iterating a Map is allowed and skips no other
      // key. A plugin with three folders of which one is kept adds 2 to the count; one with none
      // left loses its key.
      for (const [subject, directories] of granted) {
        const kept = directories.filter((directory) => !isRevoked(directory));
        sessionDirectoriesRemoved += directories.length - kept.length;
        if (kept.length > 0) granted.set(subject, kept);
        else granted.delete(subject);
      }
      if (sessionDirectoriesRemoved > 0) needs.onSessionDirectoriesRevoked();
      return { sessionDirectoriesRemoved, turnDirectoriesRemoved: 0 };
    },
    countTurnsAbortedByWorkspaceRootRemoval: () => 0,
  };
}

let active: PluginSurfacePermissionScope | undefined;

export const setActivePluginSurfacePermissionScope = (scope: PluginSurfacePermissionScope | undefined): void => {
  active = scope;
};
export const getActivePluginSurfacePermissionScope = (): PluginSurfacePermissionScope | undefined => active;
