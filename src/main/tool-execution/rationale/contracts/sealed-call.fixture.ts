/*
 * Builds matching test records for one shell call, from the typed request to the audit of its
 * authorization. sealedCall makes the anchor, action, batch and reservation and seals them;
 * ticketAfter moves a ticket through events; receiptOf and authorizedCall add the permission. The
 * records refer to one another by ids and digests, so parts taken from two different calls do not
 * fit together. Time starts at NOW and is then read from the control's own anchor.
 */
import type { PermissionDecision } from '../../../permissions/contracts.ts';
import type { ToolInput } from '../../contracts.ts';
import { createActionIdentity } from './action-identity.ts';
import { InMemoryHostAnchorRoundCasStore } from './anchor-round.ts';
import { createAuthorizedInvocationAudit } from './invocation-audit.ts';
import type {
  HostConsumedAllowOnceReceipt,
  RationaleRequiredControl,
  RationaleTicketEventName,
  RationaleTicketResolvedOutcomes,
  RationaleTicketStateRecord,
} from './records.ts';
import { RATIONALE_CONTRACT_VERSION } from './records.ts';
import { createRequestAnchor } from './request-anchor.ts';
import { createRationaleRequiredControl } from './required-control.ts';
import { applyRationaleTicketEvent, createRationaleTicketEvent, createRationaleTicketStateRecord } from './ticket.ts';
import { createTriggeringBatchDisposition } from './triggering-batch.ts';

// A command that the reviewer refused, sealed, and the way of its ticket to a permission.

export const NOW = Date.UTC(2030, 0, 1);

/**
 * Passes every condition that isRationaleEligible puts on a permission. It has no forceModal
 * member, which counts as not forced.
 */
export const refusedByReviewer: PermissionDecision = {
  decision: 'ask',
  reason: 'risky',
  reasonCode: 'reviewer-human-required',
  pipelineRequest: {
    tool: { name: 'bash', kind: 'shell', source: 'builtin' },
    mode: 'auto',
    headless: false,
  },
  reviewer: { route: 'foreground-auto', outcome: 'fresh', verdict: { level: 'high', reason: 'It deletes a folder.' } },
};

/**
 * The assertion holds because the turn is typed, has all its ids and carries visible text that is
 * no command. justificationOf quotes this text word for word, so change both together.
 */
export function anchorAt(now: number, sessionId = 'session') {
  const turn = { sessionId, turnId: 'turn', inputMessageId: 'message' };
  return createRequestAnchor({ inputOrigin: 'user-keyboard', ...turn, rawIntent: 'Clear the build folder.', now })!;
}

/**
 * Only the anchor and the final input vary. The origin and the provenance are those that
 * eligibility demands, and the targets stay the same whatever the command is.
 */
export function actionOf(anchorId: string, finalInput: ToolInput) {
  return createActionIdentity({
    anchorId,
    invocationTrustOrigin: 'llm-tool-arg',
    rationaleProvenance: { startedFromUserKeyboard: true, taint: 'none' },
    toolName: 'bash',
    toolVersion: '1.0.0',
    source: 'builtin',
    category: 'shell',
    finalInput,
    canonicalTargets: ['/project/build'],
    requestedEffects: ['run a command'],
    affectedResources: ['/project/build'],
    requiredAuthority: 'run commands',
    policyEpoch: 'epoch',
    registryGeneration: '1',
    sandboxGeneration: '1',
    sandboxExecutionPlan: { mode: 'plain' },
  });
}

/**
 * Every part depends on the one before it: the action needs the anchor's id, the reservation needs
 * anchor, action and batch, and the control needs them all. The input serves as both original and
 * final input, as if nothing had rewritten it on the way.
 */
