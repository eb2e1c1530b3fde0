/*
 * Turns facts about the platform, the settings and the active sandbox into one frozen plan, and
 * derives from it a hash for remembered answers and a view without the capability's reason. The
 * builder checks the request, lets an ordered list of cases rule, and joins version, platform, tag
 * and an optional suffix into the plan's identity. Views are kept per plan object and registered
 * when issued, so that one can later be recognised by identity alone.
 */
import { sha256Hex } from '../files/digest.ts';
import type { HostShellExecutionPlan, SandboxCapability, ShellPlanFallback } from './contracts.ts';

// The host's word on how a command runs: in the sandbox, plainly, or not at all. Decisions, cards and remembered answers
// all rest on one record, so that nothing is allowed for one way of running and then runs in another.

export const HOST_SHELL_EXECUTION_PLAN_VERSION = 'host-shell-plan/1';
/** Of plans that were made while a missing sandbox has to be asked about. */
export const HOST_SHELL_PLAN_ASK_SUFFIX = ':ask';

export interface PlanFacts {
  readonly platform: string;
  /** For this run of the host: a changed setting counts from the next start on. */
  readonly requestedSandbox: boolean;
  readonly activeCapability: SandboxCapability;
  readonly shellSubstrate?: 'asrt' | 'mxc';
  readonly executionMode?: 'default' | 'host';
  /**
   * Only a literal `true` counts. It makes a plain run need approval when the sandbox is off or
   * unavailable.
   */
  readonly unavailableSandboxRequiresAsk?: boolean;
}

/**
 * What a case decides. `tag` and `isAsking` go into the identity only and are taken off before the
 * rest is spread into the plan.
 */
type Ruling = Pick<
  HostShellExecutionPlan,
  'mode' | 'substrate' | 'capability' | 'fallbackReason' | 'requiresExplicitUserApproval'
> & { readonly tag: string; readonly isAsking: boolean };

const SANDBOX_PLATFORMS = ['darwin', 'linux', 'win32'];

export function buildHostShellExecutionPlan(facts: PlanFacts): HostShellExecutionPlan {
  const { platform, requestedSandbox, shellSubstrate = 'asrt', executionMode = 'default' } = facts;
  // Checked before any case rules, so even a request for plain host execution is refused with this
  // combination.
  if (shellSubstrate === 'mxc' && platform !== 'win32') {
    throw new Error('The MXC shell substrate exists only on Windows');
  }
  // The type already forbids other values, but facts that come from unchecked data could still
  // carry one at run time.
  if (executionMode !== 'default' && executionMode !== 'host') throw new Error('Invalid host shell execution request');
  const { tag, isAsking, ...ruling } = rule(facts, shellSubstrate);
  // With the sandbox missing on Linux and asking required, the identity becomes
  // `host-shell-plan/1:linux:requested-sandbox-unavailable:ask`.
  const suffix = isAsking ? HOST_SHELL_PLAN_ASK_SUFFIX : '';
  return Object.freeze({
    version: HOST_SHELL_EXECUTION_PLAN_VERSION,
    identity: `${HOST_SHELL_EXECUTION_PLAN_VERSION}:${platform}:${tag}${suffix}`,
    platform,
    requestedSandbox,
    executionRequest: executionMode,
    sandboxed: ruling.mode === 'asrt',
    ...ruling,
  });
}

/**
 * The first case that fits wins, so their order is part of the rule: an explicit host request
 * comes before the setting, the setting before what was found, and full confinement before the
 * partial cases.
 */
