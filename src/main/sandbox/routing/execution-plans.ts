/*
 * Decides on which route a shell command runs and records that decision as a frozen plan with a
 * digest for its identity. A request passes through three steps: an effect that says what the call
 * does, a capability that says which routes are open, and a plan that joins the two with the
 * legacy plan from the sandbox state. Each step accepts only objects issued by the same instance,
 * which weak collections remember. The container behind a plan is kept in those collections too,
 * and the plan itself shows only a projection of it. Building a plan spends nothing and runs
 * nothing; the grants issued later rest on it.
 */
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { sha256Hex } from '../../files/digest.ts';
import type { HostShellExecutionPlan } from '../contracts.ts';
import type { SandboxState } from '../sandbox-state.ts';
import {
  type DisposableAuthorities,
  type DisposableAuthority,
  type DisposableCapabilityProjection,
  type EffectEnvelope,
  EXECUTION_ROUTES,
  type ExecutionCapability,
  type ExecutionPlan,
  type ExecutionRoute,
  type OperatorContainerCapability,
  type PathPolicyRelaxation,
  type RuntimeLimits,
  type UnresolvedRequirement,
  type WorkloadBrokerCapability,
} from './contracts.ts';

/**
 * The three versions are digested with the facts they belong to, so raising one changes the
 * identities made from then on. Raising the effect version also changes the effect digest that
 * grants are compared by.
 */
export const EXECUTION_EFFECT_VERSION = 'execution-effect/1';
export const EXECUTION_CAPABILITY_VERSION = 'execution-capability/1';
export const EXECUTION_PLAN_VERSION = 'execution-plan/1';

/**
 * Issue and consumption compare nothing but the resulting strings, so both have to come through
 * this one function.
 */
export const digestOf = (value: unknown): string => sha256Hex(canonicalStringify(value));

/**
 * There is one object for each scope, and code compares them with `===`. Building another with the
 * same content would make the check of decided relaxations fail.
 */
const NO_RELAXATION: PathPolicyRelaxation = Object.freeze({ scope: 'none' });
/** A container that is thrown away holds nothing of the user's that the rules would have to protect. */
export const DISPOSABLE_RELAXATION: PathPolicyRelaxation = Object.freeze({ scope: 'disposable' });

export const isDisposablePathPolicyRelaxation = (value: unknown): boolean => value === DISPOSABLE_RELAXATION;

/**
 * A request must be consistent: if `disposable-container` is listed, exactly one of the two
 * container capabilities is given, and if it isn't, neither is.
 */
export interface CapabilityRequest {
  readonly generation: string;
  /**
   * In any order, but without duplicates or unknown names.
   */
  readonly availableRoutes: readonly ExecutionRoute[];
  readonly disposableCapability?: OperatorContainerCapability;
  /**
   * Only allowed together with `disposableCapability`. It is carried along here and spent when a
   * grant is issued.
   */
  readonly disposableRevalidationLease?: unknown;
  readonly brokeredWorkloadCapability?: WorkloadBrokerCapability;
}

export interface ShellRouteRequest extends Pick<
  CapabilityRequest,
  'disposableCapability' | 'disposableRevalidationLease' | 'brokeredWorkloadCapability'
> {
  readonly legacyPlan: HostShellExecutionPlan;
  readonly toolName: string;
  readonly command: string;
  readonly cwd: string;
  readonly timeoutSeconds: number;
  readonly background: boolean;
  /**
   * Undefined means that nothing was left open. A value becomes the single unresolved requirement
   * of the effect, and so part of its digest.
   */
  readonly unresolvedRequirementKind?: string;
}

/**
 * Two views of one decision with the same identity. Only `plan` can be turned into a grant;
 * `audit` is another object and isn't known as an issued plan.
 */
export interface ShellRoute {
  readonly plan: ExecutionPlan;
  readonly audit: ExecutionPlan;
}

