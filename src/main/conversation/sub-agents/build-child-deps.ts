/*
 * Derives the dependencies of a child's conversation loop from those of its parent: the parent's
 * are spread first, and whatever must differ is laid over them. `buildChildTools` gives the tools
 * and the scope that was really granted, an adapter over the parent's gate takes the approvals,
 * and `modelOf` turns the profile's wish into a model. The child's conversations go to the
 * sub-agents' own memory manager.
 */
import { createModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import { isLLMVendor } from '../../../shared/models/vendors.ts';
import { remembering } from '../../conversation-factories/loop-services.ts';
import type { MemoryManager } from '../../memory/memory-manager.ts';
import type { ConversationLoopDeps, ToolRegistryPort } from '../contracts.ts';
import type { SystemPromptBuilder } from '../prompt/system-prompt-builder.ts';
import { makeSubAgentApprovalAdapter, type SubAgentApprovalProvenance } from './child-approvals.ts';
import { resolveChildModel } from './child-model.ts';
import { asChildExecutor, buildChildTools } from './child-tools.ts';
import type { ToolScope } from './contracts.ts';
import type { RunClock } from './run-clock.ts';

export interface ChildHost {
  /** Those of the main conversation. */
  parentDeps: ConversationLoopDeps;
  /**
   * The child's registry is cut from this one, not from the one in `parentDeps`.
   */
  toolRegistry: ToolRegistryPort;
  /** Keeps the children's conversations, apart from the user's own. */
  subAgentMemoryManager: Pick<MemoryManager, 'sessions'>;
  systemPromptBuilder?: Pick<SystemPromptBuilder, 'createIsolated'>;
}

export interface ChildRequest {
  toolScope: ToolScope;
  title: string;
  /**
   * A model id or a word for difficulty such as 'simple'. It goes before `parentModel` only if it
   * resolves.
   */
  profileModel?: string;
  /** What the parent itself works with, when that is not what the settings say. */
  parentModel?: string;
  /**
   * Gives the child `agent_send` even when its scope denies all tools.
   */
  includeAgentSend?: boolean;
  /**
   * With null, a request for approval names the child's title but carries no provenance.
   */
  provenance: SubAgentApprovalProvenance | null;
  clock?: RunClock;
  afterToolRound?: () => void;
}

export function buildChildDeps(
  { parentDeps, toolRegistry, subAgentMemoryManager, systemPromptBuilder }: ChildHost,
  request: ChildRequest,
): { deps: ConversationLoopDeps; grantedScope: ToolScope } {
  const { toolScope, title, provenance, clock, includeAgentSend = false, afterToolRound = () => {} } = request;
  const { approvalGate, createToolExecutor } = parentDeps;
  // `forced` is whatever else `buildChildTools` returns, among it the ids of the plugins that must
  // be active.
  const { registry, grantedScope, ...forced } = buildChildTools(toolRegistry, toolScope, includeAgentSend);
  // The first one that is set wins. A profile model that cannot be resolved gives `undefined`, so
  // the child then takes what its parent works with.
  const modelOverride = modelOf(parentDeps, request.profileModel) ?? request.parentModel ?? parentDeps.modelOverride;
  // The order counts, since later entries replace earlier ones. The parent's hook chain, plugin
  // runtime and forced tools are cleared so that the child does not inherit them, and `forced` has
  // to come after that. The gate and the executor are wrapped only if the parent has them.
  const deps: ConversationLoopDeps = {
    ...parentDeps,
    ...remembering(subAgentMemoryManager),
    toolRegistry: registry,
    systemPromptBuilder: systemPromptBuilder?.createIsolated({
      toolRegistry: registry,
      isAnsweringUser: false,
    }),
    approvalGate: approvalGate && makeSubAgentApprovalAdapter(approvalGate, title, provenance, clock),
    createToolExecutor: createToolExecutor && ((own) => asChildExecutor(createToolExecutor(own), afterToolRound)),
    postTurnHookChain: undefined,
    sessionHeldElsewhere: undefined,
    pluginRuntime: undefined,
    forcedActiveToolNames: undefined,
    ...forced,
    modelOverride,
  };
  return { deps, grantedScope };
}

function modelOf({ settingsService }: ConversationLoopDeps, candidate: string | undefined): string | undefined {
  if (!candidate) return undefined;
  const llm = settingsService.get('llm');
  const { provider, activeChatRuntime } = llm;
  const { installedProviderPresets = [] } = settingsService.get('marketplace');
  // A provider that is not a known vendor has no picker options, so the candidate is then judged
  // without a list.
  const listed = isLLMVendor(provider)
    ? createModelPickerOptions({ ...llm, installedProviderPresets }).optionsFor(provider)
    : [];
  const subscription = activeChatRuntime?.kind === 'subscription' ? activeChatRuntime : undefined;
  return resolveChildModel(candidate, provider, subscription, listed);
}
