/*
 * Turns a decided plan, or a built-in tool call bound for a broker's container, into a frozen
 * grant, and later trades that grant once for the route to run on. Issuing checks that the plan,
 * sandbox generation and container still hold, then remembers the grant object in a weak map.
 * Consuming looks the object up, digests the call again as it is about to run, and compares the
 * result with the digest in the grant. Refusals at consumption return null and leave the grant
 * unspent, while problems at issue throw. Both kinds of grant share one record of what was spent,
 * and those for a broker also yield a correlation authority when they are spent.
 */
import { assertValidToolUseId } from '../../../shared/tool-use-id.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import { utf8Length } from '../../../shared/utf8-length.ts';
import type { HostShellExecutionPlan } from '../contracts.ts';
import { sandboxState, type SandboxState } from '../sandbox-state.ts';
import {
  type ConsumedRoute,
  type DisposableAuthorities,
  type DisposableAuthority,
  type ExecutionGrant,
  type ExecutionPlan,
  noDisposables,
  type PathPolicyRelaxation,
  type WorkloadBrokerCapability,
} from './contracts.ts';
import { digestOf, DISPOSABLE_RELAXATION, ExecutionPlans, shellRequest } from './execution-plans.ts';

/**
 * Goes into the digest that becomes a grant's identity, so changing it changes the identity of
 * every grant issued afterwards.
 */
export const EXECUTION_GRANT_VERSION = 'execution-grant/1';
export const PATH_POLICY_DECISION_MISMATCH_ERROR = 'The paths of this call were judged for another way of running';

/**
 * Counted in UTF-8 bytes and not in characters: 65 characters of two bytes each make 130 and are
 * refused.
 */
const MAX_TOOL_NAME_BYTES = 128;

/** What the built-in tools become in a container that a broker works in. `bash` has grants of its own. */
const BROKER_OPERATIONS: Readonly<Record<string, string>> = {
  bash_output: 'shell.read',
  bash_kill: 'shell.kill',
  read_file: 'file.read',
  view_image: 'file.read_binary',
  read_document: 'file.read_binary',
  open_document: 'file.read_binary',
  list_files: 'file.list',
  glob_files: 'file.glob',
  grep_files: 'file.grep',
  write_file: 'file.write',
  edit_file: 'file.edit',
  multi_edit: 'file.patch',
  apply_patch: 'file.patch',
  move_file: 'file.move',
  copy_path: 'file.copy',
  extract_archive: 'file.extract',
  delete_file: 'file.delete',
};

export interface ShellInvocation {
  /**
   * Typed as unknown because no field of it is believed before the object itself is found in
   * `#shellGrants`.
   */
  readonly grant: unknown;
  /**
   * Need not be the object that the plan was built from, but the state must have issued it and its
   * identity must be the same.
   */
  readonly legacyPlan: HostShellExecutionPlan;
  readonly toolName: string;
  readonly command: string;
  readonly cwd: string;
  readonly timeoutSeconds: number;
  readonly background: boolean;
}

/**
 * What the digest of a built-in call is made from, together with the workload. The same shape
 * serves issue and consumption.
 */
export interface BuiltinToolInvocation {
  readonly toolName: string;
  readonly cwd: string;
  /**
   * Has to be normalized the same way both times; a default filled in on one side only would give
   * another digest and a refusal.
   */
  readonly normalizedInput: unknown;
}

/** Permissions to run one call on the route that was decided for it. Each is good once, for exactly that call. */
export class ExecutionRouter {
  /**
   * Built on the same state and disposables as the router. Only plans issued by this instance can
   * be granted here, since the record of issued plans lives in it.
   */
  readonly plans: ExecutionPlans;
  readonly #state: SandboxState;
  readonly #disposables: DisposableAuthorities;
  /**
   * Being a key here is what makes a grant real. The plan is kept beside it, so consumption never
   * has to take the plan from the caller.
   */
  readonly #shellGrants = new WeakMap<object, ExecutionPlan>();
  /**
   * Holds the broker capability itself, so that a caller who spends the grant can't name another
   * container. Weak keys let an abandoned grant be collected.
   */
  readonly #builtinGrants = new WeakMap<
    object,
    { capability: WorkloadBrokerCapability; toolName: string; cwd: string }
  >();
  /**
   * One set for both kinds of grant. Entries are added only in `#spend`, after all checks have
   * passed.
   */
  readonly #spent = new WeakSet<object>();
  readonly #correlations = new WeakMap<object, unknown>();

