import type { EgressScope } from '../../../shared/approval.ts';
import { NO_APPROVER_REASON } from '../contracts.ts';

/** `unverified`: a proxy beyond this host looks the name up, so nobody here knows where it leads. */
export type NetworkClass = 'public' | 'local' | 'unverified';

export interface EgressDestination {
  readonly host: string;
  readonly port: number;
}

/** What becomes of one connection. */
export interface EgressDecision {
  readonly allow: boolean;
  /** What decided. */
  readonly basis: string;
  readonly scope: EgressScope | null;
  readonly reason: string | null;
  /** Of a name that nobody has looked up yet: where it leads decides once more. */
  readonly provisional?: true;
}

export const deny = (basis: string, reason: string, scope: EgressScope | null = null): EgressDecision => ({
  allow: false,
  basis,
  scope,
  reason,
});
export const allow = (basis: string, scope: EgressScope | null): EgressDecision => ({
  allow: true,
  basis,
  scope,
  reason: null,
});
export const provisional = (basis: string, scope: EgressScope | null): EgressDecision => ({
  ...allow(basis, scope),
  provisional: true,
});

export const EGRESS_DENY_REASONS = {
  unattributed: 'unattributed connection',
  malformed: 'malformed destination',
  workerOffList: "not on the extension's network allowlist",
  offline: 'outbound network is disabled for this service',
  terminalTimeout: 'network approval timed out: nobody answered the terminal approval card within 120 seconds',
  askOff: 'host is not on the allow list (network asks are off)',
  headless: NO_APPROVER_REASON,
  noSurface: 'host needs approval; no approval surface is available',
  failed: 'network approval failed',
  reserved: 'link-local, metadata, unspecified, multicast and broadcast addresses are never reachable from the sandbox',
  loopback: 'loopback destination',
  denyRule: 'denied by host rule',
} as const;
