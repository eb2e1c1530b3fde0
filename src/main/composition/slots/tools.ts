import { AgentProfileStore } from '../../conversation/prompt/agent-profile-store.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    agentProfileStore: AgentProfileStore;
  }
}

export const tools: CompositionModule = {
  name: 'tools',
  boot: () => ({ agentProfileStore: new AgentProfileStore() }),
};
