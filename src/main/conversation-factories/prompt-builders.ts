/*
 * Turns a host's services into a system prompt builder, filling in for a tool registry or plugin
 * runtime that is absent. Instruction and plugin cards are passed as functions, so they are looked
 * up when the builder asks and not when it is made.
 */
import type { ToolRegistryPort } from '../conversation/contracts.ts';
import type { PromptPluginCard, SystemPromptBuilderDeps } from '../conversation/prompt/prompt-inputs.ts';
import { SystemPromptBuilder } from '../conversation/prompt/system-prompt-builder.ts';
import { emptyToolRegistry } from '../conversation/without-tools.ts';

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
  memoryManager: SystemPromptBuilderDeps['memoryManager'];
  pluginRuntime?: { listPluginCards?(toolRegistry: ToolRegistryPort): readonly PromptPluginCard[] };
}

export function createSystemPromptBuilder(services: PromptServices): SystemPromptBuilder {
  const { settingsService, memoryManager, pluginRuntime, toolRegistry = emptyToolRegistry, ...others } = services;
  return new SystemPromptBuilder({
    ...others,
    toolRegistry,
    // Reading the section inside the function lets a changed setting reach a builder that already
    // exists.
    getBaseInstruction: () => settingsService.get('chat').systemPrompt,
    memoryManager,
    // Without a runtime, or with one that has no listPluginCards, the list is empty.
    getPluginCards: (registry) => pluginRuntime?.listPluginCards?.(registry) ?? [],
  });
}