  constructor(state: SandboxState = sandboxState, disposables: DisposableAuthorities = noDisposables) {
    this.#state = state;
    this.#disposables = disposables;
    this.plans = new ExecutionPlans(state, disposables);
  }

  /**
   * The checks run from the plan to the call to the container. The container comes last because
   * admitting it can use up a lease, and a call refused for another reason should not cost one.
   */
  issueExecutionGrant(
    plan: ExecutionPlan,
    call: {
      readonly toolUseId: string;
      readonly toolName: string;
      readonly decidedPathPolicyRelaxations: PathPolicyRelaxation;
    },
  ): ExecutionGrant {
    const { plans } = this;
    if (!plans.isIssuedExecutionPlan(plan)) throw new Error('Execution plan was not issued by the host');
    // The plan carries the generation in which its legacy plan was issued. If the sandbox settings
    // have moved since then, the route may no longer be the right one and has to be planned again.
    if (plan.capabilityGeneration !== this.#state.getSandboxGeneration()) {
      throw new Error('Execution capability generation is stale');
    }
    const { route, decision } = plan;
    // Plans that are blocked, need analysis or need approval stop here. An approval-required plan
    // does have a route, `host`, so looking at the route alone would not be enough.
    if (decision !== 'selected' || !route) {
      throw new Error('Execution plan requires another decision before a grant can be issued');
    }
    assertValidToolUseId(call.toolUseId, 'execution grant tool use ID');
    // Whoever judged the paths must have done so under the same relaxation as the route brings, or
    // a call judged for the container could run on the host.
    this.assertDecidedPathPolicyRelaxations(plan, call.decidedPathPolicyRelaxations);
    const authority = plans.authorityOf(plan);
    if (route === 'disposable-container') this.#admitDisposable(authority);
    const grant = issue({
      action: 'shell',
      toolUseId: call.toolUseId,
      toolName: call.toolName,
      brokerOperation: plan.runtimeLimits.background ? 'shell.start' : 'shell.run',
      planIdentity: plan.identity,
      effectDigest: plan.effectDigest,
      capabilityGeneration: plan.capabilityGeneration,
      disposableAuthority: authority?.kind ?? null,
      disposableCapabilityGeneration: authority ? generationOf(authority) : null,
      route,
      pathPolicyRelaxations: plans.executionPlanPathPolicyRelaxations(plan),
    });
    this.#shellGrants.set(grant, plan);
    return grant;
  }

