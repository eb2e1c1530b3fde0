/*
 * Decides whether one outgoing connection of a shell, a terminal or an extension's worker may go
 * ahead. Fixed refusals come first, then a worker's list, then what grants and rules settle, and
 * only what is left becomes a question to the user. Questions about the same place go through a
 * queue, and what is settled is looked up again inside it, so that one lasting answer serves those
 * that waited. An error while deciding becomes a refusal, and decisions are audited with the host
 * masked.
 */
import type { EgressScope } from '../../../shared/approval.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import { createLogger } from '../../logging/logger.ts';
import { emitSandboxAudit, type SandboxAuditEntry } from '../../sandbox/egress/audit-sink.ts';
import { noteCallbackDecision } from '../../sandbox/egress/callback-decisions.ts';
import { auditInvocationFor, mask } from '../../sandbox/egress/deny-lines.ts';
import type { ObservedEgressDecision } from '../../sandbox/egress/deny-monitor.ts';
import type { DestinationClass } from '../../sandbox/egress/egress-proxy.ts';
import { type EgressIdentity, maxEgressGrantScope } from '../../sandbox/sandbox-gate.ts';
import { isPort } from '../rules/host-pattern.ts';
import { canonicalHost } from '../rules/canonical-host.ts';
import {
  allow,
  deny,
  EGRESS_DENY_REASONS,
  type EgressDecision,
  type EgressDestination,
  type NetworkClass,
  provisional,
} from './egress-decision.ts';
import { type EgressGrantStore, egressGrantStore, grantSubject, type GrantSubject } from './egress-grant-store.ts';
import {
  egressInvocationAbortSignal,
  egressInvocationOwner,
  type EgressOwner,
  pauseEgressInvocationClock,
} from './egress-invocations.ts';
import { createApprovalGateEgressRequester, type EgressAskRequest, type EgressRequester } from './egress-requester.ts';
import { createShellNetworkPermissionEvaluator, type EvaluateShellPermission } from './shell-network-permission.ts';
import { egressAllowlistMatches, workerEgressAllowedDomains } from './worker-allowlists.ts';

// The proxy of the sandbox asks here before each connection.

const log = createLogger('egress-ask');

/**
 * The text of `terminalTimeout` says 120 seconds, so the two must change together.
 */
const TERMINAL_APPROVAL_MS = 120_000;
/** A program that is refused tries again and again: one answer counts for a while. */
const DENIAL_MS = 120_000;
const MAX_DENIALS = 256;

export interface EgressAskNeeds {
  readonly identityStrength: EgressIdentity;
  readonly ownerOf: (token: string) => EgressOwner | undefined;
  readonly abortSignalOf: (token: string) => AbortSignal | undefined;
  readonly workerAllowedDomains: (pluginId: string | undefined) => readonly string[];
  readonly grants: () => EgressGrantStore;
  readonly evaluateShellPermission: EvaluateShellPermission;
  readonly shellAskEnabled: () => boolean;
  readonly requester: () => EgressRequester;
  readonly audit: (entry: SandboxAuditEntry) => void;
  readonly observe?: (token: string, decision: ObservedEgressDecision) => void;
  readonly terminalApprovalMs?: number;
}

export type EgressAskCallback = (
  token: string,
  destination: EgressDestination,
  network: DestinationClass,
) => Promise<EgressDecision>;

type ShellOrTerminal = Exclude<EgressOwner, { kind: 'worker' }>;

interface Connection {
  readonly token: string;
  readonly owner: ShellOrTerminal;
  readonly subject: GrantSubject;
  readonly destination: EgressDestination;
  readonly network: NetworkClass;
  readonly scopes: readonly EgressScope[];
}