function rule(facts: PlanFacts, substrate: 'asrt' | 'mxc'): Ruling {
  const { platform, requestedSandbox, activeCapability: active, executionMode } = facts;
  const isAsking = facts.unavailableSandboxRequiresAsk === true;
  // Builds each ruling without confinement. The tag is the fallback reason unless one is given,
  // and `isAsking` is passed on even where approval is needed anyway, so such plans still get
  // distinct identities.
  const plain = (reason: string, fallbackReason: ShellPlanFallback, mustAsk: boolean, tag = fallbackReason as string) =>
    ({
      mode: 'plain',
      substrate: 'none',
      capability: unconfined(platform, reason),
      fallbackReason,
      requiresExplicitUserApproval: mustAsk,
      tag,
      isAsking,
    }) as const;
  // Leaving the sandbox needs approval whatever the settings say. The fallback reason is `none`
  // because nothing failed, hence the tag of its own.
  if (executionMode === 'host') {
    const reason = 'Explicit host execution runs as the current user without OS confinement.';
    return plain(reason, 'none', true, 'explicit-host');
  }
  if (!requestedSandbox) {
    // The same switched-off sandbox is reported differently where the platform has none to switch
    // on: `aix` gives `platform-unsupported`, `linux` gives `disabled-by-setting`.
    const fallback = SANDBOX_PLATFORMS.includes(platform) ? 'disabled-by-setting' : 'platform-unsupported';
    return plain('The OS shell sandbox is disabled for this host.', fallback, isAsking);
  }
  if (active.kind === 'none') {
    const reason =
      'The requested OS sandbox is unavailable, so this shell will run without OS isolation until it is restored.';
    return plain(reason, 'requested-sandbox-unavailable', isAsking);
  }
  // The only case that yields a sandboxed plan. It keeps the capability that was found, while
  // every other case replaces it with one that confines nothing.
  if (isShellContained(active)) {
    return {
      mode: 'asrt',
      substrate,
      capability: frozenCapability(active),
      fallbackReason: 'none',
      requiresExplicitUserApproval: false,
      tag: substrate,
      isAsking: false,
    };
  }
  // Must stay after the check for full confinement, or a complete sandbox on Windows would also
  // end up running plainly.
  if (platform === 'win32' && active.kind === 'asrt') {
    const reason =
      'Windows ASRT partial shell confinement is unavailable: the host will not issue path-based ACL grants for one-shot shells.';
    return plain(reason, 'windows-partial-shell-acl-unsafe', true);
  }
  // What is left has some sandbox, but not enough of one. The command is blocked instead of
  // silently running with less than was requested, and no approval is asked for.
  const reason =
    'The active OS sandbox does not provide both filesystem and process confinement required for shell execution.';
  return {
    mode: 'blocked',
    substrate: 'none',
    capability: unconfined(platform, reason),
    fallbackReason: 'active-sandbox-not-shell-contained',
    requiresExplicitUserApproval: false,
    tag: 'active-sandbox-not-shell-contained',
    isAsking: false,
  };
}

/**
 * Network confinement is not required here. A capability without `confines` fails the test, since
 * an absent value is not `true`.
 */
export const isShellContained = ({ kind, confines }: SandboxCapability): boolean =>
  kind === 'asrt' && confines?.filesystem === true && confines.process === true;

export const unconfined = (platform: string, reason: string): SandboxCapability =>
  frozenCapability({
    kind: 'none',
    confidence: 'verified',
    platform,
    reason,
    confines: { filesystem: false, network: false, process: false },
  });

/**
 * Freezes a copy, so the caller's object stays changeable. `confines` is copied and frozen
 * separately because `Object.freeze` does not reach nested objects.
 */
export const frozenCapability = ({ confines, ...capability }: SandboxCapability): SandboxCapability =>
  Object.freeze({ ...capability, ...(confines && { confines: Object.freeze({ ...confines }) }) });

/** For remembered answers. Why nothing confines a command may be said in other words; what confines it may not change. */
export function hostShellExecutionPlanCacheKey(plan: HostShellExecutionPlan): string {
  // The fields are written out one by one to fix their order, since `JSON.stringify` follows
  // insertion order and equal plans must give equal text. A new plan field that matters to an
  // answer has to be added here by hand.
  const { confidence, confines, kind, platform } = plan.capability;
  const text = JSON.stringify({
    capability: {
      confidence,
      confines: confines
        ? { filesystem: confines.filesystem, network: confines.network, process: confines.process }
        : null,
      kind,
      platform,
    },
    fallbackReason: plan.fallbackReason,
    identity: plan.identity,
    mode: plan.mode,
    sandboxed: plan.sandboxed,
    substrate: plan.substrate,
    platform: plan.platform,
    requestedSandbox: plan.requestedSandbox,
    executionRequest: plan.executionRequest,
    requiresExplicitUserApproval: plan.requiresExplicitUserApproval,
    version: plan.version,
  });
  return `host-shell-execution-plan-cache/v4:${sha256Hex(text)}`;
}

export type PlanProjection = Omit<HostShellExecutionPlan, 'capability'> & {
  readonly capability: Omit<SandboxCapability, 'reason'>;
};

/**
 * Weak keys let a plan and its view be collected once nobody else holds them. The lookup goes by
 * object, so an equal plan built anew gets a view of its own.
 */
const projections = new WeakMap<HostShellExecutionPlan, PlanProjection>();
const issuedProjections = new WeakSet<object>();

/** What cards and audit rows show of a plan. */
export function hostShellExecutionPlanProjection(plan: HostShellExecutionPlan): PlanProjection {
  const known = projections.get(plan);
  if (known) return known;
  const { capability, ...facts } = plan;
  // Only the capability's reason is dropped. The plan's own fields, the fallback reason among
  // them, stay visible.
  const { reason: _reason, confines, ...shown } = capability;
  const projection = Object.freeze({
    ...facts,
    capability: Object.freeze({ ...shown, ...(confines && { confines: Object.freeze({ ...confines }) }) }),
  });
  projections.set(plan, projection);
  issuedProjections.add(projection);
  return projection;
}

/**
 * Tells a view issued in this process from a look-alike. One that went through JSON or a spread no
 * longer counts.
 */
export const isHostShellExecutionPlanProjection = (value: unknown): value is PlanProjection =>
  typeof value === 'object' && value !== null && issuedProjections.has(value);
