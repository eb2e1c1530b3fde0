/*
 * Turns the records of planned work, plugin proposals and routines into the items that the user is
 * shown as waiting. The functions read no store and keep no state. Plans and routines yield
 * undefined when nothing about them waits, whereas every proposal becomes an item. Titles and
 * longer texts are cleaned for display on the way. The `key` starts with the kind of record, so a
 * proposal and a routine with the same id do not collide.
 */
import type {
  PlanApprovalItem,
  ProposalApprovalItem,
  RoutineAttentionItem,
  WorkApprovalScope,
} from '../../../contract/types/work-approvals.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { displaySafeLabel, displaySafeText } from '../../../shared/display-safe-text.ts';

// What waits for the user, from the records of those that wait. Agents and plugins wrote most of these texts.

export interface PlannedWorkItem {
  readonly id: number;
  readonly title: string;
  readonly projectRoot?: string;
  readonly runId?: string;
  readonly runStatus?: string;
  readonly plan?: string;
  readonly planStale?: boolean;
  /**
   * The approval has a run id of its own, which may differ from that of the item around it.
   */
  readonly planApproval?: {
    readonly runId: string;
    readonly planHash: string;
    readonly requestedAt: string;
    readonly status: string;
    readonly revision: number;
    readonly note?: string;
    readonly agentName?: string;
  };
}

export interface FiledProposal {
  readonly id: string;
  readonly title: string;
  readonly summary: string;
  readonly state: string;
  readonly updatedAt: string;
  readonly pluginLabel: string;
  readonly priority: string;
  readonly expiresAt: string;
  readonly evidence: readonly { readonly label: string; readonly detail: string }[];
  readonly blockers: readonly { readonly reason: string; readonly resolution?: string }[];
}

/**
 * Two things can call for attention, and each is put to rest on its own: `dismissedAt` silences
 * the missing plugins, `acknowledgedAt` the last failure.
 */
export interface KeptRoutine {
  readonly id: string;
  readonly title?: string;
  readonly notificationTitle?: string;
  readonly prePrompt?: string;
  readonly createdAt: string;
  readonly lastFiredAt?: string;
  readonly dismissedAt?: string;
  readonly needsAttention?: { readonly missingPluginIds: readonly string[] };
  readonly lastFailure?: {
    readonly kind: string;
    readonly firedAt: string;
    readonly at: string;
    readonly reason?: string;
    readonly acknowledgedAt?: string;
  };
}

/** Nothing for an item whose plan doesn't wait, and for one of a project that is no longer open here. */
export function planItemOf(
  item: PlannedWorkItem,
  scopeOf: (projectRoot: string | undefined) => WorkApprovalScope | undefined,
): PlanApprovalItem | undefined {
  const { planApproval: approval, runId, runStatus, plan = '' } = item;
  // An approval of another run says nothing about the current one, so both ids must match.
  if (!approval || runId === undefined || approval.runId !== runId) return undefined;
  // The status of the approval and that of the run must agree. If one has moved on without the
  // other, neither phase applies and the item is left out.
  const isPending = approval.status === 'pending' && runStatus === 'awaiting_approval';
  const isReplanning = approval.status === 'changes_requested' && runStatus === 'planning';
  // The project is looked up only for a plan that waits.
  const scope = isPending || isReplanning ? scopeOf(item.projectRoot) : undefined;
  if (!scope) return undefined;
  const { revision, note } = approval;
  // With revision 0, a pending plan has number 1, and one in replanning has number 2, for the plan
  // still to come. `stale` can be true only while pending. `changeRequest` is set only while
  // replanning, and an empty note counts as none.
  return definedFields({
    kind: 'plan',
    key: `plan:${item.id}`,
    scope,
    title: displaySafeLabel(item.title),
    arrivedAt: approval.requestedAt,
    itemId: item.id,
    runId,
    planHash: approval.planHash,
    plan: displaySafeText(plan),
    revision,
    agentName: approval.agentName,
    phase: isPending ? 'pending' : 'replanning',
    stale: isPending && item.planStale === true,
    planNumber: revision + (isPending ? 1 : 2),
    changeRequest: isReplanning && note ? displaySafeText(note) : undefined,
  });
}

/**
 * A proposal has no project, so it is unscoped and stays in the list under any project filter. Its
 * place in time is the last update, not the first filing.
 */
export function proposalItemOf(proposal: FiledProposal): ProposalApprovalItem {
  const { id, pluginLabel, priority, expiresAt, updatedAt } = proposal;
  return {
    kind: 'proposal',
    key: `proposal:${id}`,
    scope: { type: 'unscoped' },
    title: displaySafeLabel(proposal.title),
    arrivedAt: updatedAt,
    summary: displaySafeText(proposal.summary),
    state: displaySafeText(proposal.state),
    proposalId: id,
    pluginLabel,
    priority,
    expiresAt,
    evidence: proposal.evidence.map(({ label, detail }) => ({
      label: displaySafeLabel(label),
      detail: displaySafeText(detail),
    })),
    blockers: proposal.blockers.map(({ reason, resolution }) => ({
      reason: displaySafeText(reason),
      ...(resolution !== undefined && { resolution: displaySafeText(resolution) }),
    })),
  };
}

const TITLE_CHARS = 80;

export function routineItemOf(routine: KeptRoutine): RoutineAttentionItem | undefined {
  const { id, needsAttention, dismissedAt, lastFailure, lastFiredAt, createdAt } = routine;
  // Dismissing hides the missing plugins but not a failure: a dismissed routine whose last run
  // failed still appears, with `run-failed` as its only reason.
  const missing = dismissedAt === undefined ? needsAttention?.missingPluginIds : undefined;
  // Without a failure both branches give undefined, so one test covers no failure and an
  // acknowledged one.
  const failure = lastFailure?.acknowledgedAt === undefined ? lastFailure : undefined;
  // `missing` is tested for presence, not length: an empty list of plugin ids still makes an item.
  if (!missing && !failure) return undefined;
  // `||` passes over empty strings too, and the id at the end ensures that there is something to
  // name the routine by.
  const title = routine.title || routine.notificationTitle || routine.prePrompt || id;
  // Both reasons can stand together, missing plugins first. The time is that of the open failure,
  // otherwise of the last firing, otherwise of creation for a routine that has not fired yet.
  return {
    kind: 'routine-attention',
    key: `routine:${id}`,
    scope: { type: 'global' },
    title: displaySafeLabel(title, TITLE_CHARS),
    arrivedAt: failure?.at ?? lastFiredAt ?? createdAt,
    routineId: id,
    reasons: [...(missing ? (['plugins-missing'] as const) : []), ...(failure ? (['run-failed'] as const) : [])],
    ...(missing && { missingPluginIds: missing }),
    ...(failure && {
      failure: definedFields({ kind: failure.kind, reason: failure.reason, firedAt: failure.firedAt }),
    }),
  };
}

/** It was stored with a plugin that cannot exist, and never runs. */
export const invalidRoutineItemOf = ({ id }: { readonly id: string }): RoutineAttentionItem => ({
  kind: 'routine-attention',
  key: `routine:${id}`,
  scope: { type: 'global' },
  title: displaySafeLabel(id, TITLE_CHARS),
  routineId: id,
  reasons: ['invalid-plugin-id'],
});
