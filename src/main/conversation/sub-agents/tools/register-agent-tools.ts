/*
 * Builds the five sub-agent tools from a full set of services and hands a registry those whose
 * names it does not know yet, in a single batch.
 */
import type { ToolRecordView, ToolRegistryPort } from '../../contracts.ts';
import type { AgentProfileStore } from '../../prompt/agent-profile-store.ts';
import {
  createAgentGuideTool,
  createAgentInterruptTool,
  createAgentListTool,
  createAgentStatusTool,
} from './agent-control-tools.ts';
import { type AgentSpawnNeeds, createAgentSpawnTool } from './agent-spawn-tool.ts';

/**
 * Merges an optional method into the port's interface, so callers have to allow for its absence.
 */
declare module '../../tool-ports.ts' {
  interface ToolRegistryPort {
    /** Absent where tools cannot be added. */
    registerBatch?(tools: readonly ToolRecordView[]): unknown;
  }
}

type AgentToolNeeds = Pick<AgentSpawnNeeds, 'getRunner' | 'emit'> & { agentProfileStore: AgentProfileStore };

export function createAgentTools({ getRunner, emit, agentProfileStore }: AgentToolNeeds) {
  return [
    createAgentSpawnTool({ getRunner, emit, getAgentProfile: (name) => agentProfileStore.load(name) }),
    createAgentStatusTool({ getRunner }),
    createAgentInterruptTool({ getRunner }),
    createAgentGuideTool({ getRunner }),
    createAgentListTool({ store: agentProfileStore, getRunner }),
  ];
}

/** Adds what the registry does not have yet. */
export function registerAgentTools(registry: ToolRegistryPort, needs: AgentToolNeeds): void {
  // Where registerBatch is absent, the optional call skips its argument too, and no tool is built.
  // Names already taken are filtered out, so a repeated call may pass an empty batch.
  registry.registerBatch?.(createAgentTools(needs).filter(({ name }) => !registry.findByName(name)));
}