/** Decides where the effect of a call happens. */
export class ExecutionPlans {
  readonly #state: SandboxState;
  readonly #disposables: DisposableAuthorities;
  /**
   * Membership alone matters here, as everything about an effect stands on the envelope itself.
   */
  readonly #effects = new WeakSet<EffectEnvelope>();
  /**
   * The authority is wrapped in an object so that a capability without a container still has an
   * entry. A missing entry then means "not issued", and an empty one "no container".
   */
  readonly #capabilities = new WeakMap<ExecutionCapability, { authority?: DisposableAuthority }>();
  /**
   * Shares its entry with the capability that the plan was built from, so the lease and the real
   * container object stay reachable without appearing on the plan.
   */
  readonly #plans = new WeakMap<ExecutionPlan, { authority?: DisposableAuthority }>();
  readonly #projections = new WeakMap<ExecutionPlan, ExecutionPlan>();

  constructor(state: SandboxState, disposables: DisposableAuthorities) {
    this.#state = state;
    this.#disposables = disposables;
  }

  /**
   * Called twice in the life of a shell call, for the plan and again when its grant is consumed.
   * Whatever enters the digest here is therefore what the two calls must agree on.
   */
  issueEffectEnvelope(effect: {
    readonly request: object;
    readonly cwd: string;
    readonly unresolvedRequirements?: readonly UnresolvedRequirement[];
    readonly runtimeLimits: RuntimeLimits;
  }): EffectEnvelope {
    const { request, cwd, unresolvedRequirements = [] } = effect;
    if (typeof cwd !== 'string' || cwd === '') throw new Error('Execution effect cwd must be non-empty');
    // Picks out the two known limits, so extra properties on the caller's object can't slip into
    // the digest.
    const { timeoutSeconds, background } = effect.runtimeLimits;
    // The request enters only as its own digest, while directory, requirements and limits stay
    // readable. Requirements are copied before they are frozen, so the caller's array stays usable
    // and later changes to it don't reach the envelope.
    const facts = {
      version: EXECUTION_EFFECT_VERSION,
      requestDigest: digestOf(request),
      cwd,
      unresolvedRequirements: Object.freeze(unresolvedRequirements.map((one) => Object.freeze({ ...one }))),
      runtimeLimits: Object.freeze({ timeoutSeconds, background }),
    };
    const envelope = Object.freeze({ ...facts, digest: digestOf(facts) });
    this.#effects.add(envelope);
    return envelope;
  }

  issueExecutionCapability(request: CapabilityRequest): ExecutionCapability {
    const { generation, availableRoutes } = request;
    if (typeof generation !== 'string' || generation === '') {
      throw new Error('Execution capability generation must be non-empty');
    }
    // Filtering the fixed list drops unknown names, folds duplicates and settles the order.
    // `['host', 'host']` becomes one entry against two given and throws; `['host',
    // 'workspace-sandbox']` is only reordered, so its identity doesn't depend on how the caller
    // listed it.
    const routes = EXECUTION_ROUTES.filter((route) => availableRoutes.includes(route));
    if (routes.length !== availableRoutes.length) {
      throw new Error('Execution capability routes must be unique known routes');
    }
    // Runs before anything is recorded, so a request with a stale or contradictory container
    // leaves no capability behind.
    const authority = this.#authorityOf(request, routes.includes('disposable-container'));
    const facts = {
      version: EXECUTION_CAPABILITY_VERSION,
      generation,
      availableRoutes: Object.freeze(routes),
      disposableCapability: authority ? shownAuthority(authority) : null,
    };
    const capability = Object.freeze({ ...facts, identity: digestOf(facts) });
    // The entry keeps the container object itself and the lease, while the capability carries only
    // the copied fields.
    this.#capabilities.set(capability, { ...(authority && { authority }) });
    return capability;
  }

