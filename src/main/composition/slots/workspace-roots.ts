/*
 * Builds the workspace roots over the session stores, the conversations and the other owners of
 * live scopes, then starts a reconciliation that boot does not await. Conversation loops are
 * adapted to scope owners by `scopesOf`. The owners are listed anew at each request, so panes
 * opened later and a runner that came after this boot are included.
 */
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';
import { createLogger } from '../../logging/logger.ts';
import type { LiveScopeOwner } from '../../workspace/live-scopes.ts';
import { type RoutineScopes, WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    workspaceRoots: WorkspaceRoots;
  }
}

/** Each is absent until its subsystem is there. */
interface LaterServices {
  readonly subAgentRunnerRef?: { readonly fn?: LiveScopeOwner };
  readonly routineEngine?: LiveScopeOwner;
  readonly routinesStore?: RoutineScopes;
  readonly pluginRuntime?: { retireSandboxGrantsOutsideCeiling(): unknown };
}

const log = createLogger('workspace');

export const workspaceRoots: CompositionModule = {
  name: 'workspace-roots',
  boot(context) {
    const services = need(
      context,
      'auditLogger',
      'permissionManager',
      'pluginSurfacePermissionScope',
      'memoryManager',
      'sideChatMemoryManager',
      'subAgentMemoryManager',
      'conversationLoop',
      'sideChatConversationLoop',
      'paneChatLoops',
    );
    const { conversationLoop, sideChatConversationLoop, paneChatLoops } = services;
    // Another view of the same context and not a copy, so the functions below can find what is
    // added later.
    const later = context as LaterServices;
    // The sessions of sub-agents are left out here and join only the wider `sessionStores` list.
    const listedSessionStores = [services.memoryManager.sessions, services.sideChatMemoryManager.sessions];
    const roots = new WorkspaceRoots({
      permissionManager: services.permissionManager,
      listedSessionStores,
      sessionStores: [...listedSessionStores, services.subAgentMemoryManager.sessions],
      // The pane list leaves out the main conversation, which is therefore named on its own and
      // appears once. Owners that are not there yet are filtered out.
      liveScopeOwners: () => [
        ...[conversationLoop, sideChatConversationLoop, ...paneChatLoops.all()].map(scopesOf),
        services.pluginSurfacePermissionScope,
        ...[later.subAgentRunnerRef?.fn, later.routineEngine].filter((owner) => owner !== undefined),
      ],
      routinesStore: later.routinesStore,
      routineEngine: later.routineEngine,
      // Does nothing while there is no plugin runtime in the context.
      retireSandboxGrants: () => later.pluginRuntime?.retireSandboxGrantsOutsideCeiling(),
    });
    // Nobody waits for it: a folder on a server that is gone answers late.
    roots.reconcile(services.auditLogger).catch((error: unknown) => {
      log.warn({ err: error }, 'the folders of the workspace were not looked through');
    });
    return { workspaceRoots: roots };
  },
};

/**
 * Defined below its user, which works because boot runs after the whole module has been evaluated.
 */
const scopesOf = (loop: ConversationLoop): LiveScopeOwner => ({
  revokeWorkspaceRoot: (root, context) => loop.revokeWorkspaceRoot(root, context),
  // Counts 1 or 0 for a loop. An idle loop gives 0 without being asked about the root.
  countTurnsAbortedByWorkspaceRootRemoval: (root, context) =>
    Number(loop.hasActiveTurn() && loop.wouldWorkspaceRootRemovalAbortTurn(root, context)),
});