export function sealedCall({
  input = { command: 'rm -r build' } as ToolInput,
  now = NOW,
  sessionId = 'session',
} = {}): RationaleRequiredControl {
  const anchor = anchorAt(now, sessionId);
  const action = actionOf(anchor.anchorId, input);
  // The id 'call' must be the same here and in the sealed action, or sealing throws.
  const triggeringBatchDisposition = createTriggeringBatchDisposition({
    batchId: 'batch',
    originalToolUseIds: ['call'],
    triggeringToolUseId: 'call',
    completedToolUseIds: [],
  });
  // A new store for each call, so the reservation cannot meet an earlier one and is never null
  // here. The same store has to be passed on, because sealing asks it whether the receipt is
  // current.
  const hostAnchorRoundCas = new InMemoryHostAnchorRoundCasStore();
  return createRationaleRequiredControl({
    anchor,
    action,
    triggeringBatchDisposition,
    anchorRoundReservation: hostAnchorRoundCas.tryReserve({
      anchor,
      action,
      triggeringBatchDisposition,
      round: 1,
      now,
    })!,
    hostAnchorRoundCas,
    sealedAction: { toolUseId: 'call', toolName: 'bash', originalInput: input, finalInput: input },
    eligibilityContext: { headless: false, forceModal: false, approvalReasonPrefix: null },
    permission: refusedByReviewer,
    now,
  });
}

/**
 * Bound to the control by anchor, ticket and action digest, so it answers that control and no
 * other.
 */
export const justificationOf = ({ anchor, ticketId, action }: RationaleRequiredControl) =>
  ({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    anchorId: anchor.anchorId,
    ticketId,
    actionDigest: action.actionDigest,
    round: 1,
    choice: 'resubmit',
    rationale: 'They asked for it.',
    userQuote: 'Clear the build folder.',
  }) as const;

export type Step = RationaleTicketEventName | [RationaleTicketEventName, RationaleTicketResolvedOutcomes];

/**
 * Applies the steps from left to right, starting with a new ticket dated at the anchor's creation.
 * Without steps it returns that first ticket.
 */
export function ticketAfter(control: RationaleRequiredControl, ...steps: Step[]): RationaleTicketStateRecord {
  const first = createRationaleTicketStateRecord(control, control.anchor.createdAt);
  return steps.reduce((ticket, step) => {
    // A bare event name becomes a list of one, which leaves outcomes undefined.
    const [event, outcomes] = typeof step === 'string' ? [step] : step;
    return applyRationaleTicketEvent(ticket, createRationaleTicketEvent(control, event, outcomes));
  }, first);
}

/**
 * The shortest way used here to a ticket that allows the call once; receiptOf and authorizedCall
 * both rely on it.
 */
export const TO_REVIEWER_APPROVAL: Step[] = ['request-rationale', 'rationale-ready', 'reviewer-authorize-once'];

/**
 * Each call draws a new receiptId, so two receipts for the same control differ. Tests use that to
 * present a receipt which fits in everything but its id.
 */
export function receiptOf(
  control: RationaleRequiredControl,
  ticket = ticketAfter(control, ...TO_REVIEWER_APPROVAL),
): HostConsumedAllowOnceReceipt {
  // Written out by hand, without any store that consumes a permission. The ticket is cloned so
  // that the receipt holds its own copy.
  return {
    contractVersion: RATIONALE_CONTRACT_VERSION,
    kind: 'host-consumed-allow-once-cas',
    receiptId: crypto.randomUUID(),
    ticketId: control.ticketId,
    actionDigest: control.action.actionDigest,
    invocationDigest: control.invocationDigest,
    consumedAt: control.anchor.createdAt,
    ticket: structuredClone(ticket),
  };
}

/**
 * Passes the same ticket to the receipt and to the audit, and uses the anchor's creation time for
 * both, so that they agree.
 */
export function authorizedCall(control = sealedCall()) {
  const ticket = ticketAfter(control, ...TO_REVIEWER_APPROVAL);
  const hostConsumedAllowOnceReceipt = receiptOf(control, ticket);
  const now = control.anchor.createdAt;
  const authorized = createAuthorizedInvocationAudit({ control, ticket, hostConsumedAllowOnceReceipt, now });
  return { control, ticket, hostConsumedAllowOnceReceipt, authorized };
}
