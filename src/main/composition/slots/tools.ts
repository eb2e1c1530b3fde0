import { CHANNELS } from '../../../contract/app-contract.ts';
import type { AgentSpawnFrame } from '../../../shared/agent-spawn-frame.ts';
import { restoreCodeCheckpoint } from '../../checkpoints/restore.ts';
import { reviewTurnChanges } from '../../checkpoints/review.ts';
import { settleTurnCheckpoint } from '../../checkpoints/turn-scope.ts';
import { AgentProfileStore } from '../../conversation/prompt/agent-profile-store.ts';
import { emit } from '../../ipc/handle.ts';
import { PersonaPromptStore } from '../../prompts/persona-prompt-store.ts';
import { ToolRegistry } from '../../tool-execution/tool-registry.ts';
import { createFileTools } from '../../tools/file-tools.ts';
import { fileReadEvidence } from '../../tools/read-ledger.ts';
import { registerBuiltinTools } from '../../tools/register.ts';
import { sweepWriteDiffCache, writeDiffs } from '../../tools/write-diff-cache.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    toolRegistry: ToolRegistry;
    agentProfileStore: AgentProfileStore;
    personaPromptStore: PersonaPromptStore;
    settleTurnCheckpoint: typeof settleTurnCheckpoint;
    reviewTurnChanges: typeof reviewTurnChanges;
    restoreCodeCheckpoint: typeof restoreCodeCheckpoint;
    fileReadEvidence: typeof fileReadEvidence;
    writeDiffs: typeof writeDiffs;
    emitAgentSpawn: (frame: AgentSpawnFrame) => void;
  }
}

const DIFF_CACHE_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

export const tools: CompositionModule = {
  name: 'tools',
  boot(context) {
    const { settingsService } = need(context, 'settingsService');
    const toolRegistry = new ToolRegistry();
    const agentProfileStore = new AgentProfileStore();
    const emitAgentSpawn = (frame: AgentSpawnFrame) =>
      emit(context.desktop?.getAppWindows(), CHANNELS.agentSpawn.event, frame);
    // Before any plugin: the names of these tools are the host's own.
    toolRegistry.registerBatch(createFileTools());
    registerBuiltinTools(toolRegistry, settingsService, {
      getSubAgentRunner: () => context.subAgentRunnerRef?.fn,
      emitAgentSpawn,
      agentProfileStore,
    });
    void sweepWriteDiffCache(DIFF_CACHE_MAX_AGE_MS);
    return {
      toolRegistry,
      agentProfileStore,
      personaPromptStore: new PersonaPromptStore(),
      settleTurnCheckpoint,
      reviewTurnChanges,
      restoreCodeCheckpoint,
      fileReadEvidence,
      writeDiffs,
      emitAgentSpawn,
    };
  },
};
