import type { RolePrompt, ToolRegistryPort, TurnToolScope } from '../contracts.ts';
import type { ShellExecution } from './shell-environment.ts';

// What a system prompt is made from. Everything that a conversation can do without may be absent.
export interface SystemPromptBuilderDeps {
  /** The instruction that the user can rewrite in the settings. */
  getBaseInstruction(): string;
  memoryManager: PromptMemory;
  toolRegistry: ToolRegistryPort;
  memoryUsageLog?: MemoryUsagePort;
  /** The store that a session belongs to; nothing for one that is in none. */
  memoryStoreForSession?(sessionId: string): string | undefined;
  getPluginCards(toolRegistry: ToolRegistryPort): readonly PromptPluginCard[];
  /** When present, no other plugin is offered. */
  getActivatablePluginIds?(): ReadonlySet<string>;
  getAvailableSkills?(): readonly PromptSkill[];
  getAppModelContext?(sessionId: string): string;
  mcpServerGuidanceProvider?(): readonly McpServerGuidance[];
  getShellExecution?(): ShellExecution;
  /** False for conversations whose answers another agent reads: they need no title and propose no reply. */
  isAnsweringUser?: boolean;
}

/** Asked for with every request to the model, so all but the selection answer at once. */
export interface PromptMemory {
  selectRelevantMemories(query: string, scope?: MemoryScope): MemorySelection | Promise<MemorySelection>;
  getPromptLongTermMemoryOverview(project?: { projectRoot: string; projectName?: string }): string;
  getAgentsMd(): string;
  getAgentsCustomMd(): string;
  getUserPreferences(): string;
  readonly memoryIndex: string;
}

export interface MemoryScope {
  projectRoot: string;
  projectName?: string;
  includeUnscoped: boolean;
}

export interface MemorySelection {
  entries: readonly { id?: string }[];
  context: string;
}

export interface MemoryUsagePort {
  record(usage: {
    memoryIds: string[];
    via: 'injected';
    sessionId: string;
    store: string;
    anchorMessageId?: string;
  }): void;
}

export interface PromptPluginCard {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly loadStatus: string;
}

export interface PromptSkill {
  readonly name: string;
  readonly description: string;
}

export interface McpServerGuidance {
  readonly serverId: string;
  readonly instructions: string;
}

export interface PromptProject {
  projectRoot: string;
  projectName?: string;
  isDefault?: boolean;
}

/** What the conversation told its builder since. */
export interface PromptState {
  toolScope: TurnToolScope | null;
  indexedDocsContext: string;
  projectContext: PromptProject | null;
  appContextSessionId: string | null;
  activeRolePrompt: RolePrompt | null;
  sessionTitle: string | null;
  routineMode: boolean;
}
