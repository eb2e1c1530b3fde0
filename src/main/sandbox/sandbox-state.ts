/*
 * Keeps the facts that decide how commands and extension processes are confined, and derives shell
 * plans and capabilities from them on request. Setters that affect confinement end in one private
 * step that raises the generation, drops the cached plans and calls the status listener. A plan is
 * built at the first request after such a change and remembered with its generation, so a holder
 * can later tell whether it is still current. Windows adds a published substrate and a separate
 * revision for local-network consent.
 */
import { randomUUID } from 'node:crypto';
import type { HostShellExecutionPlan, SandboxBootOutcome, SandboxCapability } from './contracts.ts';
import { buildHostShellExecutionPlan, frozenCapability, isShellContained, unconfined } from './host-shell-plan.ts';
import { StartedProcesses } from './started-processes.ts';
import type { WindowsExtensionBackendPlan } from './windows-extension-plan.ts';
import {
  assertWindowsSubstrate,
  freezeWindowsSubstrate,
  type PublishedWindowsSubstrate,
  type WindowsSubstrate,
} from './windows-substrate.ts';

// What the sandbox confines right now. Every change begins a new generation, and whatever was planned or allowed under an
// older one no longer counts.

export type WindowsShellStartProbe = () => Promise<boolean>;

export class SandboxState {
  /**
   * Marks in these three sets come and go without beginning a generation or calling the listener.
   */
  readonly wrappedMcpServers = new StartedProcesses();
  readonly wrappedPluginWorkers = new StartedProcesses();
  readonly confinedPluginChildren = new StartedProcesses();

  readonly #platform: string;
  /**
   * A random part per instance keeps generation strings of two states apart even when both have
   * counted to 2.
   */
  readonly #run = randomUUID();
  readonly #plans = new Map<string, HostShellExecutionPlan>();
  /**
   * Not emptied on a change, so an outdated plan is still recognised and its old generation can be
   * read. The weak keys let plans nobody holds be collected.
   */
  readonly #issued = new WeakMap<HostShellExecutionPlan, string>();
  #generation = 0;
  #active: SandboxCapability;
  #bootOutcome: SandboxBootOutcome | undefined;
  #isGatePending = false;
  #isShellRequested = false;
  #isConfinementRequested = false;
  #windows: PublishedWindowsSubstrate | undefined;
  #localNetworkAccess = false;
  #consentRevision = 0;
  #startProbe: WindowsShellStartProbe | undefined;
  #onStatusChange: (() => void) | undefined;

  constructor(platform: string = process.platform) {
    this.#platform = platform;
    this.#active = unconfined(platform, 'No OS sandbox is active.');
  }

  // What confines what.

  detectSandboxCapability(): SandboxCapability {
    return this.#active;
  }

  detectShellSandboxCapability(): SandboxCapability {
    // MXC on Windows covers shells only, so it takes precedence here while
    // detectSandboxCapability() goes on reporting the active capability.
    return this.detectMxcShellCapability() ?? this.#active;
  }

  detectMxcShellCapability(): SandboxCapability | undefined {
    // A capability may be published while shells run on the approved host. It is then only
    // standing by and must not be reported as confining them.
    return this.#windows?.substrate.shells === 'mxc' ? this.#windows.mxcCapability : undefined;
  }

  setActiveSandboxCapability(capability: SandboxCapability): void {
    // Nothing is compared with the former capability: setting an equal one also begins a new
    // generation.
    this.#active = frozenCapability(capability);
    this.#changed();
  }

  getSandboxGeneration(): string {
    return `${this.#run}:${this.#generation}`;
  }

