/*
 * Assembles conversation loops for routine runs, for side chats, and for the main window with its
 * panes. Each factory selects services by name list, adds a memory manager together with the turn
 * journal that writes to its sessions, and puts its own entries last so that they win. Routines
 * and side chats build a prompt builder of their own, while window loops use the one handed in.
 */
import { ConversationLoop } from '../conversation/conversation-loop.ts';
import { PostTurnHookChain } from '../conversation/post-turn/post-turn-hook-chain.ts';
import type { SystemPromptBuilder } from '../conversation/prompt/system-prompt-builder.ts';
import type { MemoryManager } from '../memory/memory-manager.ts';
import { LOOP_SERVICE_NAMES, type LoopServices, remembering, servicesFor } from './loop-services.ts';
import { createSystemPromptBuilder, type PromptServices } from './prompt-builders.ts';

const { shared, window, mainOnly, sideChat } = LOOP_SERVICE_NAMES;

export interface RoutineScope {
  /** "inherit" is resolved by who runs the routine; here it opens nothing. */
  pluginIds: { mode: 'allow'; ids: readonly string[] } | { mode: 'deny-all' } | { mode: 'inherit' };
  forcedPluginIds?: readonly string[];
  directories?: readonly string[];
}

type RoutineServices = LoopServices &
  Omit<PromptServices, 'settingsService'> & { systemPromptBuilder: SystemPromptBuilder };

/** One for each run: nobody watches it, and it may use no more than its routine says. */
export function createRoutineConversationLoop(
  services: RoutineServices,
  { scope }: { scope?: RoutineScope } = {},
): ConversationLoop {
  // Only "allow" opens anything. "deny-all", "inherit" and a missing scope all end in an empty
  // set, while an allow list of two different ids gives a set of two.
  const allowedPluginIds = new Set(scope?.pluginIds.mode === 'allow' ? scope.pluginIds.ids : []);
  const forcedActivePluginIds = new Set(scope?.forcedPluginIds);
  // Taken from the registry once, when the loop is built, so a tool registered later is not among
  // the forced names. If nothing matches, forcedActiveToolNames is left out altogether instead of
  // being passed as an empty set.
  const forcedTools = (services.toolRegistry?.listAll() ?? []).filter(
    ({ source, pluginId }) => source === 'plugin' && pluginId !== undefined && forcedActivePluginIds.has(pluginId),
  );
  // Routine mode is switched on for this builder below, so it must not be the shared one, or the
  // main chat would get the mode too. Only the memory usage recorder is taken over from the shared
  // builder.
  const systemPromptBuilder = createSystemPromptBuilder({
    ...promptServicesOf(services),
    memoryUsageLog: services.systemPromptBuilder.memoryUsageRecorder,
    // The same set goes to the loop below, which keeps the prompt and the loop in agreement about
    // the plugins.
    getActivatablePluginIds: () => allowedPluginIds,
  });
  systemPromptBuilder.setRoutineMode(true);
  return new ConversationLoop({
    ...servicesFor(services, shared),
    ...remembering(services.memoryManager),
    systemPromptBuilder,
    additionalDirectories: scope?.directories ?? [],
    allowedPluginIds,
    forcedActivePluginIds,
    ...(forcedTools.length > 0 && { forcedActiveToolNames: new Set(forcedTools.map(({ name }) => name)) }),
    stripRoutineSummary: true,
    headless: true,
  });
}

type SideChatServices = LoopServices &
  Omit<PromptServices, 'settingsService'> & { sideChatMemoryManager: MemoryManager };

export function createSideChatConversationLoop(services: SideChatServices): ConversationLoop {
  // The side chat's memory manager takes the place of the main one in the journal, the hook chain
  // and the prompt builder. Any new use of memory here has to take it too, or the two chats'
  // records would mix.
  const { sideChatMemoryManager: memoryManager, settingsService, auditLogger } = services;
  return new ConversationLoop({
    ...servicesFor(services, shared, sideChat),
    ...remembering(memoryManager),
    postTurnHookChain: new PostTurnHookChain({ memoryManager, settingsService, auditLogger }),
    systemPromptBuilder: createSystemPromptBuilder({
      ...promptServicesOf(services),
      memoryManager,
      memoryUsageLog: undefined,
      getActivatablePluginIds: undefined,
    }),
  });
}

type WindowServices = LoopServices & { systemPromptBuilder: SystemPromptBuilder };

/** The main chat has some services to itself; the chats in other panes have not. */
export function createMainConversationLoop(
  services: WindowServices,
  { isPane = false }: { isPane?: boolean } = {},
): ConversationLoop {
  // A pane passes an empty list in place of mainOnly, so it is not given memoryCaptureService or
  // idleScheduler even if the caller's services contain them.
  const loop = new ConversationLoop({
    ...servicesFor(services, shared, window, isPane ? [] : mainOnly),
    ...remembering(services.memoryManager),
    ...(services.supportsA2AParentDelivery === true && { supportsA2AParentDelivery: true }),
  });
  // Runs for panes as well, with the same argument, so callers receive a loop that is already
  // initialized.
  loop.initializeConversation('main');
  return loop;
}

/**
 * Leaves out memoryUsageLog and getActivatablePluginIds even when the services carry them: each
 * caller has to decide on those itself.
 */
export const promptServicesOf = (services: LoopServices & Omit<PromptServices, 'settingsService'>): PromptServices => {
  const { settingsService, memoryManager, pluginRuntime, toolRegistry, getShellExecution } = services;
  const { getAvailableSkills, getAppModelContext, mcpServerGuidanceProvider } = services;
  return {
    settingsService,
    memoryManager,
    pluginRuntime,
    toolRegistry,
    getShellExecution,
    getAvailableSkills,
    getAppModelContext,
    mcpServerGuidanceProvider,
  };
};