  /**
   * Accepts only parts that this host issued, and only if they belong to the same generation.
   * Otherwise a capability listed under old sandbox settings could be paired with a newer legacy
   * plan.
   */
  buildExecutionPlan({
    legacyPlan,
    effect,
    capability,
  }: {
    readonly legacyPlan: HostShellExecutionPlan;
    readonly effect: EffectEnvelope;
    readonly capability: ExecutionCapability;
  }): ExecutionPlan {
    if (!this.#state.isIssuedHostShellExecutionPlan(legacyPlan)) {
      throw new Error('Legacy shell execution plan was not issued by the host');
    }
    if (!this.#effects.has(effect)) throw new Error('Execution effect was not issued by the host');
    // The entry found here is handed on to the plan unchanged, so a plan can't end up with another
    // container than its capability had.
    const held = this.#capabilities.get(capability);
    if (!held) throw new Error('Execution capability was not issued by the host');
    if (capability.generation !== this.#generationOf(legacyPlan)) {
      throw new Error('Execution capability generation does not match the legacy plan snapshot');
    }
    const route = routeOf(legacyPlan, capability, held.authority);
    const { digest, cwd, unresolvedRequirements, runtimeLimits } = effect;
    // `decideRoute` adds the decision, route and fallback last. They are digested with the rest,
    // so the same call with another outcome is another plan.
    const facts = {
      version: EXECUTION_PLAN_VERSION,
      legacyPlanIdentity: legacyPlan.identity,
      effectDigest: digest,
      cwd,
      unresolvedRequirements,
      runtimeLimits,
      capabilityIdentity: capability.identity,
      capabilityGeneration: capability.generation,
      disposableCapability: capability.disposableCapability,
      ...decideRoute(route, legacyPlan, unresolvedRequirements.length > 0),
    };
    // The identity can only be added after the digest is made, which puts it at the end of the
    // record; the audit projection moves it forward.
    const plan = Object.freeze({ ...facts, identity: digestOf(facts) });
    this.#plans.set(plan, held);
    return plan;
  }

  /**
   * Does the three steps in one go for a shell command. Both container capabilities are passed on
   * as they come, so a request that names two is refused by `#authorityOf` and not settled
   * silently.
   */
  buildHostShellExecutionRoute(request: ShellRouteRequest): ShellRoute {
    const { legacyPlan, toolName, command, cwd, timeoutSeconds, background, unresolvedRequirementKind: kind } = request;
    const { disposableCapability, disposableRevalidationLease, brokeredWorkloadCapability } = request;
    if (brokeredWorkloadCapability && toolName !== 'bash') {
      throw new Error('Brokered workload execution supports only the canonical bash tool');
    }
    // Taken from the legacy plan and not from the state as it is now. An outdated legacy plan can
    // thus still be planned, and is caught when a grant is asked for.
    const generation = this.#generationOf(legacyPlan);
    const effect = this.issueEffectEnvelope({
      request: shellRequest(legacyPlan, toolName, command),
      cwd,
      ...(kind !== undefined && {
        unresolvedRequirements: [{ classification: 'analysis-uncertain', source: 'shell-path-policy', kind }],
      }),
      runtimeLimits: { timeoutSeconds, background },
    });
    const legacyRoute = executionRouteForHostShellPlan(legacyPlan);
    // A broker shuts out the legacy route altogether. Otherwise the list holds what the legacy
    // plan allows plus an operator's container: `asrt` with a container gives two routes, and
    // `blocked` without one gives an empty list, which ends as a blocked plan.
    const availableRoutes: ExecutionRoute[] = brokeredWorkloadCapability
      ? ['disposable-container']
      : [...(legacyRoute ? [legacyRoute] : []), ...(disposableCapability ? ['disposable-container' as const] : [])];
    // Optional fields are spread in only when present, so the lease check sees either a real value
    // or no property.
    const capability = this.issueExecutionCapability({
      generation,
      availableRoutes,
      ...(disposableCapability && { disposableCapability }),
      ...(disposableRevalidationLease !== undefined && { disposableRevalidationLease }),
      ...(brokeredWorkloadCapability && { brokeredWorkloadCapability }),
    });
    const plan = this.buildExecutionPlan({ legacyPlan, effect, capability });
    return Object.freeze({ plan, audit: this.getExecutionPlanAuditProjection(plan) });
  }

  /** The fields of a plan in the order in which rows show them; the same record for each call. */
  getExecutionPlanAuditProjection(plan: ExecutionPlan): ExecutionPlan {
    if (!this.isIssuedExecutionPlan(plan)) throw new Error('Execution plan was not issued by the host');
    // Callers may compare or key by the projection, so a second request must return the first
    // object and not an equal one.
    const known = this.#projections.get(plan);
    if (known) return known;
    // Only the order of the fields changes. The identity is copied and not digested again.
    const { version, identity, ...rest } = plan;
    const projection = Object.freeze({ version, identity, ...rest });
    this.#projections.set(plan, projection);
    return projection;
  }

  isIssuedExecutionCapability(value: unknown): boolean {
    return this.#capabilities.has(value as ExecutionCapability);
  }

  isIssuedExecutionPlan(value: unknown): value is ExecutionPlan {
    // A copy or a parsed record fails here even when every field is the same. The audit projection
    // fails too.
    return this.#plans.has(value as ExecutionPlan);
  }

  authorityOf(plan: ExecutionPlan): DisposableAuthority | undefined {
    // Undefined has two meanings, that the plan has no container or that it wasn't issued here.
    // Check `isIssuedExecutionPlan` first where that matters.
    return this.#plans.get(plan)?.authority;
  }

  /**
   * Asked afresh when a grant is issued and again when it is consumed. The answer comes from the
   * disposables; `expiresAt` isn't read for it.
   */
  isCurrent(authority: DisposableAuthority): boolean {
    return authority.kind === 'workload-broker'
      ? this.#disposables.isLiveWorkloadBroker(authority.capability)
      : this.#disposables.isCurrentOperatorContainer(authority.capability);
  }

  isBrokerGuestRoutePlan(plan: ExecutionPlan): boolean {
    // Both parts count: an operator's container has the same route, and only the kept authority
    // tells the two apart.
    return plan.route === 'disposable-container' && this.authorityOf(plan)?.kind === 'workload-broker';
  }

  executionPlanPathPolicyRelaxations({ route }: ExecutionPlan): PathPolicyRelaxation {
    // Depends on the route alone. A plan without a route gets the strict rules, as does one for
    // the workspace sandbox.
    return route === 'disposable-container' ? DISPOSABLE_RELAXATION : NO_RELAXATION;
  }

  #generationOf(legacyPlan: HostShellExecutionPlan): string {
    // The generation is looked up by the plan object, so a legacy plan that the state doesn't know
    // throws here, before any effect or capability has been issued for it.
    const generation = this.#state.getIssuedHostShellExecutionPlanGeneration(legacyPlan);
    if (generation === undefined) throw new Error('Legacy shell execution plan has no issuance generation');
    return generation;
  }

