// What waits for the user in the background: plans, proposals, and routines that cannot go on.
import type { WORK_APPROVALS } from '../../shared/ipc-channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export type WorkApprovalScope =
  | { readonly type: 'project'; readonly projectRoot: string; readonly projectName?: string }
  | { readonly type: 'global' }
  | { readonly type: 'unscoped' };

interface Listed {
  /** Unique in the list. */
  readonly key: string;
  readonly scope: WorkApprovalScope;
  readonly title: string;
  readonly arrivedAt?: string;
}

export interface PlanApprovalItem extends Listed {
  readonly kind: 'plan';
  readonly itemId: number;
  readonly runId: string;
  /** A decision names it, so that it is about the plan that was read. */
  readonly planHash: string;
  readonly plan: string;
  readonly revision: number;
  readonly agentName?: string;
  readonly phase: 'pending' | 'replanning';
  /** The task has changed since. */
  readonly stale: boolean;
  readonly planNumber: number;
  /** What the user asked for. */
  readonly changeRequest?: string;
}

export interface ProposalApprovalItem extends Listed {
  readonly kind: 'proposal';
  readonly summary: string;
  readonly state: string;
  readonly proposalId: string;
  readonly pluginLabel: string;
  readonly priority: string;
  readonly expiresAt: string;
  readonly evidence: readonly { readonly label: string; readonly detail: string }[];
  readonly blockers: readonly { readonly reason: string; readonly resolution?: string }[];
}

export interface RoutineAttentionItem extends Listed {
  readonly kind: 'routine-attention';
  readonly routineId: string;
  readonly reasons: readonly ('plugins-missing' | 'run-failed' | 'invalid-plugin-id')[];
  readonly missingPluginIds?: readonly string[];
  readonly failure?: { readonly kind: string; readonly reason?: string; readonly firedAt: string };
}

export type WorkApprovalItem = PlanApprovalItem | ProposalApprovalItem | RoutineAttentionItem;

declare module '../channel-map.ts' {
  interface RequestMap {
    /** Without an argument: of the default project. */
    [WORK_APPROVALS.list]: {
      args: [filter?: { projectRoot?: string } | { allProjects: true }];
      answer: IpcResult<
        {
          items: readonly WorkApprovalItem[];
          /** Of all projects. */
          total: number;
          projects: readonly { projectRoot: string; projectName: string; isDefault: boolean }[];
        },
        { source: 'proposal' | 'routine-attention' | 'plan' }
      >;
    };
  }
}
