import type { ShellPlanFallback } from '../contracts.ts';

// The records by which one tool call is bound to one way of running. Each is valid only as the very object that the host
// made: an equal copy opens nothing.

/** In the order in which they are listed. */
export const EXECUTION_ROUTES = ['workspace-sandbox', 'disposable-container', 'host'] as const;
export type ExecutionRoute = (typeof EXECUTION_ROUTES)[number];

export interface UnresolvedRequirement {
  readonly classification: 'analysis-uncertain';
  readonly source: 'shell-path-policy';
  readonly kind: string;
}

export interface RuntimeLimits {
  readonly timeoutSeconds: number;
  readonly background: boolean;
}

/** What a call will do, as one digest. */
export interface EffectEnvelope {
  readonly version: string;
  readonly digest: string;
  readonly requestDigest: string;
  readonly cwd: string;
  readonly unresolvedRequirements: readonly UnresolvedRequirement[];
  readonly runtimeLimits: RuntimeLimits;
}

/** A container that an operator vouches for. */
export interface OperatorContainerCapability {
  readonly id: string;
  readonly generation: string;
  readonly expiresAt: number;
}

/** A container whose work a broker does for the host. */
export interface WorkloadBrokerCapability {
  readonly workload: {
    readonly id: string;
    readonly generation: string;
    readonly boundaryFingerprint: string;
    readonly imageDigest: string;
    readonly cwd: string;
    readonly home: string;
    readonly platform: string;
  };
  readonly expiresAt: number;
}

export type DisposableCapabilityProjection =
  | ({ readonly kind: 'operator-container' } & OperatorContainerCapability)
  | ({ readonly kind: 'workload-broker'; readonly expiresAt: number } & WorkloadBrokerCapability['workload']);

export type DisposableAuthority =
  | {
      readonly kind: 'operator-container';
      readonly capability: OperatorContainerCapability;
      readonly revalidationLease?: unknown;
    }
  | { readonly kind: 'workload-broker'; readonly capability: WorkloadBrokerCapability };

export interface ExecutionCapability {
  readonly version: string;
  readonly identity: string;
  readonly generation: string;
  readonly availableRoutes: readonly ExecutionRoute[];
  readonly disposableCapability: DisposableCapabilityProjection | null;
}

export interface ExecutionPlan {
  readonly version: string;
  readonly identity: string;
  readonly legacyPlanIdentity: string;
  readonly effectDigest: string;
  readonly cwd: string;
  readonly unresolvedRequirements: readonly UnresolvedRequirement[];
  readonly runtimeLimits: RuntimeLimits;
  readonly capabilityIdentity: string;
  readonly capabilityGeneration: string;
  readonly disposableCapability: DisposableCapabilityProjection | null;
  readonly decision: 'selected' | 'blocked' | 'analysis-required' | 'approval-required';
  readonly route: ExecutionRoute | null;
  readonly fallback: ShellPlanFallback | 'route-unavailable' | 'analysis-uncertain';
}

/** What the rules about paths leave out for a call because of where it runs. Compared by identity. */
export interface PathPolicyRelaxation {
  readonly scope: 'none' | 'disposable';
}

export interface ExecutionGrant {
  readonly version: string;
  readonly identity: string;
  readonly action: 'shell' | 'builtin-tool';
  readonly toolUseId: string;
  readonly toolName: string;
  readonly brokerOperation: string;
  readonly planIdentity?: string;
  readonly effectDigest: string;
  readonly capabilityGeneration: string;
  readonly disposableAuthority: DisposableAuthority['kind'] | null;
  readonly disposableCapabilityGeneration: string | null;
  readonly route: ExecutionRoute;
  readonly pathPolicyRelaxations: PathPolicyRelaxation;
}

export interface ConsumedRoute {
  readonly route: ExecutionRoute;
  readonly disposableAuthority: DisposableAuthority['kind'] | null;
  readonly brokeredWorkloadCapability?: WorkloadBrokerCapability;
  readonly workloadCorrelationAuthority?: unknown;
  readonly pathPolicyRelaxations: PathPolicyRelaxation;
}

export interface CorrelationSubject {
  readonly toolUseId: string;
  readonly toolName: string;
  readonly operation: string;
  readonly grant: {
    readonly identity: string;
    readonly effectDigest: string;
    readonly action: ExecutionGrant['action'];
    readonly planIdentity: string | null;
  };
}

/** Who knows the disposable containers of this host. */
export interface DisposableAuthorities {
  isCurrentOperatorContainer(capability: OperatorContainerCapability): boolean;
  /** A lease is good for one grant. */
  spendRevalidationLease(capability: OperatorContainerCapability, lease: unknown): boolean;
  isLiveWorkloadBroker(capability: WorkloadBrokerCapability): boolean;
  issueCorrelationAuthority(capability: WorkloadBrokerCapability, subject: CorrelationSubject): unknown;
}

/** A host without any container. */
export const noDisposables: DisposableAuthorities = {
  isCurrentOperatorContainer: () => false,
  spendRevalidationLease: () => false,
  isLiveWorkloadBroker: () => false,
  issueCorrelationAuthority: () => undefined,
};