  /** Nothing for a call that differs in anything from the one that was granted; the grant then stays good for that one. */
  consumeExecutionGrantForShellInvocation(invocation: ShellInvocation): ConsumedRoute | null {
    const { legacyPlan, toolName, command, cwd, timeoutSeconds, background } = invocation;
    // The cast proves nothing. A missing grant, a primitive or a copy finds no entry in the weak
    // map and ends as null.
    const grant = invocation.grant as ExecutionGrant | undefined;
    const plan = grant && this.#shellGrants.get(grant);
    if (!plan || this.#spent.has(grant) || !this.#state.isIssuedHostShellExecutionPlan(legacyPlan)) return null;
    if (plan.legacyPlanIdentity !== legacyPlan.identity) return null;
    // Checked again although issuing checked it, as the sandbox may have changed between the grant
    // and the run.
    if (plan.capabilityGeneration !== this.#state.getSandboxGeneration()) return null;
    // Rebuilds the effect from the call as it is now, but takes the unresolved requirements from
    // the plan, since the caller doesn't present them. A difference in the digest can then come
    // only from the call: with 120 seconds granted, 121 gives null.
    const effect = this.plans.issueEffectEnvelope({
      request: shellRequest(legacyPlan, toolName, command),
      cwd,
      unresolvedRequirements: plan.unresolvedRequirements,
      runtimeLimits: { timeoutSeconds, background },
    });
    if (effect.digest !== plan.effectDigest) return null;
    const authority = this.plans.authorityOf(plan);
    // The container may have gone since the grant was issued. This refusal comes before `#spend`,
    // so the grant is still unspent if the container becomes current again.
    if (plan.route === 'disposable-container' && !(authority && this.plans.isCurrent(authority))) return null;
    return this.#spend(grant, authority?.kind === 'workload-broker' ? authority.capability : undefined);
  }

  /**
   * Needs no plan, because a call for a broker's container has only that one route. What planning
   * would have checked is checked here: the broker must be live, and the name, ID and working
   * directory well formed.
   */
  issueBrokeredToolExecutionGrant(
    call: BuiltinToolInvocation & { readonly capability: WorkloadBrokerCapability; readonly toolUseId: string },
  ): ExecutionGrant {
    const { capability, toolName, toolUseId, cwd } = call;
    if (!this.#disposables.isLiveWorkloadBroker(capability)) {
      throw new Error('Brokered workload execution capability is stale');
    }
    if (typeof toolName !== 'string' || toolName === '')
      throw new Error('Brokered workload tool name must be non-empty');
    if (utf8Length(toolName) > MAX_TOOL_NAME_BYTES || hasControlChars(toolName)) {
      throw new Error('Brokered workload tool name is invalid');
    }
    assertValidToolUseId(toolUseId, 'brokered workload tool use ID');
    if (typeof cwd !== 'string' || cwd === '') throw new Error('Brokered workload cwd must be non-empty');
    // An own-property check, so that a tool named `constructor` doesn't pick up something
    // inherited from the object prototype.
    const brokerOperation = Object.hasOwn(BROKER_OPERATIONS, toolName) ? BROKER_OPERATIONS[toolName] : undefined;
    if (brokerOperation === undefined) throw new Error('Brokered workload tool has no broker operation');
    // There is no `planIdentity`, which reaches the correlation subject as null. The generation of
    // the workload is noted beside that of the sandbox, and consumption compares both.
    const grant = issue({
      action: 'builtin-tool',
      toolUseId,
      toolName,
      brokerOperation,
      effectDigest: builtinEffect(capability, call),
      capabilityGeneration: this.#state.getSandboxGeneration(),
      disposableAuthority: 'workload-broker',
      disposableCapabilityGeneration: capability.workload.generation,
      route: 'disposable-container',
      pathPolicyRelaxations: DISPOSABLE_RELAXATION,
    });
    this.#builtinGrants.set(grant, { capability, toolName, cwd });
    return grant;
  }

  consumeExecutionGrantForBuiltinToolInvocation(
    invocation: BuiltinToolInvocation & { readonly grant: unknown },
  ): ConsumedRoute | null {
    const { toolName, cwd } = invocation;
    const grant = invocation.grant as ExecutionGrant | undefined;
    const held = grant && this.#builtinGrants.get(grant);
    // The cheap comparisons come first; the input is digested only when name and directory already
    // match.
    if (!held || this.#spent.has(grant) || held.toolName !== toolName || held.cwd !== cwd) return null;
    const { capability } = held;
    // Digests the call against the capability held since issue, so a changed input, sandbox
    // generation or workload generation shows up here. Liveness is asked last, just before the
    // grant is spent.
    const isSame =
      grant.capabilityGeneration === this.#state.getSandboxGeneration() &&
      grant.disposableCapabilityGeneration === capability.workload.generation &&
      grant.effectDigest === builtinEffect(capability, invocation) &&
      this.#disposables.isLiveWorkloadBroker(capability);
    return isSame ? this.#spend(grant, capability) : null;
  }

  /** By which the audit of the container and that of the host name the same call. */
  getExecutionGrantCorrelationAuthority(grant: unknown): unknown {
    // Undefined until the grant has been spent, and for grants that didn't go to a broker.
    return this.#correlations.get(grant as object);
  }

  isIssuedExecutionGrant(value: unknown): value is ExecutionGrant {
    return this.#shellGrants.has(value as object) || this.#builtinGrants.has(value as object);
  }

  assertDecidedPathPolicyRelaxations(plan: ExecutionPlan, decided: PathPolicyRelaxation): void {
    // Compared by reference with one of two shared frozen records, so a fresh object with the same
    // `scope` is refused.
    if (decided !== this.plans.executionPlanPathPolicyRelaxations(plan)) {
      throw new Error(PATH_POLICY_DECISION_MISMATCH_ERROR);
    }
  }

  disposableGrantRelaxesPathPolicy(grant: unknown): boolean {
    // Looks first whether the grant was issued here, so a look-alike with the right relaxation
    // gets no relief. Whether it has been spent plays no part.
    return this.isIssuedExecutionGrant(grant) && grant.pathPolicyRelaxations === DISPOSABLE_RELAXATION;
  }

  #admitDisposable(authority: DisposableAuthority | undefined): void {
    if (!authority || !this.plans.isCurrent(authority)) throw new Error('Disposable execution capability is stale');
    // A broker answers for its workload by being live; only an operator's container also needs a
    // lease.
    if (authority.kind !== 'operator-container') return;
    const { capability, revalidationLease: lease } = authority;
    // Asking spends the lease, so nothing that could still refuse the container may come after
    // this.
    if (lease === undefined || !this.#disposables.spendRevalidationLease(capability, lease)) {
      throw new Error('Disposable execution capability has no fresh revalidation lease');
    }
  }

  #spend(grant: ExecutionGrant, broker: WorkloadBrokerCapability | undefined): ConsumedRoute {
    // Marked before the correlation authority is requested: if that call throws, the grant is used
    // up and can't be tried again.
    this.#spent.add(grant);
    const { route, disposableAuthority, pathPolicyRelaxations, identity, effectDigest, action } = grant;
    const consumed = { route, disposableAuthority, pathPolicyRelaxations };
    // For the sandbox, the host and an operator's container the result carries no broker fields at
    // all.
    if (!broker) return Object.freeze(consumed);
    const workloadCorrelationAuthority = this.#disposables.issueCorrelationAuthority(broker, {
      toolUseId: grant.toolUseId,
      toolName: grant.toolName,
      operation: grant.brokerOperation,
      grant: { identity, effectDigest, action, planIdentity: grant.planIdentity ?? null },
    });
    this.#correlations.set(grant, workloadCorrelationAuthority);
    return Object.freeze({ ...consumed, brokeredWorkloadCapability: broker, workloadCorrelationAuthority });
  }
}

