import { AgentProfileStore } from '../../conversation/prompt/agent-profile-store.ts';
import { PersonaPromptStore } from '../../prompts/persona-prompt-store.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    agentProfileStore: AgentProfileStore;
    personaPromptStore: PersonaPromptStore;
  }
}

export const tools: CompositionModule = {
  name: 'tools',
  boot: () => ({ agentProfileStore: new AgentProfileStore(), personaPromptStore: new PersonaPromptStore() }),
};
