import { randomUUID } from 'node:crypto';
import type { TokenUsage } from '../../shared/turn-summary.ts';
import type { LlmProvider, RequestInputProjection } from '../models/provider.ts';
import type { ContextUsageState } from '../models/usage.ts';
import type { GuidanceItem, SessionTransitionLease, TurnToolScope } from './contracts.ts';
import { ConversationHistory } from './conversation-history.ts';

export type SessionKind = 'main' | 'routine' | 'subagent';

// Everything that a conversation remembers, in the open: changing sessions, compacting and answering commands are
// modules of their own that work on it.
export class LoopState implements ContextUsageState {
  readonly history = new ConversationHistory();

  sessionId: string = randomUUID();
  /** Changes whenever the conversation turns to another session, so that work begun before can tell. */
  sessionEpoch = 0;
  sessionKind: SessionKind = 'main';
  sessionRoutineId: string | null = null;
  sessionRoutineTitle: string | null = null;
  sessionSource: 'clear' | 'resume' = 'clear';
  sessionStartFiredFor: string | null = null;
  sessionLoadTarget: string | null = null;
  sessionModelOverride: string | undefined;

  sessionProjectRoot: string | null = null;
  sessionProjectName: string | null = null;
  sessionProjectIsDefault = false;
  sessionAdditionalDirectories: string[] = [];
  turnAdditionalDirectories: string[] = [];
  readonly gitIgnoreVerdicts = new Map<string, boolean>();

  readonly sessionActivatedPluginIds = new Set<string>();
  sessionPluginExpansions = 0;
  sessionToolSearches = 0;
  lastTurnScope: TurnToolScope | null = null;
  lastTurnToolNames: string[] | null = null;

  provider: LlmProvider | null = null;
  providerPending = false;
  providerBuildError: string | undefined;

  cumulativeUsage: TokenUsage = { inputTokens: 0, outputTokens: 0 };
  lastRoundProviderInputTokens = 0;
  lastReportedSubscriptionContextWindow: ContextUsageState['lastReportedSubscriptionContextWindow'] = null;
  lastRoundInputProjection: RequestInputProjection | null = null;
  lastContextInputTokens = 0;
  lastContextInputProjectionTokens = 0;

  compactNum = 0;
  isCompacting = false;
  manualCompactionAbortController: AbortController | null = null;
  contextErrorPending = false;
  contextErrorRecoveryCount = 0;
  recoveryExhausted = false;
  rateLimitRecoveryAttempted = false;

  currentAbortController: AbortController | null = null;
  guidanceQueue: GuidanceItem[] = [];
  projectWorkRevoked = false;
  activeSessionTransition: SessionTransitionLease | null = null;

  /** What belongs to one session alone; whoever turns to another one begins with this. */
  resetSessionState(): void {
    this.sessionRoutineId = null;
    this.sessionRoutineTitle = null;
    this.sessionSource = 'clear';
    this.sessionStartFiredFor = null;
    this.turnAdditionalDirectories = [];
    this.gitIgnoreVerdicts.clear();
    this.history.clear();
    this.history.clearUserQuoteEvidence();

    this.sessionActivatedPluginIds.clear();
    this.sessionPluginExpansions = 0;
    this.sessionToolSearches = 0;
    this.lastTurnScope = null;
    this.lastTurnToolNames = null;

    this.cumulativeUsage = { inputTokens: 0, outputTokens: 0 };
    this.lastRoundProviderInputTokens = 0;
    this.lastReportedSubscriptionContextWindow = null;
    this.lastRoundInputProjection = null;
    this.lastContextInputTokens = 0;
    this.lastContextInputProjectionTokens = 0;

    this.compactNum = 0;
    this.contextErrorPending = false;
    this.contextErrorRecoveryCount = 0;
    this.recoveryExhausted = false;
    this.rateLimitRecoveryAttempted = false;
    this.projectWorkRevoked = false;
  }
}