  isActiveSandboxShellContained(): boolean {
    return isShellContained(this.#active);
  }

  isActiveSandboxFilesystemContained(): boolean {
    return this.#active.kind === 'asrt' && this.#active.confines?.filesystem === true;
  }

  isActiveSandboxFilesystemContainedForPluginEffects(): boolean {
    return this.#isConfinementRequested && this.isActiveSandboxFilesystemContained();
  }

  /** Something is confined, but not all that a command can do. */
  isWeakSandbox(): boolean {
    // Looks at the active capability alone; an MXC shell capability plays no part.
    return this.#active.kind !== 'none' && !this.isActiveSandboxShellContained();
  }

  detectPluginWorkerSandboxCapability(): SandboxCapability {
    const none = (reason: string): SandboxCapability => {
      // Leaves out the confines field altogether. The rest pattern yields a new object, which
      // therefore has to be frozen again.
      const { confines: _confines, ...capability } = unconfined(this.#platform, reason);
      return Object.freeze(capability);
    };
    // Comes first, so an active sandbox is not credited to extensions when their confinement was
    // never requested.
    if (!this.#isConfinementRequested) {
      return none('extension confinement not requested at boot (features.pluginWorkerConfinement off)');
    }
    const substrate = this.#windows?.substrate;
    if (substrate?.extensions === 'mxc') {
      return unconfined(
        this.#platform,
        "container selection requires each extension process's native spawn and transport evidence",
      );
    }
    // MXC was requested but nothing was selected, which for a published plan means readiness
    // "unavailable" or "rejected". A fallback to srt-win has extensions "srt-win" and goes on to
    // the active capability.
    if (substrate?.extensions === 'none' && substrate.extensionPlan?.requestedBackend === 'mxc') {
      return none(
        'extension confinement is unavailable for the selected runtime/request; no per-holder isolation is established',
      );
    }
    return this.#active;
  }

  // How commands run.

  /** The same plan as long as nothing has changed: permits hold for the very record that was judged. */
  getHostShellExecutionPlan(executionMode: 'default' | 'host' = 'default'): HostShellExecutionPlan {
    const known = this.#plans.get(executionMode);
    if (known) return known;
    const plan = this.#planWith(this.detectShellSandboxCapability(), executionMode);
    this.#plans.set(executionMode, plan);
    // Nothing is awaited between building and recording, so the generation stored is the one whose
    // facts the plan was built from.
    this.#issued.set(plan, this.getSandboxGeneration());
    return plan;
  }

  /** How commands will run if the sandbox turns out so. No permit holds for it. */
  foreseeHostShellExecutionPlan(capability: SandboxCapability): HostShellExecutionPlan {
    // Skips both the cache and the issued map, so isIssuedHostShellExecutionPlan() answers false
    // for the result.
    return this.#planWith(capability, 'default');
  }

  #planWith(activeCapability: SandboxCapability, executionMode: 'default' | 'host'): HostShellExecutionPlan {
    return buildHostShellExecutionPlan({
      platform: this.#platform,
      requestedSandbox: this.#isShellRequested,
      activeCapability,
      shellSubstrate: this.#windows?.substrate.shells === 'mxc' ? 'mxc' : 'asrt',
      executionMode,
      // Who turned the sandbox off knows about it. Who asked for one and has none is told before each command.
      unavailableSandboxRequiresAsk: this.#isShellRequested && activeCapability.kind === 'none',
    });
  }

  isIssuedHostShellExecutionPlan(plan: HostShellExecutionPlan): boolean {
    // True for outdated plans as well. Whether one still counts takes a comparison of its
    // generation with getSandboxGeneration().
    return this.#issued.has(plan);
  }

  getIssuedHostShellExecutionPlanGeneration(plan: HostShellExecutionPlan): string | undefined {
    return this.#issued.get(plan);
  }

  // What the start decided.

  setSandboxBootOutcome(outcome: SandboxBootOutcome): void {
    // Freezing is shallow, so causes is copied and frozen separately. An outcome informs the
    // listener but begins no generation, and issued plans stay current.
    this.#bootOutcome = Object.freeze({ ...outcome, causes: Object.freeze([...outcome.causes]) });
    this.#isGatePending = false;
    this.#onStatusChange?.();
  }

  getSandboxBootOutcome(): SandboxBootOutcome | undefined {
    return this.#bootOutcome;
  }

  markSandboxGatePendingAtBoot(): void {
    this.#isGatePending = true;
  }

  isSandboxGateUndecidedAtBoot(): boolean {
    return this.#isGatePending && !this.#bootOutcome;
  }

  setShellSandboxRequestedAtBoot(isRequested: boolean): void {
    this.#isShellRequested = isRequested;
    this.#changed();
  }

  isShellSandboxRequestedAtBoot(): boolean {
    return this.#isShellRequested;
  }

  setPluginWorkerConfinementRequestedAtBoot(isRequested: boolean): void {
    this.#isConfinementRequested = isRequested;
    this.#changed();
  }

  isPluginWorkerConfinementRequestedAtBoot(): boolean {
    return this.#isConfinementRequested;
  }

  setSandboxStatusChangeListener(listener: (() => void) | undefined): void {
    // There is one listener at a time: a new one replaces the former, and undefined removes it.
    this.#onStatusChange = listener;
  }

  // Windows.

  setWindowsSandboxSubstrate(substrate: WindowsSubstrate, mxcCapability?: SandboxCapability): void {
    // Checked before anything is assigned, so a refused substrate leaves state, generation and
    // consent as they were.
    assertWindowsSubstrate(substrate, mxcCapability);
    this.#windows = freezeWindowsSubstrate(substrate, mxcCapability, this.#windows);
    // The result is ignored because #changed() follows in either case; one publication thus raises
    // the generation once.
    this.#setLocalNetworkAccess(substrate.shellLocalNetworkAccess);
    this.#changed();
  }

  getWindowsSandboxSubstrate(): WindowsSubstrate | undefined {
    return this.#windows?.substrate;
  }

  getWindowsExtensionBackendPlan(): WindowsExtensionBackendPlan | undefined {
    return this.#windows?.substrate.extensionPlan;
  }

  setWindowsShellLocalNetworkAccess(isAllowed: boolean): void {
    if (this.#setLocalNetworkAccess(isAllowed)) this.#changed();
  }

  isWindowsShellLocalNetworkAccessAllowed(): boolean {
    return this.#localNetworkAccess;
  }

  /** Answers for commands on Windows hold for the consent under which they were given. */
  getWindowsShellConsentRevision(): number {
    return this.#consentRevision;
  }

  isWindowsShellConsentCurrent(revision: number): boolean {
    // Revisions only grow: allowing, withdrawing and allowing again gives 1, 2 and 3, so an answer
    // given under 1 does not revive.
    return revision === this.#consentRevision;
  }

  setWindowsShellStartProbe(probe: WindowsShellStartProbe | undefined): void {
    this.#startProbe = probe;
  }

  async canWindowsShellsStart(): Promise<boolean> {
    // Without a probe the answer is false. A probe that rejects makes this call reject too.
    return (await this.#startProbe?.()) === true;
  }

  #setLocalNetworkAccess(isAllowed: boolean): boolean {
    if (isAllowed === this.#localNetworkAccess) return false;
    this.#localNetworkAccess = isAllowed;
    this.#consentRevision += 1;
    return true;
  }

  #changed(): void {
    this.#generation += 1;
    // Plans go before the listener runs, so a listener that asks for one gets a plan of the new
    // generation.
    this.#plans.clear();
    this.#onStatusChange?.();
  }
}

/** Of this host. */
export const sandboxState = new SandboxState();