  /**
   * Checks that the list of routes and the given container tell the same story, and that the
   * container is current now. The result stays inside the weak maps.
   */
  #authorityOf(request: CapabilityRequest, isListed: boolean): DisposableAuthority | undefined {
    const { disposableCapability: operator, disposableRevalidationLease: lease } = request;
    const { brokeredWorkloadCapability: broker } = request;
    const isOne = Boolean(operator) !== Boolean(broker);
    // The second half is needed for one case: with both containers given but no container route
    // listed, `isListed` and `isOne` are both false and would pass as equal.
    if (isListed !== isOne || (operator && broker)) {
      throw new Error('Disposable execution route requires exactly one live substrate capability');
    }
    if (operator && !this.#disposables.isCurrentOperatorContainer(operator)) {
      throw new Error('Disposable execution capability is not current host authority');
    }
    // A lease proves something about an operator's container, so one given with a broker, or with
    // nothing, is a mistake of the caller.
    if (lease !== undefined && !operator) {
      throw new Error('Disposable revalidation lease requires its operator capability');
    }
    if (broker && !this.#disposables.isLiveWorkloadBroker(broker)) {
      throw new Error('Brokered workload execution capability is not current host authority');
    }
    if (operator) {
      return {
        kind: 'operator-container',
        capability: operator,
        ...(lease !== undefined && { revalidationLease: lease }),
      };
    }
    // Gives undefined when there is no container at all, which is the usual case for the sandbox
    // and the host.
    return broker && { kind: 'workload-broker', capability: broker };
  }
}

