/*
 * Builds the tool registry with the stores and the question gate that the built-in tools work
 * with, and returns them as services. The settings must be there before. The notification service,
 * approval gate, sub-agent runner and plugin skills may come later and are looked up at the time
 * of use. The memory managers and the session task and goal stores are read during this boot, so
 * they have to be in the context by then to reach the tools.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { AgentSpawnFrame } from '../../../shared/agent-spawn-frame.ts';
import { restoreCodeCheckpoint } from '../../checkpoints/restore.ts';
import { reviewTurnChanges } from '../../checkpoints/review.ts';
import { settleTurnCheckpoint } from '../../checkpoints/turn-scope.ts';
import { AgentProfileStore } from '../../conversation/prompt/agent-profile-store.ts';
import { hasHeadlessExecFlags } from '../../headless/exec-arguments.ts';
import { loadFrontMatterReader } from '../../conversation/prompt/front-matter.ts';
import { emit } from '../../ipc/handle.ts';
import { approvalSurfaces } from '../../permissions/approval/approval-surfaces.ts';
import { PersonaPromptStore } from '../../prompts/persona-prompt-store.ts';
import type { MemoryToolNeeds } from '../../memory/memory-tools.ts';
import { storeOfSession } from '../../sessions/store-of-session.ts';
import type { AcquireSkillGeneration } from '../../skills/packaged-skills.ts';
import { SkillApprovalsStore } from '../../skills/skill-approvals.ts';
import { SkillOverlay } from '../../skills/skill-overlay.ts';
import { type SkillCatalogEntry, SkillStore } from '../../skills/skill-store.ts';
import { ToolRegistry } from '../../tool-execution/registry/tool-registry.ts';
import { createMetaTools } from '../../tools/agent/meta-tools.ts';
import { AskUserQuestionGate } from '../../tools/agent/question-gate.ts';
import { createFileTools } from '../../tools/file-tools.ts';
import { fileReadEvidence } from '../../tools/read-ledger.ts';
import { registerBuiltinTools } from '../../tools/register.ts';
import { sweepWriteDiffCache, writeDiffs } from '../../tools/write-diff-cache.ts';
import type { CompositionModule } from '../module.ts';
import { type BootstrapContext, need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    toolRegistry: ToolRegistry;
    agentProfileStore: AgentProfileStore;
    personaPromptStore: PersonaPromptStore;
    askUserQuestionGate: AskUserQuestionGate;
    skillStore: SkillStore;
    skillOverlay: SkillOverlay;
    /** What every prompt says of the skills. */
    getAvailableSkills: () => readonly SkillCatalogEntry[];
    settleTurnCheckpoint: typeof settleTurnCheckpoint;
    reviewTurnChanges: typeof reviewTurnChanges;
    restoreCodeCheckpoint: typeof restoreCodeCheckpoint;
    fileReadEvidence: typeof fileReadEvidence;
    writeDiffs: typeof writeDiffs;
    emitAgentSpawn: (frame: AgentSpawnFrame) => void;
  }
}

/** Its subsystem may bring it later, or not at all. */
interface LaterServices {
  readonly acquirePluginSkillGeneration?: AcquireSkillGeneration;
}

/**
 * Thirty days: 30 × 24 × 60 × 60 × 1000 = 2,592,000,000 ms.
 */
const DIFF_CACHE_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

export const tools: CompositionModule = {
  name: 'tools',
  async boot(context) {
    const { settingsService } = need(context, 'settingsService');
    const toolRegistry = new ToolRegistry();
    const agentProfileStore = new AgentProfileStore();
    // The windows are asked for at each frame, so one opened after boot can be reached too.
    // Without a desktop, `emit` gets undefined in their place.
    const emitAgentSpawn = (frame: AgentSpawnFrame) =>
      emit(context.desktop?.getAppWindows(), CHANNELS.agentSpawn.event, frame);
    const askUserQuestionGate = new AskUserQuestionGate({
      // Resolved for each request, so that a surface assigned to the session after boot counts.
      windowOf: (sessionId) => approvalSurfaces.resolve(sessionId),
      // While there is no notification service, the call is skipped without an error.
      notify: (notification) => context.notificationService?.fire(notification),
    });
    // The reader is awaited here because the constructor of the store cannot wait for it.
    const skillStore = new SkillStore(await loadFrontMatterReader());
    const skillOverlay = new SkillOverlay();
    // Before any plugin: the names of these tools are the host's own.
    toolRegistry.registerBatch([...createFileTools(), ...createMetaTools()]);
    // Everything in the object below that is written as a function or getter is looked up late;
    // the plain properties are fixed at this moment.
    registerBuiltinTools(toolRegistry, settingsService, {
      networkFetch: context.host.networkFetch as typeof fetch,
      getAskUserQuestionGate: () => askUserQuestionGate,
      isUnattended: context.mode === 'headless' && hasHeadlessExecFlags(process.argv.slice(2)),
      memory: memoryToolNeedsOf(context),
      sessionTasksStore: context.sessionTasksStore,
      sessionGoalStore: context.sessionGoalStore,
      // Finds a runner that is built after this boot, and answers undefined until then.
      getSubAgentRunner: () => context.subAgentRunnerRef?.fn,
      emitAgentSpawn,
      agentProfileStore,
      skillStore,
      skillOverlay,
      skillApprovalsStore: new SkillApprovalsStore(),
      getApprovalGate: () => context.approvalGate,
      // The getter puts off the lookup until the property is read. Spreading this object into
      // another would read it at once and fix the value of that moment.
      get acquirePluginSkillGeneration() {
        return (context as LaterServices).acquirePluginSkillGeneration;
      },
      emitSkillLoad: (notice) => emit(context.desktop?.getAppWindows(), CHANNELS.skillLoad.event, notice),
    });
    // Not awaited, so that clearing out old diffs does not hold up the boot.
    void sweepWriteDiffCache(DIFF_CACHE_MAX_AGE_MS);
    return {
      toolRegistry,
      agentProfileStore,
      personaPromptStore: new PersonaPromptStore(),
      askUserQuestionGate,
      skillStore,
      skillOverlay,
      // Asks the store at each call, so a prompt gets the catalog as the store has it then and not
      // as it was at boot.
      getAvailableSkills: () => skillStore.listCatalogSync(),
      settleTurnCheckpoint,
      reviewTurnChanges,
      restoreCodeCheckpoint,
      fileReadEvidence,
      writeDiffs,
      emitAgentSpawn,
    };
  },
  stops: { 'pending-questions': ({ askUserQuestionGate }) => askUserQuestionGate?.disposeAll() },
};

/**
 * Gathers what the memory tools need, or answers undefined unless the main manager, the usage log
 * and the notices are all there. The managers for side chats and sub-agents may be missing. The
 * context is read once, when this is called.
 */
function memoryToolNeedsOf(context: BootstrapContext): MemoryToolNeeds | undefined {
  const { memoryManager, memoryUsageLog, memorySaveNotices: notices } = context;
  const { sideChatMemoryManager, subAgentMemoryManager } = context;
  if (!memoryManager || !memoryUsageLog || !notices) return undefined;
  const managers = [memoryManager, sideChatMemoryManager, subAgentMemoryManager];
  // A missing manager adds nothing, since the empty array is flattened away: with the main manager
  // alone, the list has one store.
  const stores = managers.flatMap((manager) => manager?.sessions ?? []);
  return {
    ...{ memoryManager, memoryUsageLog, notices },
    // Gives the name of the store and not the store itself, or undefined when none is found for
    // the session.
    storeOfSession: (sessionId) => storeOfSession(stores, sessionId)?.name,
  };
}
