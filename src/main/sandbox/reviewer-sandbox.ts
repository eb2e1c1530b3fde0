/*
 * Works out for one tool call where it runs, what confines it there and whether it is wrapped, and
 * hands this to a reviewer as one record. The substrate and the capability are chosen first, from
 * the call and the shared sandbox state, and the wrapped flag is then derived from both. Separate
 * helpers decide whether a capability may lower the risk of a category and put a capability into
 * one line of prompt text.
 */
import type { ToolCategory, ToolSource } from '../../shared/approval.ts';
import { t } from '../../i18n/runtime.ts';
import type { HostShellExecutionPlan, SandboxCapability } from './contracts.ts';
import {
  frozenCapability,
  hostShellExecutionPlanProjection,
  type PlanProjection,
  unconfined,
} from './host-shell-plan.ts';
import { sandboxState, type SandboxState } from './sandbox-state.ts';

// What a reviewer of tool calls is told about where a call acts.

/** A container that is thrown away afterwards. */
export interface DisposableSubstrate {
  readonly kind: string;
  readonly platform?: string;
}

export interface ReviewedCall {
  readonly source: ToolSource;
  readonly toolName: string;
  readonly mcpServerId?: string;
  readonly workerId?: string;
  readonly pluginId?: string;
  readonly hostShellExecutionPlan?: HostShellExecutionPlan;
  readonly disposableSubstrate?: DisposableSubstrate;
}

export interface ReviewerSandboxFacts {
  readonly source: ToolSource;
  readonly substrate: 'disposable-container' | 'host-shell' | 'mcp-worker' | 'plugin-worker' | 'in-process';
  /**
   * Says whether the sandbox wraps the process of this call. It is separate from the capability: a
   * disposable container confines a call and still leaves this false.
   */
  readonly wrapped: boolean;
  readonly mcpServerId?: string;
  readonly pluginId?: string;
  readonly workerId?: string;
  /**
   * Present for shell calls that brought a plan, and then as the view without the capability's
   * reason.
   */
  readonly hostShellExecutionPlan?: PlanProjection;
  readonly disposableSubstrate?: DisposableSubstrate;
  readonly capability: SandboxCapability;
}

const SHELL_TOOLS = new Set(['bash', 'powershell']);

/** The user's own terminals are theirs: nothing confines them. */
export const HOST_TERMINAL_SANDBOX_CAPABILITY: SandboxCapability = unconfined(
  process.platform,
  'host terminal of the user, not confined',
);

/**
 * Remembers the capability objects made below, so that a check can go by origin and not by fields
 * that anyone could fill in.
 */
const disposable = new WeakSet<object>();

/**
 * Each call makes and registers a new frozen object. The platform is `linux` unless the container
 * names another.
 */
export function disposableContainerCapability({ kind, platform = 'linux' }: DisposableSubstrate): SandboxCapability {
  const capability = frozenCapability({
    kind: 'disposable-container',
    confidence: 'verified',
    platform,
    reason: `the call runs in a disposable container (${kind})`,
    confines: { filesystem: true, network: true, process: true },
  });
  disposable.add(capability);
  return capability;
}

export const isDisposableSubstrateCapability = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && disposable.has(value);

/** Whether a reviewer may call a call less risky than the rules do, because of where it runs. */
export function sandboxRelaxesCategory(capability: SandboxCapability, category: ToolCategory): boolean {
  // A capability that is merely `assumed`, such as one foreseen from the last start, relaxes
  // nothing. Neither do the kinds `partial` and `fs-only`, whatever they claim to confine.
  const { kind, confidence, confines } = capability;
  if (confidence !== 'verified' || !confines || (kind !== 'asrt' && kind !== 'disposable-container')) return false;
  if (category === 'network') return false; // what leaves the computer is the same from wherever it leaves
  // File confinement is needed for every remaining category, and a shell needs process confinement
  // as well, as it can start other programs.
  return confines.filesystem && (category !== 'shell' || confines.process);
}

/** Changes whenever a reviewer would be told something else. */
export const resolveReviewerSandboxCacheState = (state: SandboxState = sandboxState): string =>
  state.getSandboxGeneration();

export function resolveReviewerSandboxCapability(
  call: ReviewedCall,
  state: SandboxState = sandboxState,
): ReviewerSandboxFacts {
  const { source, mcpServerId, pluginId, workerId, hostShellExecutionPlan: plan, disposableSubstrate } = call;
  // The source is compared too, so a tool of an extension or MCP server that is also called `bash`
  // does not count as the host's shell.
  const isShell = source === 'builtin' && SHELL_TOOLS.has(call.toolName);
  const substrate = substrateOf(call, isShell);
  const capability = capabilityOf(call, isShell, state);
  // Optional fields are left out, not set to `undefined`. The capability is copied, so the record
  // does not share its outer object with the state or the plan.
  return {
    source,
    substrate,
    wrapped: isWrapped(call, substrate, capability, state),
    ...(mcpServerId !== undefined && { mcpServerId }),
    ...(pluginId !== undefined && { pluginId }),
    ...(workerId !== undefined && { workerId }),
    ...(isShell && plan && { hostShellExecutionPlan: hostShellExecutionPlanProjection(plan) }),
    ...(disposableSubstrate && { disposableSubstrate }),
    capability: { ...capability },
  };
}

