/*
 * Builds the sub-agent tools for a host that may lack some services. A runner getter together with
 * emit brings the spawn, status, interrupt and guide tools, while a profile store alone is enough
 * for the list.
 */
import type { AgentProfileStore } from '../../prompt/agent-profile-store.ts';
import {
  createAgentGuideTool,
  createAgentInterruptTool,
  createAgentListTool,
  createAgentStatusTool,
} from './agent-control-tools.ts';
import { type AgentSpawnNeeds, createAgentSpawnTool } from './agent-spawn-tool.ts';
import type { AgentTool } from '../../../tools/agent-tool.ts';

interface AgentToolNeeds {
  readonly getRunner?: AgentSpawnNeeds['getRunner'] | undefined;
  readonly emit?: AgentSpawnNeeds['emit'] | undefined;
  readonly agentProfileStore?: AgentProfileStore | undefined;
}

/** Those that this host has the services for. */
export function createAgentTools({ getRunner, emit, agentProfileStore: store }: AgentToolNeeds): AgentTool[] {
  const tools: AgentTool[] = [];
  if (getRunner && emit) {
    // Without a store this is undefined, and the spread below then leaves the key out altogether.
    const getAgentProfile = store && ((name: string) => store.load(name));
    tools.push(
      createAgentSpawnTool({ getRunner, emit, ...(getAgentProfile && { getAgentProfile }) }),
      createAgentStatusTool({ getRunner }),
      createAgentInterruptTool({ getRunner }),
      createAgentGuideTool({ getRunner }),
    );
  }
  // The list also works without a runner; its getter then returns undefined.
  if (store) tools.push(createAgentListTool({ store, getRunner: getRunner ?? (() => undefined) }));
  return tools;
}