/**
 * The requested mode is part of the request, so the same command asked for on the host has another
 * digest than one asked for by default. Planning and consumption both build the request here so
 * that their digests can agree.
 */
export const shellRequest = ({ executionRequest }: HostShellExecutionPlan, toolName: string, command: string) => ({
  tool: toolName,
  command,
  executionMode: executionRequest,
});

export function executionRouteForHostShellPlan({ mode }: HostShellExecutionPlan): ExecutionRoute | undefined {
  switch (mode) {
    case 'asrt':
      return 'workspace-sandbox';
    case 'plain':
      return 'host';
    case 'blocked':
      // No route rather than an error: a blocked legacy plan can still run in a container if one
      // is given.
      return undefined;
  }
}

/** The sandbox before a container, a container before the host; where a broker works, nothing else does. */
function routeOf(
  legacyPlan: HostShellExecutionPlan,
  { availableRoutes }: ExecutionCapability,
  authority: DisposableAuthority | undefined,
): ExecutionRoute | undefined {
  // With a broker, neither the sandbox nor the host can open, even if a capability were to list
  // them.
  const isBrokered = authority?.kind === 'workload-broker';
  const legacyRoute = executionRouteForHostShellPlan(legacyPlan);
  // A legacy route has to be allowed twice, by the legacy plan and by the capability. A sandboxed
  // plan whose capability lacks the sandbox therefore doesn't slide down to the host.
  const isOpen = (route: ExecutionRoute) => !isBrokered && legacyRoute === route && availableRoutes.includes(route);
  if (isOpen('workspace-sandbox')) return 'workspace-sandbox';
  // The order of these lines is the order of preference. A `plain` plan with an operator's
  // container stops here with the container and never reaches the host.
  if (authority && availableRoutes.includes('disposable-container')) return 'disposable-container';
  return isOpen('host') ? 'host' : undefined;
}

function decideRoute(
  route: ExecutionRoute | undefined,
  { mode, fallbackReason: fallback, executionRequest, requiresExplicitUserApproval }: HostShellExecutionPlan,
  isUnresolved: boolean,
): Pick<ExecutionPlan, 'decision' | 'route' | 'fallback'> {
  if (!route) {
    // An `asrt` plan that gets here had its route missing from the capability, so the reason is
    // named as that. For other modes the legacy plan's own reason is kept.
    return { decision: 'blocked', route: null, fallback: mode === 'asrt' ? 'route-unavailable' : fallback };
  }
  // Unresolved requirements don't hold up the sandbox or a container, where the boundary limits
  // what the command can touch. They stay on the plan and in its digest all the same.
  if (route !== 'host') return { decision: 'selected', route, fallback };
  // Without a sandbox the words of the command are all that says what it touches.
  if (isUnresolved && executionRequest !== 'host') {
    // No route is given, so the plan can't be granted until the question is settled. An explicit
    // request for the host skips this branch and goes on to the approval check below.
    return { decision: 'analysis-required', route: null, fallback: 'analysis-uncertain' };
  }
  // Keeps `host` as the route even when approval is still needed, so the plan shows where the
  // command would run. The decision is what stops a grant.
  return { decision: requiresExplicitUserApproval ? 'approval-required' : 'selected', route, fallback };
}

/**
 * Copies the named fields into a frozen record for the plan and its audit. The lease is left out,
 * so nothing shown there can be used to admit a container.
 */
function shownAuthority(authority: DisposableAuthority): DisposableCapabilityProjection {
  if (authority.kind === 'operator-container') {
    const { id, generation, expiresAt } = authority.capability;
    return Object.freeze({ kind: 'operator-container', id, generation, expiresAt });
  }
  // Flattens the nested workload and puts the expiry beside it. The record is part of the digested
  // facts, so a container with another generation or expiry gives another capability and plan
  // identity.
  const { workload, expiresAt } = authority.capability;
  const { id, generation, boundaryFingerprint, imageDigest, cwd, home, platform } = workload;
  return Object.freeze({
    kind: 'workload-broker',
    id,
    generation,
    boundaryFingerprint,
    imageDigest,
    cwd,
    home,
    platform,
    expiresAt,
  });
}