export function createEgressAskCallback(needs: EgressAskNeeds): EgressAskCallback {
  const questions = new KeyedQueue();
  // By token and place. Kept in memory for this callback alone, and apart from the grants, so a
  // refusal is never written to their file.
  const denials = new Map<string, { at: number; reason: string }>();

  const decide: EgressAskCallback = async (token, destination, found) => {
    const owner = needs.ownerOf(token);
    if (!owner) return deny('sandbox', EGRESS_DENY_REASONS.unattributed);
    const { host, port } = destination;
    // A host that is not already in its canonical spelling is refused, not corrected: 'A.test'
    // fails here. Grants compare hosts letter by letter, so a second spelling would miss them.
    if (canonicalHost(host) !== host || !isPort(port)) return deny('sandbox', EGRESS_DENY_REASONS.malformed);
    // These refusals stand before the worker's list, the grants and the rules, so none of those
    // can open this computer or a metadata address.
    if (found === 'this-computer') return deny('sandbox', EGRESS_DENY_REASONS.loopback);
    if (found === 'metadata' || found === 'unroutable') return deny('sandbox', EGRESS_DENY_REASONS.reserved);
    const isNamed = found === 'unresolved';
    if (owner.kind === 'worker') {
      const isListed = egressAllowlistMatches(needs.workerAllowedDomains(owner.pluginId), destination);
      if (!isListed) return deny('allowlist', EGRESS_DENY_REASONS.workerOffList);
      return isNamed ? provisional('allowlist', null) : allow('allowlist', null);
    }
    // An unresolved name counts as 'public' until its address is known. If a.test then turns out
    // to be internal, the network is 'local', and a grant made for 'public' does not cover it.
    const network = found === 'internal' ? 'local' : found === 'unverified' ? 'unverified' : 'public';
    const scopes = offeredScopes(owner, network, needs.identityStrength);
    // Undefined for workers alone, and they have returned above.
    const subject = grantSubject(token, owner)!;
    const decision = await decideConnection({ token, owner, subject, destination, network, scopes });
    return decision.allow && isNamed ? { ...decision, provisional: true } : decision;
  };

  /** By what is settled already. Nothing when somebody has to be asked. */
  async function settled(connection: Connection): Promise<EgressDecision | EgressAskRequest> {
    const { owner, subject, destination, network, scopes, token } = connection;
    const grant = await needs.grants().find(subject, destination, network);
    const abortSignal = needs.abortSignalOf(token);
    const asked = { destination, network, scopes, ...(abortSignal && { abortSignal }) };
    // Terminals pass neither the rule evaluation nor `shellAskEnabled`: a grant lets them through,
    // and otherwise somebody is asked.
    if (owner.kind === 'terminal') {
      if (grant) return allow('grant', grant.scope);
      return { ...asked, origin: 'terminal', tabId: owner.tabId, sessionId: owner.sessionId };
    }
    const { context, toolName } = owner;
    // For a shell the grant is only one input. The evaluation has the last word, so a denial holds
    // even where a grant was found.
    const evaluation = await needs.evaluateShellPermission({
      destination,
      network,
      scopes,
      context,
      rememberedGrant: grant !== undefined,
    });
    const { permission, rule, reasonKey } = evaluation;
    if (permission.decision === 'allow') {
      if (reasonKey === 'remembered-approval' && grant) return allow('grant', grant.scope);
      return allow(rule ? 'rule' : 'policy', null);
    }
    if (permission.decision === 'deny') {
      if (permission.reasonCode === 'no-approver') context.onNoApprover?.();
      return deny(rule ? 'rule' : 'policy', rule ? EGRESS_DENY_REASONS.denyRule : permission.reason);
    }
    if (!needs.shellAskEnabled()) return deny('policy', EGRESS_DENY_REASONS.askOff);
    return { ...asked, ...context, origin: 'shell', toolName, evaluation };
  }

  async function decideConnection(connection: Connection): Promise<EgressDecision> {
    const first = await settled(connection);
    if ('allow' in first) return first;
    const { token, destination, network, subject } = connection;
    // A program opens many connections at once: one question, whose answer may settle the others.
    const place = [destination.host, destination.port, network];
    // Questions queue by tab or session, because an answer can cover that much; a shell without a
    // session queues by its token.
    const whose = subject.tabId ?? subject.sessionId ?? token;
    return questions.run(JSON.stringify([whose, ...place]), async () => {
      // Refusals go by token instead, so a new invocation in the same session is asked about
      // again.
      const key = JSON.stringify([token, ...place]);
      const earlier = denials.get(key);
      if (earlier && performance.now() - earlier.at < DENIAL_MS) return deny('user', earlier.reason);
      // Looked up anew, because the answer before this one in the queue may have recorded a grant.
      // Of five connections at once, the first asks and, after 'session', the other four return
      // here. After 'once' nothing is recorded and the next one asks again.
      const request = await settled(connection);
      if ('allow' in request) return request;
      const decision = await ask(request, connection);
      // A question that ended because its invocation was aborted is no answer of the user, and is
      // not kept. `request.abortSignal` does not include the time limit of a terminal question, so
      // running out of time does count as a refusal.
      if (!decision.allow && decision.basis === 'user' && !request.abortSignal?.aborted) {
        // Deleting first moves a renewed key to the end, which keeps the map in order of age. The
        // 257th entry then pushes out the oldest.
        denials.delete(key);
        denials.set(key, { at: performance.now(), reason: decision.reason! });
        if (denials.size > MAX_DENIALS) denials.delete(denials.keys().next().value!);
      }
      return decision;
    });
  }

  async function ask(request: EgressAskRequest, connection: Connection): Promise<EgressDecision> {
    const isTerminal = request.origin === 'terminal';
    const late = isTerminal ? AbortSignal.timeout(needs.terminalApprovalMs ?? TERMINAL_APPROVAL_MS) : undefined;
    const signals = [late, request.abortSignal].filter((signal) => signal !== undefined);
    // The invocation's clock stands still while the question is open, and `finally` starts it
    // again even if the request is rejected.
    const resumeClock = pauseEgressInvocationClock(connection.token);
    const answer = await needs
      .requester()({ ...request, ...(signals.length > 0 && { abortSignal: AbortSignal.any(signals) }) })
      .finally(resumeClock);
    if (!answer.allow) return deny('user', late?.aborted ? EGRESS_DENY_REASONS.terminalTimeout : answer.reason);
    const { subject, destination, network } = connection;
    // Awaited before returning, so that the next connection in the queue finds the grant. If
    // recording fails, the connection is refused.
    if (answer.scope !== 'once') await needs.grants().record(subject, destination, network, answer.scope);
    return allow('user', answer.scope);
  }

  return async (token, destination, found) => {
    let decision: EgressDecision;
    // Anything thrown while deciding, such as over a grants file that can't be understood, ends as
    // a refusal with the basis 'error'.
    try {
      decision = await decide(token, destination, found);
    } catch (error) {
      log.warn('a connection could not be decided about: %s', errorMessageOf(error));
      decision = deny('error', EGRESS_DENY_REASONS.failed);
    }
    const { allow: isAllowed, basis, scope, reason } = decision;
    const { host, port } = destination;
    if (!isAllowed) noteCallbackDecision(token, host, port);
    const facts = { decision: isAllowed ? 'allow' : 'deny', basis, scope, reason: reason && mask(reason) } as const;
    needs.observe?.(token, { host: mask(host), port, ...facts });
    needs.audit({
      timestamp: new Date().toISOString(),
      entryKind: 'egress-decision',
      invocation: auditInvocationFor(needs.ownerOf(token)),
      destination: { host: mask(host), port },
      ...facts,
    });
    return decision;
  };
}

