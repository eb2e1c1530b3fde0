/*
 * Turns plain facts into decisions: whether to activate the sandbox, what status to show for it,
 * how far a network grant may reach and what a platform can confine. The gate's action and reason
 * become part of the boot outcome, which the status later weighs against the present settings and
 * the shell's plan. In both functions the first check that fits wins, so the order of the checks
 * is part of the rules.
 */
import type { Confinement, SandboxBootOutcome, ShellPlanFallback, ShellPlanMode } from './contracts.ts';

// Small decisions that the start, the status in the settings and the network questions share. None keeps any state.

export interface GateFacts {
  readonly settingOn: boolean;
  /** The environment asks for the sandbox: then the host does without it only on Windows. */
  readonly explicitEnv: boolean;
  /**
   * The caller also passes false when everything was there but the start failed.
   */
  readonly depsOk: boolean;
  readonly platform: string;
}

export type GateDecision = Pick<SandboxBootOutcome, 'action' | 'reason'>;

export function decideSandboxGate({ settingOn, explicitEnv, depsOk, platform }: GateFacts): GateDecision {
  // Comes first, so a sandbox that nobody asked for stays off even where it could run.
  if (!settingOn && !explicitEnv) return { action: 'skip', reason: 'gate-off' };
  if (depsOk) return { action: 'activate', reason: 'deps-present' };
  // Must stay above the check of `explicitEnv`: with that true and `depsOk` false, Windows gets
  // "degrade", while Linux goes on to "abort".
  if (platform === 'win32') return { action: 'degrade', reason: 'degrade-windows-not-installed' };
  if (explicitEnv) return { action: 'abort', reason: 'abort-explicit-cannot-activate' };
  return { action: 'degrade', reason: 'degrade-default-cannot-activate' };
}

export const shouldWarnHostClassifyInterlock = (facts: {
  readonly hostClassifiesRisk: boolean;
  readonly sandboxActive: boolean;
}): boolean => facts.hostClassifiesRisk && !facts.sandboxActive;

export interface ShellSandboxFacts {
  readonly platformSupported: boolean;
  readonly setting: boolean;
  readonly envForced: boolean;
  /**
   * What was wanted at the start; where it differs from `setting` or `envForced` now, the status
   * can be pending.
   */
  readonly requestedAtBoot: boolean;
  /**
   * Null as long as the start has recorded no outcome, which shows as "unknown".
   */
  readonly boot: SandboxBootOutcome | null;
  readonly shellPlanMode: ShellPlanMode;
  readonly shellPlanFallback: ShellPlanFallback;
}

export type ShellSandboxState = 'unsupported' | 'unknown' | 'pending-on' | 'pending-off' | 'off' | 'on' | 'unavailable';

export interface ShellSandboxStatus {
  readonly setting: boolean;
  readonly envForced: boolean;
  readonly state: ShellSandboxState;
  readonly causes: readonly string[];
}

/** Throws for facts that can't come together: a status must not be guessed. */
export function describeShellSandboxStatus(facts: ShellSandboxFacts): ShellSandboxStatus {
  const { setting, envForced } = facts;
  const [state, causes = []] = stateOf(facts);
  // Copied, so that a caller who changes the list doesn't change the boot outcome.
  return { setting, envForced, state, causes: [...causes] };
}

function stateOf(facts: ShellSandboxFacts): [ShellSandboxState, (readonly string[])?] {
  const { boot, requestedAtBoot, shellPlanMode: mode, shellPlanFallback: fallback } = facts;
  const isRequested = facts.setting || facts.envForced;
  if (!facts.platformSupported) return ['unsupported', ['platform-unsupported']];
  if (!boot) return ['unknown'];
  // Switched on after the start: it needs the next one.
  if (isRequested && !requestedAtBoot) return ['pending-on'];
  // Switched off after the start is pending only while the shell's plan still uses the sandbox; a
  // plain plan means that it is off already.
  if (!isRequested) return [requestedAtBoot && mode === 'asrt' ? 'pending-off' : 'off'];
  // The shell's plan outranks the gate here, so the boot action is not looked at.
  if (mode === 'asrt') return ['on'];
  const { action, reason, causes } = boot;
  if (action === 'degrade' || action === 'abort') {
    if (causes.length === 0) {
      throw new Error(`describeShellSandboxStatus: boot ${action} (${reason}) recorded no cause`);
    }
    return ['unavailable', causes];
  }
  // From here on the gate has not failed, so only the fallback can tell why the shell is outside
  // the sandbox.
  if (fallback === 'windows-partial-shell-acl-unsafe') return ['unavailable', ['windows-shell-not-contained']];
  if (fallback === 'active-sandbox-not-shell-contained') return ['unavailable', ['shell-not-contained']];
  throw new Error(
    `describeShellSandboxStatus: shell sandbox requested at boot, gate ${action}, but the shell plan is ${mode}/${fallback}`,
  );
}

/**
 * Makes a copy with its own list of causes, and leaves `onSignal` out altogether when it is
 * undefined.
 */
export const sandboxBootOutcomeView = ({
  action,
  reason,
  onSignal,
  causes,
}: SandboxBootOutcome): SandboxBootOutcome => ({
  action,
  reason,
  ...(onSignal !== undefined && { onSignal }),
  causes: [...causes],
});

export type EgressIdentity = 'kernel-channel' | 'shared';

/** Who can't be told apart from others for sure gets nothing that outlives the conversation. */
export const maxEgressGrantScope = (identity: EgressIdentity): 'always' | 'session' =>
  identity === 'kernel-channel' ? 'always' : 'session';

/**
 * For example, linux with "partial" confines files and network but not processes; an unlisted
 * platform confines nothing, even with "full".
 */
export function sandboxConfinementForPlatform(platform: string, kind: 'none' | 'full' | 'partial'): Confinement {
  const isSupported = ['darwin', 'linux', 'win32'].includes(platform) && kind !== 'none';
  return { filesystem: isSupported, process: isSupported && kind === 'full', network: isSupported };
}
