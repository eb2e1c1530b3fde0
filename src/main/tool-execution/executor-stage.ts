/*
 * Sets up, while the host starts, what tool calls share: one hook runner, a bundle of host
 * functions, and a factory that builds an executor from the dependencies of a conversation.
 * Starting also changes two things in the context: the registry receives its deny rules, and the
 * list of recent denials receives a resolver that can run such calls again. Executors from the
 * factory share the hook runner and the bundle, while registry, permission manager and approval
 * gate come from the `deps` handed in. Most host state is reached through closures, so it is asked
 * for at the call and not frozen at start.
 */
import { canCheckpointWrite, runWithCodeCheckpoint } from '../checkpoints/turn-scope.ts';
import type { BootstrapContext } from '../composition/service-map.ts';
import type { ConversationLoopDeps } from '../conversation/contracts.ts';
import type { ToolExecuteOptions, ToolExecutorPort } from '../conversation/tool-ports.ts';
import { hostEvidence } from '../permissions/evidence/host-evidence.ts';
import { readPermissionSettings } from '../permissions/settings/permission-settings.ts';
import { updatePermissionSettings } from '../permissions/settings/reviewer-settings.ts';
import type { ToolOutputCaptureHandle } from '../sessions/contracts.ts';
import { sensitiveFilePattern } from '../shell-analysis/paths/file-admission.ts';
import { RuleBasedRiskClassifier } from '../shell-analysis/risk/rule-classifier.ts';
import type { ExecuteOptions, ToolUse } from './contracts.ts';
import { HookRunner } from './in-process-hooks.ts';
import type { GateOfCalls, PermissionsOfCalls, ToolExecutorServices } from './ports.ts';
import { createSessionRerunHandler } from './rerun/session-rerun.ts';
import { ToolExecutor } from './tool-executor.ts';
import type { ToolRegistry } from './registry/tool-registry.ts';

/** What other subsystems bring to the execution of tools. Each sets its own members while the host starts. */
export type ToolExecutionParts = {
  /**
   * Derived from the services of the executor, so a service added there can be given here without
   * an edit, unless it is listed as one of the conversation.
   */
  -readonly [K in keyof Omit<ToolExecutorServices, OfConversation>]?: ToolExecutorServices[K];
};

/** These belong to the conversation: a sub-agent asks in its own name and sees fewer tools. */
type OfConversation = 'toolRegistry' | 'permissionManager' | 'approvalGate' | 'hookRunner' | 'keepOutput';

export interface ToolExecutionServices {
  /** Code of the host that looks at every tool call. */
  hookRunner: HookRunner;
  toolExecutionParts: ToolExecutionParts;
  createToolExecutor: (deps: ConversationLoopDeps) => ToolExecutorPort;
}

export function startToolExecution(context: BootstrapContext): ToolExecutionServices {
  const { auditLogger } = context;
  const hookRunner = new HookRunner();
  hideDeniedTools(context);
  offerReruns(context);
  // One classifier serves the executors made below.
  const riskRules = new RuleBasedRiskClassifier();
  // Without an audit logger the key is left out altogether, not set to undefined.
  const toolExecutionParts: ToolExecutionParts = {
    ...(auditLogger && { auditLogger }),
    readsAreConfined: () => readPermissionSettings().permissions.blockReadsOutsideWorkingDirectories,
    openDirectoryForGood,
    // Looked up on `hostEvidence` at each call, so it may be set after this stage has run. Until
    // then the answer is undefined.
    screenUrl: (url, allowPrivateNetwork) => hostEvidence.screenUrl?.(url, allowPrivateNetwork),
    sensitivePatternNear: (path) => sensitiveFilePattern(path) ?? undefined,
    classifyRisk: (facts) => riskRules.classify(facts),
    canCheckpointWrite,
    runWithCodeCheckpoint,
  };
  return {
    hookRunner,
    toolExecutionParts,
    createToolExecutor(deps) {
      const { settingsService, toolRegistry, permissionManager, approvalGate, memoryManager } = deps;
      // Without a memory manager this is undefined, and `keepOutput` below then answers undefined
      // instead of throwing.
      const sessions = memoryManager?.sessions as OutputKeeper | undefined;
      return new ToolExecutor({
        // Only a literal true switches this on; a missing setting counts as off. It stands before
        // the spread, so a part of the same name would win.
        hostClassifiesRisk: () => settingsService.get('features').hostClassifiesRisk === true,
        ...toolExecutionParts,
        hookRunner,
        // The host makes all of them; a conversation knows only the part that it uses itself.
        toolRegistry: toolRegistry as ToolRegistry,
        permissionManager: permissionManager as PermissionsOfCalls | undefined,
        approvalGate: approvalGate as GateOfCalls | undefined,
        keepOutput: (sessionId, toolUseId) => sessions?.startToolOutputCapture?.(sessionId, toolUseId),
      });
    },
  };
}

function hideDeniedTools({ toolRegistry, permissionManager }: BootstrapContext): void {
  // Without a permission manager an empty list is set. The rules are fetched once, at start.
  toolRegistry?.setDenyRules(permissionManager?.getVisibilityDenyRules() ?? []);
}

/** Of calls that were denied before the last start. */
function offerReruns(context: BootstrapContext): void {
  const { memoryManager, toolRegistry, permissionManager } = context;
  // A rerun needs both the stored sessions and the registry; lacking either, no resolver is
  // installed.
  if (!memoryManager || !toolRegistry) return;
  const executeAll = (toolUses: ToolUse[], options: ExecuteOptions) => {
    const executor = context.conversationLoop?.toolExecutor; // it is made later
    // This function is not async, so the error is thrown at the caller at once and does not arrive
    // as a rejected promise.
    if (!executor) throw new Error('There is no conversation yet.');
    return executor.executeAll(toolUses, options as ToolExecuteOptions);
  };
  const resolver = createSessionRerunHandler({ memoryManager, toolRegistry, executeAll });
  permissionManager?.getRecentlyDenied()?.setReplayResolver(resolver);
}

/**
 * Extends the saved list instead of replacing it: with `/a` saved, opening `/b` saves `/a` and
 * `/b`, while opening `/a` again writes nothing. Paths are compared as exact strings.
 */
async function openDirectoryForGood(directory: string): Promise<void> {
  const { additionalDirectories } = readPermissionSettings().permissions;
  if (additionalDirectories.includes(directory)) return;
  await updatePermissionSettings({ additionalDirectories: [...additionalDirectories, directory] });
}

/**
 * The narrow view of the sessions that the cast above relies on. Since the method is optional,
 * sessions that cannot capture output yield no handle.
 */
interface OutputKeeper {
  startToolOutputCapture?(sessionId: string, toolUseId: string): ToolOutputCaptureHandle | undefined;
}
