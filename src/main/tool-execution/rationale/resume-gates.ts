/*
 * Decides at the last moment whether a justified call may start, and records its start and its
 * end. A request leads to its call and the call to its receipt; start then compares the sealed
 * control with the present facts, commits the start to the invocation store and returns an
 * authority entry. The caller keeps that entry and gives it to finish, which commits the end and
 * has the host forget the ticket. What is known of a call lives with the host and the stores, so
 * these functions keep no state of their own.
 */
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { PermissionDecision } from '../../permissions/contracts.ts';
import {
  applyInvocationAuditEvent,
  createAuthorizedInvocationAudit,
  createInvocationAuditEvent,
} from './contracts/invocation-audit.ts';
import type {
  InvocationAuditRecord,
  RationaleExecutionAuthorityEntry,
  SealedRationaleResumeRequest,
} from './contracts/records.ts';
import {
  createRationaleExecutionAuthorityEntry,
  isValidSealedRationaleResumeRequest,
} from './contracts/sealed-resume-request.ts';
import type { CoordinatorNeeds, JustifiedCall } from './coordinator.ts';
import type { ResumeFacts, ResumeStart, SealedResumes } from './rationale-candidate.ts';
import { isActionOf } from './rationale-control.ts';

// The last doors before a justified call acts. What was allowed must still be what would run, the permission for it must
// be unspent, and its start must be on the disk. Each door decides anew and trusts none of the records that it is shown.

interface Gatekeeper extends Pick<CoordinatorNeeds, 'tickets' | 'invocations' | 'audit'> {
  callOf(ticketId: string): JustifiedCall | undefined;
  /**
   * Asked in start next to isActionOf, for whatever the host itself must still find as it was.
   */
  isUnchanged(call: JustifiedCall): boolean;
  /**
   * Asked after the start is committed, because the conversation can be left while that commit is
   * awaited.
   */
  isCurrent(): boolean;
  forget(ticketId: string): void;
}

const refusal = (message: string) => ({ ok: false, message }) as const;

