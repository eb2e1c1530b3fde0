/*
 * The listener handed to the source passes every new log entry to `record`, which finds the owner
 * by the token and tries the line first as a failure, then as a refusal. A refusal gives a deny
 * row, and also a decision row unless a callback already noted that decision. Rows are sent off
 * without waiting for them.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { decodeEgressAttributionKey, egressInvocationOwner } from '../../permissions/network/egress-invocations.ts';
import { isPort } from '../../permissions/rules/host-pattern.ts';
import type { SandboxCapability } from '../contracts.ts';
import { buildSandboxEgressDenyAuditEntry, type SandboxAuditEntry } from './audit-sink.ts';
import { consumeCallbackDecision } from './callback-decisions.ts';
import { auditInvocationFor, parseEgressDenyLine, parseFailureLine } from './deny-lines.ts';
import type { ProxyLogEntry } from './egress-proxy.ts';

const log = createLogger('egress-deny-monitor');

/** As those hear of it who show what a command does. */
export interface ObservedEgressDecision {
  readonly host: string;
  readonly port: number | null;
  readonly decision: 'allow' | 'deny';
  readonly basis: string;
  readonly scope: string | null;
  readonly reason: string | null;
}

export interface EgressDenySource<R> {
  subscribe(listener: (entries: readonly ProxyLogEntry[]) => void): R;
  emit(entry: SandboxAuditEntry): Promise<unknown>;
  capability(): SandboxCapability;
  observe?(token: string | undefined, decision: ObservedEgressDecision): void;
}

/** Turns what the proxy refused or could not do into rows of the audit. */
export function startEgressDenyMonitor<R>(source: EgressDenySource<R>): R {
  // Entries are told apart by identity, not by text, so two equal lines in separate objects both
  // count. Being weak, the set does not keep old entries in memory.
  const seen = new WeakSet<ProxyLogEntry>();
  return source.subscribe((entries) => {
    for (const entry of entries) {
      if (seen.has(entry)) continue; // a later list may hold it again
      seen.add(entry);
      record(entry, source);
    }
  });
}

function record<R>({ line, timestamp: at, encodedCommand }: ProxyLogEntry, source: EgressDenySource<R>): void {
  const token = encodedCommand === undefined ? undefined : decodeEgressAttributionKey(encodedCommand);
  const invocation = auditInvocationFor(token === undefined ? undefined : egressInvocationOwner(token));
  const timestamp = at.toISOString();
  // Nobody awaits the row, so a rejection has to be caught here; it would otherwise go unhandled.
  const emit = (what: 'failure' | 'deny', entry: SandboxAuditEntry) =>
    void source
      .emit(entry)
      .catch((error: unknown) => log.warn(`could not record a proxy ${what}: %s`, errorMessageOf(error)));

  const failure = parseFailureLine(line);
  if (failure) {
    const { host, port, kind, reason } = failure;
    // A connection may be approved and then fail. Its note is taken back here, or it would swallow
    // the next refusal of the same token, host and port within the time limit.
    consumeCallbackDecision(token, host, port);
    emit('failure', {
      timestamp,
      entryKind: 'egress-failure',
      sandbox: source.capability(),
      invocation,
      destination: { host, port },
      failure: { kind, httpStatus: kind === 'timeout' ? 504 : 502, reason },
    });
    return;
  }
  const deny = parseEgressDenyLine(line);
  if (!deny) return;
  emit('deny', buildSandboxEgressDenyAuditEntry({ timestamp: at, sandbox: source.capability(), invocation, deny }));
  const { host, port, reason } = deny;
  // The deny row above is written either way; just the observer and the decision row are skipped
  // for a decision that was already noted.
  if (consumeCallbackDecision(token, host, port)) return;
  const decision = { decision: 'deny', basis: 'sandbox', scope: null, reason } as const;
  // Observers get null for a number that `isPort` rejects, while the audit row keeps the number as
  // parsed.
  source.observe?.(token, { host, port: port !== null && isPort(port) ? port : null, ...decision });
  emit('deny', { timestamp, entryKind: 'egress-decision', invocation, destination: { host, port }, ...decision });
}