/**
 * The identity is the digest of all the other fields, so equal facts give equal identities. That
 * is why grants are recognised by object and not by this string.
 */
function issue(facts: Omit<ExecutionGrant, 'version' | 'identity'>): ExecutionGrant {
  const grant = { version: EXECUTION_GRANT_VERSION, ...facts };
  return Object.freeze({ ...grant, identity: digestOf(grant) });
}

/**
 * The generation sits at different depths: inside `workload` for a broker, directly on the
 * capability for an operator's container.
 */
const generationOf = (authority: DisposableAuthority): string =>
  authority.kind === 'workload-broker' ? authority.capability.workload.generation : authority.capability.generation;

const builtinEffect = (
  { workload }: WorkloadBrokerCapability,
  { toolName, cwd, normalizedInput }: BuiltinToolInvocation,
): string => {
  // Fields are picked by name, so other properties of the workload don't reach the digest.
  // `expiresAt` lies outside `workload` and is left out, so a new expiry alone doesn't change the
  // effect.
  const { id, generation, boundaryFingerprint, imageDigest, home, platform } = workload;
  return digestOf({
    action: 'builtin-tool',
    cwd,
    input: normalizedInput,
    tool: toolName,
    workload: { id, generation, boundaryFingerprint, imageDigest, cwd: workload.cwd, home, platform },
  });
};

/** Of this host. */
export const executionRouter = new ExecutionRouter();