export function createResumeGates(host: Gatekeeper): SealedResumes {
  const { tickets, invocations, audit } = host;

  /** Only the very request that was issued counts, not one that looks like it. */
  const callOf = (request: unknown): JustifiedCall | undefined => {
    const call = host.callOf((request as Partial<SealedRationaleResumeRequest> | undefined)?.ticketId ?? '');
    // This compares object identity, not content: a copy with equal members finds the call by its
    // ticketId and is still turned away.
    return call?.resumeRequest === request ? call : undefined;
  };
  // The default lets the result of callOf go straight in: no call gives no receipt, as does a
  // receipt that the ticket store does not vouch for.
  const receiptOf = ({ receipt }: Partial<JustifiedCall> = {}) =>
    receipt && tickets.isAuthenticConsumedAllowOnceReceipt(receipt) ? receipt : undefined;

  async function start(request: SealedRationaleResumeRequest, facts: ResumeFacts): Promise<ResumeStart> {
    const call = callOf(request);
    const receipt = receiptOf(call);
    if (!call || !receipt) return refusal('rationale resume allow-once receipt is absent or inauthentic');
    const { control, answer } = call;
    const { action, sealedAction, anchor } = control;
    const { eligibilityContext } = facts;
    // From here to the commit nothing is written, so each of these refusals leaves the invocation
    // unstarted. The messages tell which comparison failed.
    if (!canonicalJsonEqual(control.eligibilityContext, eligibilityContext)) {
      return refusal('rationale resume control is expired or eligibility context changed');
    }
    if (!canonicalJsonEqual(sealedAction.finalInput, facts.finalInput)) {
      return refusal('rationale resume post-hook input changed');
    }
    // An answer on the call means that the user was asked, which isStillPermitted weighs
    // differently from a reviewer's permission.
    if (!isStillPermitted(facts.permission, answer !== undefined)) {
      return refusal('rationale resume permission/reviewer decision is no longer the same eligible ask');
    }
    if (!isActionOf(action, facts) || !host.isUnchanged(call)) {
      return refusal('rationale resume ActionIdentity, policy, registry, or sandbox binding changed');
    }
    if (!isValidSealedRationaleResumeRequest(request, action, eligibilityContext, receipt)) {
      return refusal('sealed rationale resume request failed exact receipt/identity validation');
    }

    const { sessionId } = anchor;
    const persistAudit = (record: InvocationAuditRecord) => void audit.appendInvocation(sessionId, record);
    const authorized = createAuthorizedInvocationAudit({
      control,
      ticket: receipt.ticket,
      hostConsumedAllowOnceReceipt: receipt,
    });
    // This is the point where the call is spent. The expected version 0 stands for an invocation
    // that has not started, so a second attempt gets nothing back and is refused below.
    const committed = await invocations.commitStart({
      sessionId,
      control,
      authorized,
      expectedInvocationVersion: 0,
      persistAudit,
    });
    if (!committed) return refusal('rationale resume invocation was already started');
    try {
      // Throwing, rather than returning a refusal, sends this case through the catch, where the
      // committed start is taken back.
      if (!host.isCurrent()) throw new Error('the conversation was left');
      const started = createRationaleExecutionAuthorityEntry({
        resumeRequest: request,
        currentActionIdentity: action,
        currentEligibilityContext: eligibilityContext,
        hostConsumedAllowOnceReceipt: receipt,
        authorizedInvocationAudit: authorized,
        hostInvocationStartLease: committed.lease,
        startedInvocationAudit: committed.startedInvocationAudit,
      });
      return { ok: true, started, ...(answer && { answer }) };
    } catch (error) {
      await invocations.abandonStart(committed, persistAudit); // nothing has run, and the next host must not doubt it
      // The error goes on to the wrapper around start, which turns it into a refusal, so callers
      // see a failed outcome and not a rejection.
      throw error;
    }
  }

  return {
    isValidRequest: (request): request is SealedRationaleResumeRequest => receiptOf(callOf(request)) !== undefined,
    start: (request, facts) =>
      start(request, facts).catch((error: unknown) =>
        refusal(`rationale resume invocation-start failed: ${errorMessageOf(error)}`),
      ),
    async finish(started, succeeded) {
      // The value must be the entry that start returned as started. Its lease ties the end to the
      // start that was committed, and its audit record is the one the terminal event is applied
      // to.
      const { startLease: lease, startedInvocationAudit, resumeRequest } = started as RationaleExecutionAuthorityEntry;
      const { sessionId } = resumeRequest.control.anchor;
      const event = createInvocationAuditEvent(startedInvocationAudit, succeeded ? 'complete' : 'fail');
      const terminal = applyInvocationAuditEvent(startedInvocationAudit, event);
      const persistAudit = (record: InvocationAuditRecord) => void audit.appendInvocation(sessionId, record);
      try {
        // The await matters: without it a rejection would slip past the catch, and the ticket
        // would be forgotten before the commit had settled.
        return await invocations.commitTerminal({ lease, terminal, persistAudit });
      } catch {
        return false; // the next host finds the start without its end
      } finally {
        host.forget(resumeRequest.ticketId);
      }
    },
    revoke(request) {
      // A request that is not the issued one revokes nothing, even if it names a real ticket.
      const call = callOf(request);
      if (call) host.forget(call.control.ticketId);
    },
  };
}

/** A pause of the automatic review takes back what the reviewer allowed, not what the user did. */
function isStillPermitted(permission: PermissionDecision, isAllowedByUser: boolean): boolean {
  const { decision, forceModal, pipelineRequest } = permission;
  // This comes first, so forceModal refuses even a decision of allow, and an answer from the user
  // does not help against it or against deny.
  if (forceModal || decision === 'deny') return false;
  // With a decision that is neither allow nor deny and automationPause set, a call that the user
  // answered passes and one that only the reviewer allowed does not. Without the pause both pass.
  return decision === 'allow' || isAllowedByUser || !pipelineRequest.automationPause;
}
