import type { ActiveChild, SubAgentRun, SubAgentTurnResult } from './contracts.ts';
import type { ChildHost } from './build-child-deps.ts';
import { ChildSessions } from './child-sessions.ts';
import type { AgentMessageBusPort, ParentDirectiveMailboxPort, ParentMessageBusPort } from './message-ports.ts';
import { RunTable } from './run-table.ts';

export interface SubAgentRunnerDeps extends ChildHost {
  messageBus?: ParentMessageBusPort;
  agentMessageBus?: AgentMessageBusPort;
  parentDirectiveMailbox?: ParentDirectiveMailboxPort;
  /** The model that a conversation was told to use in place of the one in the settings. */
  getParentModel?: (originSessionId: string) => string | undefined;
  /** Marks a session that may not act on what the user allowed for sessions. */
  withholdSessionAuthority?: (sessionId: string) => void;
}

interface InFlightRun {
  run: SubAgentRun;
  promise: Promise<SubAgentTurnResult>;
  releaseCheckpointChild?: () => void;
}

// What all operations on sub-agents share.
export class SubAgentState {
  readonly deps: SubAgentRunnerDeps;
  readonly sessions: ChildSessions;
  readonly trackedRuns: RunTable;
  /** Children whose conversation is loaded. */
  readonly activeChildren = new Map<string, ActiveChild>();
  /** Starts and resumes that have not come to their end; there is one for a child at a time. */
  readonly inFlight = new Map<string, InFlightRun>();

  constructor(deps: SubAgentRunnerDeps) {
    this.deps = deps;
    this.sessions = new ChildSessions(deps.subAgentMemoryManager.sessions);
    this.trackedRuns = new RunTable((childSessionId) =>
      deps.parentDeps.approvalGate?.pendingSessionApproval?.(childSessionId),
    );
  }

  audit(sessionId: string, type: 'info' | 'warn', input: string): void {
    this.deps.parentDeps.auditLogger?.log({ timestamp: new Date().toISOString(), sessionId, type, input });
  }
}
