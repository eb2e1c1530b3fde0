import type { ToolRegistryPort } from '../conversation/contracts.ts';
import {
  emptyPromptMemory,
  type PromptMemory,
  type PromptPluginCard,
  type SystemPromptBuilderDeps,
} from '../conversation/prompt/prompt-inputs.ts';
import { SystemPromptBuilder } from '../conversation/prompt/system-prompt-builder.ts';
import { emptyToolRegistry } from '../conversation/stand-ins.ts';

export interface PromptServices extends Partial<
  Pick<
    SystemPromptBuilderDeps,
    | 'toolRegistry'
    | 'memoryUsageLog'
    | 'getActivatablePluginIds'
    | 'getAvailableSkills'
    | 'getAppModelContext'
    | 'mcpServerGuidanceProvider'
    | 'getShellExecution'
  >
> {
  settingsService: { get(section: 'chat'): { systemPrompt: string } };
  memoryManager: object;
  pluginRuntime?: { listPluginCards?(toolRegistry: ToolRegistryPort): readonly PromptPluginCard[] };
}

export function createSystemPromptBuilder(services: PromptServices): SystemPromptBuilder {
  const { settingsService, memoryManager, pluginRuntime, toolRegistry = emptyToolRegistry, ...others } = services;
  return new SystemPromptBuilder({
    ...others,
    toolRegistry,
    getBaseInstruction: () => settingsService.get('chat').systemPrompt,
    memoryManager: remembersForPrompts(memoryManager) ? memoryManager : emptyPromptMemory,
    getPluginCards: (registry) => pluginRuntime?.listPluginCards?.(registry) ?? [],
  });
}

/** Until there is long-term memory, a manager keeps conversations alone. */
const remembersForPrompts = (manager: object): manager is PromptMemory => 'selectRelevantMemories' in manager;
