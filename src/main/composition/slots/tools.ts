import { AgentProfileStore } from '../../conversation/prompt/agent-profile-store.ts';
import { PersonaPromptStore } from '../../prompts/persona-prompt-store.ts';
import { ToolRegistry } from '../../tool-execution/tool-registry.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    toolRegistry: ToolRegistry;
    agentProfileStore: AgentProfileStore;
    personaPromptStore: PersonaPromptStore;
  }
}

export const tools: CompositionModule = {
  name: 'tools',
  boot: () => ({
    toolRegistry: new ToolRegistry(),
    agentProfileStore: new AgentProfileStore(),
    personaPromptStore: new PersonaPromptStore(),
  }),
};
