import type { ConversationLoopDeps } from '../conversation/contracts.ts';
import { TurnJournal } from '../conversation/turn/turn-journal.ts';
import type { MemoryManager } from '../memory/memory-manager.ts';
import {
  defaultWorkspaceProject,
  isDefaultWorkspaceRoot,
  resolveAuthorizedWorkspaceProject,
} from '../workspace/authorized-projects.ts';

// Each kind of conversation gets some of the host's services and is denied others. The lists say which; a service that
// this host does not have is left out.

/** What every conversation gets. */
const SHARED = [
  'settingsService',
  'toolRegistry',
  'createToolExecutor',
  'workloadBroker',
  'permissionManager',
  'approvalGate',
  'approvalSurface',
  'updateApprovalSurface',
  'endSessionScopedPermissions',
  'broadcastPermissionConfigChanged',
  'hookRunner',
  'scriptHookManager',
  'bashAstValidator',
  'memoryReviewer',
  'pluginRuntime',
  'pluginOperationGrants',
  'pluginOperationIdentityProvider',
  'auditLogger',
  'llmFetch',
  'networkFetch',
  'tracer',
  'createStepTracer',
  'subscriptionProviderFactory',
  'rationaleContracts',
  'sessionHeldElsewhere',
  'settleTurnCheckpoint',
  'reviewTurnChanges',
  'fileReadEvidence',
  'checkSubscriptionModel',
  'runPermissionCommand',
] as const;

/** What the conversations get that a user leads in the main window. */
const WINDOW = [
  'systemPromptBuilder',
  'postTurnHookChain',
  'routineEngine',
  'sessionGoalStore',
  'rationaleCoordinatorFactory',
  'closeRationaleSession',
  'additionalDirectories',
  'getAdditionalDirectories',
  'skillOverlay',
  'isSkillName',
  'notificationService',
  'rewireReviewerAgent',
] as const;

/** Works on what the user does all day, and there is one user. */
const MAIN_ONLY = ['memoryCaptureService', 'idleScheduler'] as const;

const SIDE_CHAT = ['rationaleCoordinatorFactory', 'closeRationaleSession', 'getAdditionalDirectories'] as const;

export const LOOP_SERVICE_NAMES = { shared: SHARED, window: WINDOW, mainOnly: MAIN_ONLY, sideChat: SIDE_CHAT };

type ServiceName = (typeof SHARED | typeof WINDOW | typeof MAIN_ONLY)[number];

/** Some of them are known to nobody but the subsystem that brings them and the one that asks for them. */
export type LoopServices = Omit<ConversationLoopDeps, 'memoryManager'> & {
  readonly [N in Exclude<ServiceName, keyof ConversationLoopDeps>]?: unknown;
} & { readonly memoryManager: MemoryManager };

export function servicesFor(
  services: LoopServices,
  ...lists: readonly (readonly ServiceName[])[]
): ConversationLoopDeps {
  const given = lists.flat().filter((name) => services[name] !== undefined);
  return {
    settingsService: services.settingsService,
    isDefaultProjectRoot: services.isDefaultProjectRoot ?? ((root) => isDefaultWorkspaceRoot(root)),
    getDefaultProject: services.getDefaultProject ?? (() => defaultWorkspaceProject()),
    authorizeProject:
      services.authorizeProject ?? ((root) => resolveAuthorizedWorkspaceProject(root).project ?? undefined),
    ...Object.fromEntries(given.map((name) => [name, services[name]])),
  };
}

/** Where a conversation is kept, and what keeps it while its turn runs. */
export const remembering = (
  memoryManager: Pick<MemoryManager, 'sessions'>,
): Pick<ConversationLoopDeps, 'memoryManager' | 'createTurnJournal'> => ({
  memoryManager,
  createTurnJournal: (sessionId, history) => new TurnJournal(memoryManager.sessions, sessionId, history),
});