function offeredScopes(
  { kind }: ShellOrTerminal,
  network: NetworkClass,
  identity: EgressIdentity,
): readonly EgressScope[] {
  // Only a public destination may be allowed for good, and only if the identity is strong enough.
  // With 'kernel-channel' a shell is offered once, session, project and always; for a local
  // network it stops at session.
  const isLasting = network === 'public' && maxEgressGrantScope(identity) === 'always';
  if (kind === 'terminal') return ['once', 'tab', ...(isLasting ? (['always'] as const) : [])];
  return ['once', 'session', ...(isLasting ? (['project', 'always'] as const) : [])];
}

export interface EgressAskRuntimeNeeds {
  readonly approvalGate: Parameters<typeof createApprovalGateEgressRequester>[0];
  readonly permissionManager: Parameters<typeof createApprovalGateEgressRequester>[1];
  readonly shellAskEnabled: () => boolean;
  readonly observe?: EgressAskNeeds['observe'];
}

/** On Linux no confined process sees another one, so none can show the token of another. */
const identityStrength: EgressIdentity = process.platform === 'linux' ? 'kernel-channel' : 'shared';

export function createEgressAskRuntimeCallback(needs: EgressAskRuntimeNeeds): EgressAskCallback {
  const { approvalGate, permissionManager, shellAskEnabled, observe } = needs;
  const requester = createApprovalGateEgressRequester(approvalGate, permissionManager);
  return createEgressAskCallback({
    identityStrength,
    ownerOf: egressInvocationOwner,
    abortSignalOf: egressInvocationAbortSignal,
    workerAllowedDomains: workerEgressAllowedDomains,
    grants: egressGrantStore,
    evaluateShellPermission: createShellNetworkPermissionEvaluator(permissionManager),
    shellAskEnabled,
    requester: () => requester,
    // Not awaited: a decision stands even if its audit entry can't be written.
    audit: (entry) => {
      emitSandboxAudit(entry).catch((error: unknown) =>
        log.warn('could not record an egress decision: %s', errorMessageOf(error)),
      );
    },
    ...(observe && { observe }),
  });
}
