/*
 * Builds the permission services once at startup and connects them to the windows, the tool
 * registry and the settings. The manager is created first and loads its rules straight away; a
 * change in config trust later repeats that load and tells the windows. The plugin scope reports
 * its changes through the same broadcast and is also registered as the active one for the process.
 * What is returned shares this state, so callers work on the same manager and the same list of
 * releases.
 */
import { dirname } from 'node:path';
import { PERMISSIONS } from '../../shared/ipc-channels.ts';
import type { BootstrapContext } from '../composition/service-map.ts';
import { onConfigTrustChanged } from '../home/trust/config-trust.ts';
import { emit } from '../ipc/handle.ts';
import { hostEvidence } from './evidence/host-evidence.ts';
import { PermissionManager } from './permission-manager.ts';
import {
  createPluginSurfacePermissionScope,
  type PluginSurfacePermissionScope,
  setActivePluginSurfacePermissionScope,
} from './plugin-surface-scope.ts';
import { RecentlyDeniedStore } from './recently-denied.ts';
import { ProjectRuleScopes } from './rules/project-rule-scopes.ts';
import { permissionsFilePath } from './rules/user-rules-file.ts';
import { withholdSessionAuthority } from './session-families.ts';
import { endSessionScopedPermissions, type SessionScopeHolders } from './session-scope-end.ts';
import { readPermissionSettings } from './settings/permission-settings.ts';
import { isIssuedUserOwnedBrowserScope } from './users-browser-scope.ts';

export interface PermissionServices {
  permissionManager: PermissionManager;
  pluginSurfacePermissionScope: PluginSurfacePermissionScope;
  broadcastPermissionConfigChanged: () => void;
  endSessionScopedPermissions: (sessionId: string) => void;
  /** A subsystem that holds something for single conversations adds here how it lets go of it. */
  sessionScopeReleases: SessionScopeHolders['release'][number][];
  withholdSessionAuthority: (sessionId: string) => void;
}

export function startPermissions(context: BootstrapContext): PermissionServices {
  // Looked up at each emit, because the desktop may not exist yet, or at all, when this runs.
  const windows = () => context.desktop?.getAppWindows();
  const broadcastPermissionConfigChanged = () => emit(windows(), PERMISSIONS.configChanged, {});
  const permissionManager = new PermissionManager({
    permissionsFilePath: permissionsFilePath(),
    projectRuleScopes: new ProjectRuleScopes(dirname(permissionsFilePath())),
    evidence: hostEvidence,
    settingsError: unreadableSettings,
    isIssuedBrowserScope: isIssuedUserOwnedBrowserScope,
    recentlyDenied: new RecentlyDeniedStore(undefined, (summary) =>
      emit(windows(), PERMISSIONS.recentlyDeniedChanged, summary),
    ),
    announceChange: broadcastPermissionConfigChanged,
    // The registry is read from the context at call time too; while there is none, the deny rules
    // are simply not passed on.
    hideDeniedTools: (denyRules) => context.toolRegistry?.setDenyRules(denyRules),
    announceMode: (mode) => emit(windows(), PERMISSIONS.modeChanged, { mode }),
    // Windows are told of a project approval as 'persistent'; other scopes go through unchanged.
    announceApprovalHit: ({ scope, ...hit }) =>
      emit(windows(), PERMISSIONS.userApprovalHit, { ...hit, scope: scope === 'project' ? 'persistent' : scope }),
  });
  permissionManager.loadRulesFromFile();
  // Reload first, then broadcast: a window that reacts by asking for the rules must find the new
  // ones.
  onConfigTrustChanged(() => {
    permissionManager.loadRulesFromFile();
    broadcastPermissionConfigChanged();
  });
  const pluginSurfacePermissionScope = createPluginSurfacePermissionScope({
    readPersistedDirectories: () => readPermissionSettings().permissions.additionalDirectories,
    onSessionDirectoryAdded: broadcastPermissionConfigChanged,
    onSessionDirectoriesRevoked: broadcastPermissionConfigChanged,
  });
  setActivePluginSurfacePermissionScope(pluginSurfacePermissionScope);
  // Handed out and read again at each session end as the same array, so a release pushed after
  // startup still takes part. Copying it here would lose those.
  const sessionScopeReleases: PermissionServices['sessionScopeReleases'] = [];
  return {
    permissionManager,
    pluginSurfacePermissionScope,
    broadcastPermissionConfigChanged,
    sessionScopeReleases,
    endSessionScopedPermissions: (sessionId) =>
      endSessionScopedPermissions(sessionId, { permissionManager, release: sessionScopeReleases }),
    withholdSessionAuthority,
  };
}

function unreadableSettings(): string | undefined {
  const { fault } = readPermissionSettings();
  // Undefined means there is nothing to report, which covers both readable settings and this one
  // kind of fault.
  if (!fault || fault.kind === 'reviewer-mode-invalid') return undefined; // the reviewer refuses by itself
  return `Permission settings are unreadable (${fault.kind}: ${fault.filePath}).`;
}