/**
 * The container is asked about first, because it takes precedence over every source, the shell
 * included.
 */
function substrateOf({ source, disposableSubstrate }: ReviewedCall, isShell: boolean) {
  if (disposableSubstrate) return 'disposable-container';
  if (isShell) return 'host-shell';
  if (source === 'mcp') return 'mcp-worker';
  return source === 'plugin' ? 'plugin-worker' : 'in-process';
}

function capabilityOf(call: ReviewedCall, isShell: boolean, state: SandboxState): SandboxCapability {
  if (call.disposableSubstrate) return disposableContainerCapability(call.disposableSubstrate);
  // The call's own plan comes first, since it describes how this command was ruled to run. The
  // state's current plan stands in only when the call has none.
  if (isShell) return (call.hostShellExecutionPlan ?? state.getHostShellExecutionPlan()).capability;
  const found = confinedProcessOf(call, state);
  // Being listed as wrapped is not enough: if the detected capability is of another kind, the call
  // is reported as unconfined.
  if (found?.capability.kind === 'asrt') {
    const { capability, what } = found;
    return { ...capability, reason: `${what} — ${capability.reason}` };
  }
  return unconfined(
    state.detectSandboxCapability().platform,
    call.source === 'builtin'
      ? 'in-process builtin tool — not ASRT-wrapped (isolation=none)'
      : 'plugin/MCP worker not ASRT-wrapped (isolation=none)',
  );
}

function confinedProcessOf(
  { source, toolName, mcpServerId, pluginId, workerId }: ReviewedCall,
  state: SandboxState,
): { capability: SandboxCapability; what: string } | undefined {
  // Put off until needed, so the worker capability is looked up only for calls that turn out to be
  // listed.
  const worker = () => state.detectPluginWorkerSandboxCapability();
  if (source === 'builtin') {
    const what = 'workspace terminal shell ASRT-wrapped';
    return toolName === 'terminal_run' ? { capability: state.detectSandboxCapability(), what } : undefined;
  }
  if (source === 'plugin' && pluginId !== undefined) {
    // A match on the exact worker goes before the wider one on the extension, so the reason names
    // the worker where possible.
    if (workerId !== undefined && state.wrappedPluginWorkers.has(pluginId, workerId)) {
      return { capability: worker(), what: `plugin worker '${pluginId}/${workerId}' ASRT-wrapped` };
    }
    if (!state.confinedPluginChildren.has(pluginId)) return undefined;
    // A confined child gets the same capability as a worker, but `isWrapped` stays false for it
    // unless its worker is listed too.
    return { capability: worker(), what: `plugin child '${pluginId}' ASRT-confined` };
  }
  if (source === 'mcp' && mcpServerId !== undefined && state.wrappedMcpServers.has(mcpServerId)) {
    return { capability: worker(), what: `external MCP stdio worker '${mcpServerId}' ASRT-wrapped` };
  }
  return undefined;
}

function isWrapped(
  { hostShellExecutionPlan, mcpServerId, pluginId, workerId }: ReviewedCall,
  substrate: ReviewerSandboxFacts['substrate'],
  { kind }: SandboxCapability,
  state: SandboxState,
): boolean {
  switch (substrate) {
    case 'host-shell':
      // The plan's mode settles it when there is one; without it, the kind of capability taken
      // from the state does.
      return hostShellExecutionPlan ? hostShellExecutionPlan.mode === 'asrt' : kind === 'asrt';
    case 'mcp-worker':
      return kind === 'asrt' && mcpServerId !== undefined && state.wrappedMcpServers.has(mcpServerId);
    case 'plugin-worker':
      return (
        kind === 'asrt' &&
        pluginId !== undefined &&
        workerId !== undefined &&
        state.wrappedPluginWorkers.has(pluginId, workerId)
      );
    case 'disposable-container':
    case 'in-process':
      return false;
  }
}

/**
 * Gives for example `executionSandbox=asrt (verified, linux) confines[net:✓ fs:✓ proc:✓] —
 * bubblewrap`. Without `confines` the bracket is left out, so unknown confinement does not read as
 * none.
 */
export function formatSandboxCapabilityForPrompt({
  kind,
  confidence,
  platform,
  confines,
  reason,
}: SandboxCapability): string {
  const mark = (isConfined: boolean) => (isConfined ? '✓' : '✗');
  const shown = confines
    ? ` confines[net:${mark(confines.network)} fs:${mark(confines.filesystem)} proc:${mark(confines.process)}]`
    : '';
  return `executionSandbox=${labelOf(kind)} (${confidence}, ${platform})${shown} — ${reason}`;
}

/**
 * Only the two incomplete kinds have translated labels; the others appear under their own names.
 */
function labelOf(kind: SandboxCapability['kind']): string {
  switch (kind) {
    case 'partial':
      return t('be_sandboxCapability.partialLabel');
    case 'fs-only':
      return t('be_sandboxCapability.fsOnlyLabel');
    default:
      return kind;
  }
}
