import type { TranscriptEntries } from './transcript-entries.ts';

/** A child that cannot go on alone: it has a question, or its budget is spent. */
export interface SubAgentSuspension {
  reason: 'question' | 'budget';
  prompt?: string;
  resumeId?: string;
}

/** What windows hear of a sub-agent while it works. */
export interface AgentSpawnFrame {
  type: 'start' | 'activity' | 'done' | 'error';
  spawnId: string;
  parentSessionId: string;
  childSessionId?: string;
  title?: string;
  instructions?: string;
  entries?: TranscriptEntries;
  toolCallCount?: number;
  summary?: string;
  /** Why it failed. */
  message?: string;
  status?: string;
  toolUseId?: string;
  suspension?: SubAgentSuspension;
}

export interface SkillLoadedNotice {
  name: string;
  description: string;
  sessionId: string;
}
