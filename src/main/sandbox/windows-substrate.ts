/*
 * Checks a Windows substrate for contradictions and turns an accepted one into a frozen record for
 * publication. The two steps are separate: freezing checks nothing, so the assertion has to run
 * first. It throws at the first contradiction, which makes the order of its checks decide the
 * message.
 */
import { isDeepStrictEqual } from 'node:util';
import type { SandboxCapability } from './contracts.ts';
import { frozenCapability } from './host-shell-plan.ts';
import { assertSandboxWindowsExtensionPlan, type WindowsExtensionBackendPlan } from './windows-extension-plan.ts';
import type { EgressIdentity } from './sandbox-gate.ts';

/** What runs commands and extensions on Windows. */
export interface WindowsSubstrate {
  readonly shells: 'mxc' | 'approved-host' | 'none';
  readonly extensions: 'mxc' | 'srt-win' | 'none';
  readonly shellEgressIdentity: EgressIdentity;
  readonly extensionEgressIdentity: EgressIdentity;
  /** The user lets commands reach the local network. */
  readonly shellLocalNetworkAccess: boolean;
  readonly mxc: { readonly state: string };
  readonly extensionPlan?: WindowsExtensionBackendPlan;
}

/** Throws for a substrate that promises more than its evidence gives. */
export function assertWindowsSubstrate(substrate: WindowsSubstrate, mxcCapability?: SandboxCapability): void {
  const { shells, extensions, mxc, extensionPlan, shellLocalNetworkAccess: localNetwork } = substrate;
  const refuse = (why: string) => {
    throw new Error(`setWindowsSandboxSubstrate: ${why}`);
  };
  if (shells === 'mxc' && !mxcCapability) refuse('shells run in MXC but no MXC shell capability was given');
  if (mxcCapability && shells !== 'mxc') {
    // The one case in which a capability may come without MXC shells: they run on the approved
    // host, MXC is available, and local-network access is not allowed.
    const isStandingBy = shells === 'approved-host' && mxc.state === 'available' && localNetwork === false;
    if (!isStandingBy) refuse('an MXC shell capability needs shells: "mxc"');
  }
  // The plan's own fields must be consistent before the checks below rely on them.
  if (extensionPlan !== undefined) assertSandboxWindowsExtensionPlan(extensionPlan);
  // MXC shells are accepted only together with local-network consent; for other shells either
  // boolean will do.
  if (typeof localNetwork !== 'boolean' || (shells === 'mxc' && !localNetwork)) {
    throw new Error('Invalid Windows shell local-network consent');
  }
  const isKnown =
    ['mxc', 'approved-host', 'none'].includes(shells) &&
    ['mxc', 'srt-win', 'none'].includes(extensions) &&
    substrate.shellEgressIdentity === identityOf(shells);
  if (!isKnown) refuse('invalid substrate or shell egress identity');
  // The mere word "mxc" is not enough: a plan must be present and ready.
  if (extensions === 'mxc' && !(extensionPlan?.selectedBackend === 'mxc' && extensionPlan.readiness === 'ready')) {
    refuse('MXC extensions require dedicated ready request evidence');
  }
  // A plan may be absent for "srt-win" or "none", but one that is present must name the same
  // backend.
  if (extensionPlan && extensionPlan.selectedBackend !== extensions) {
    refuse('extension plan contradicts the selected substrate');
  }
  if (substrate.extensionEgressIdentity !== identityOf(extensions)) {
    refuse('extension egress identity contradicts the selected substrate');
  }
  // Such a plan selects "none" and would otherwise pass every check above when extensions is
  // "none".
  if (extensionPlan?.readiness === 'checking') {
    refuse('an extension plan in checking has no settle path and cannot be published');
  }
}

/**
 * Only MXC has an identity of its own; "srt-win", "approved-host" and "none" all give "shared".
 */
const identityOf = (backend: string): EgressIdentity => (backend === 'mxc' ? 'kernel-channel' : 'shared');

export interface PublishedWindowsSubstrate {
  readonly substrate: WindowsSubstrate;
  readonly mxcCapability?: SandboxCapability;
}

export function freezeWindowsSubstrate(
  { extensionPlan, mxc, ...substrate }: WindowsSubstrate,
  mxcCapability: SandboxCapability | undefined,
  previous: PublishedWindowsSubstrate | undefined,
): PublishedWindowsSubstrate {
  // On the first publication this is undefined, equals no plan, and a frozen copy is made.
  const before = previous?.substrate.extensionPlan;
  // Others compare the plan by its identity, so an equal one stays the same object.
  const plan =
    extensionPlan && (isDeepStrictEqual(before, extensionPlan) ? before : Object.freeze({ ...extensionPlan }));
  // The nested mxc record needs its own copy and freeze, since the outer freeze does not reach it.
  // Optional fields are left out rather than set to undefined.
  return {
    substrate: Object.freeze({ ...substrate, mxc: Object.freeze({ ...mxc }), ...(plan && { extensionPlan: plan }) }),
    ...(mxcCapability && { mxcCapability: frozenCapability(mxcCapability) }),
  };
}
