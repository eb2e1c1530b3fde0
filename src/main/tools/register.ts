/*
 * Builds the tools that the host's services allow and registers them in one batch. Each row is a
 * function that receives the services and the settings and returns its tools, or an empty list
 * where it finds a needed service absent. The rows run once, at registration, so a plain service
 * must be there by then. What comes later has to be reached through an accessor or a getter.
 */
import type { AgentSpawnFrame } from '../../shared/agent-spawn-frame.ts';
import type { AgentProfileStore } from '../conversation/prompt/agent-profile-store.ts';
import type { SubAgentRunner } from '../conversation/sub-agents/sub-agent-runner.ts';
import { createAgentTools } from '../conversation/sub-agents/tools/agent-tools.ts';
import type { ToolRecordView } from '../conversation/tool-ports.ts';
import type { FetchFunction } from '../permissions/network/safe-fetch.ts';
import type { SessionGoalStore } from '../sessions/session-goals.ts';
import { createMemoryTools, type MemoryToolNeeds } from '../memory/memory-tools.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import type { ToolRegistry } from '../tool-execution/registry/tool-registry.ts';
import type { AcquireSkillGeneration } from '../skills/packaged-skills.ts';
import { BashTool } from '../shell/bash-tool.ts';
import { createBashKillTool, createBashOutputTool } from '../shell/background-tools.ts';
import type { SkillApprovalsStore } from '../skills/skill-approvals.ts';
import type { SkillLoadNeeds } from '../skills/skill-load.ts';
import type { SkillOverlay } from '../skills/skill-overlay.ts';
import type { SkillStore } from '../skills/skill-store.ts';
import { createSkillTools } from '../skills/skill-tools.ts';
import { createAskUserQuestionTool } from './agent/ask-user-question.ts';
import type { AskUserQuestionGate } from './agent/question-gate.ts';
import { createSessionGoalTool } from './agent/session-goal-tool.ts';
import { createSessionTasksTool } from './agent/session-tasks-tool.ts';
import type { SessionTasksStore } from './agent/session-tasks.ts';
import type { DocumentServices } from './documents/document-tool.ts';
import { OpenDocumentTool } from './documents/open-document.ts';
import { ReadDocumentTool } from './documents/read-document.ts';
import { createRenderHtmlTool } from './web/render-html.ts';
import { webFetchTool } from './web/web-fetch.ts';
import { createWebSearchTool } from './web/web-search.ts';

/**
 * The services behind the host's tools. Those that a host lacks are absent, and their tools with them. Whoever brings a
 * tool adds here what it needs, and below its row. An accessor is asked at each call, so its service may come later.
 */
export interface BuiltinToolDeps {
  /**
   * The one service that every host must bring, as the row with the web search builds its tools
   * unconditionally.
   */
  readonly networkFetch: FetchFunction;
  readonly memory?: MemoryToolNeeds;
  readonly documents?: DocumentServices;
  /**
   * Whether this accessor exists decides at registration if the question tool is offered. What it
   * returns may still be null at that time, since the row passes it on without calling it.
   */
  readonly getAskUserQuestionGate?: () => AskUserQuestionGate | null | undefined;
  /** One prompt is run from a command line, and nobody is there to answer. */
  readonly isUnattended?: boolean;
  readonly sessionTasksStore?: SessionTasksStore;
  readonly sessionGoalStore?: SessionGoalStore;
  /**
   * Its row does not test for it: createAgentTools is called in any case and receives undefined
   * where the host has no accessor.
   */
  readonly getSubAgentRunner?: () => SubAgentRunner | null | undefined;
  readonly emitAgentSpawn?: (frame: AgentSpawnFrame) => void;
  readonly agentProfileStore?: AgentProfileStore;
  /**
   * The skill tools need this store, the overlay, the approvals, the approval gate and
   * emitSkillLoad together. If one of the five is absent, none of the skill tools is registered.
   */
  readonly skillStore?: SkillStore;
  readonly skillOverlay?: SkillOverlay;
  readonly skillApprovalsStore?: SkillApprovalsStore;
  readonly getApprovalGate?: SkillLoadNeeds['getApprovalGate'];
  readonly emitSkillLoad?: SkillLoadNeeds['emit'];
  /**
   * Not among the conditions for the skill tools. It is looked up on the services object at each
   * access, so a value that arrives after registration is still found.
   */
  readonly acquirePluginSkillGeneration?: AcquireSkillGeneration | undefined;
}

/**
 * Returning a list lets a row add no tool, one or several without a special case for the caller.
 */
type Rows = (deps: BuiltinToolDeps, settingsService: SettingsService) => readonly ToolRecordView[];

/** In the order in which a model is offered them. */
const BUILTIN_TOOLS: readonly Rows[] = [
  () => [new BashTool(), createBashOutputTool(), createBashKillTool()],
  ({ networkFetch }, settingsService) => [
    createWebSearchTool(settingsService, networkFetch),
    webFetchTool(),
    createRenderHtmlTool(),
  ],
  ({ documents }) => (documents ? [new ReadDocumentTool(documents), new OpenDocumentTool(documents)] : []),
  ({ getAskUserQuestionGate: getGate, isUnattended = false }) =>
    getGate ? [createAskUserQuestionTool({ getGate, isUnattended })] : [],
  ({ sessionTasksStore }) => (sessionTasksStore ? [createSessionTasksTool(sessionTasksStore)] : []),
  ({ sessionGoalStore }) => (sessionGoalStore ? [createSessionGoalTool(sessionGoalStore)] : []),
  ({ memory }) => (memory ? createMemoryTools(memory) : []),
  ({ getSubAgentRunner: getRunner, emitAgentSpawn: emit, agentProfileStore }) =>
    createAgentTools({ getRunner, emit, agentProfileStore }),
  (deps) => {
    // Renames the services to the keys that createSkillTools expects. This row keeps the whole
    // deps object, unlike the others, because the getter below reads from it later.
    const { skillStore: store, skillOverlay: overlay, skillApprovalsStore: approvals, getApprovalGate } = deps;
    const { emitSkillLoad: emit } = deps;
    // Also narrows the types: after this line none of the five can be undefined.
    if (!store || !overlay || !approvals || !getApprovalGate || !emit) return [];
    return createSkillTools({
      ...{ store, overlay, approvals, getApprovalGate, emit },
      // Has to stand outside the spread object above, because spreading a getter calls it once and
      // copies the value. Written as a plain property it would likewise keep whatever was there at
      // registration, perhaps undefined.
      get acquirePluginGeneration() {
        return deps.acquirePluginSkillGeneration;
      },
    });
  },
];

/** Adds the tools through which an agent does more than work on files. The language must be known by then. */
export function registerBuiltinTools(
  registry: Pick<ToolRegistry, 'registerBatch'>,
  settingsService: SettingsService,
  deps: BuiltinToolDeps,
): void {
  // The order of the rows becomes the order of the batch, so the place of a new row matters. All
  // tools are built before registerBatch is called: if a constructor throws, nothing from this
  // list has been registered.
  registry.registerBatch(BUILTIN_TOOLS.flatMap((rows) => rows(deps, settingsService)));
}
