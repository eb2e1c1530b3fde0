/*
 * Runs a call that has been decided on, and turns whatever comes of it into a result or an error.
 * Each attempt runs under a time ceiling, repeats the last checks, and then starts the tool inside
 * an invocation context that collects its effects. If those checks call for a late approval, the
 * person is asked and a new attempt begins. A stopped tool gets a short grace period, after which
 * the answer says whether it may still be running.
 */
import { t } from '../../i18n/runtime.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { refreshRemoteControllerBoundToSession } from '../../shared/remote-controller.ts';
import { runWithAgentObservationInvocation } from '../conversation/agent-observation.ts';
import { askPerson } from './decision/ask-person.ts';
import { createBrowserSiteGuard } from './decision/browser-site-guard.ts';
import { type CeilingOutcome, resolveEffectiveCeilingMs, runWithCeiling } from './ceiling.ts';
import type { ToolExecutionContext, ToolExecutionResult } from './contracts.ts';
import { currentToolInvocation, runInToolInvocation, type ToolInvocation } from './invocation-context.ts';
import { assertStillAllowed, CONTROLLER_REVOKED, LateApprovalNeeded } from './last-check.ts';
import { createNetworkGuard } from './decision/network-guard.ts';
import { logPermissionShadow } from './audit/permission-shadow.ts';
import { CallRefusal, type ToolCall } from './tool-call.ts';

/** How long a tool that was told to stop may take until the answer says that it perhaps still runs. */
const SETTLING_MS = { awaited: 30_000, other: 1_000 };

/** The turn was stopped while the tool ran. */
export class CallCancelled extends Error {
  /**
   * Tells whoever catches this that the tool hadn't settled within its grace period, so its
   * changes may still be under way.
   */
  readonly mayStillRun: boolean;

  constructor(mayStillRun: boolean) {
    super('the call was cancelled');
    this.name = 'CallCancelled';
    this.mayStillRun = mayStillRun;
  }
}

export async function executeCall(call: ToolCall): Promise<ToolExecutionResult> {
  const { requiresCodeCheckpoint } = call.decision ?? {};
  if (!requiresCodeCheckpoint) return attemptUntilDone(call);
  const { runWithCodeCheckpoint } = call.services;
  if (!runWithCodeCheckpoint)
    return call.deny('The write cannot be taken back here, so it did not run.', 'no-checkpoint');
  // The checkpoint spans all attempts, so a late approval and the retry after it fall under the
  // same one.
  return runWithCodeCheckpoint(() => attemptUntilDone(call));
}

async function attemptUntilDone(call: ToolCall): Promise<ToolExecutionResult> {
  const { tool, input, signal } = call;
  const ceilingMs = resolveEffectiveCeilingMs(tool, input);
  for (;;) {
    // The tool gets the signal made for this attempt, not the turn's own. A retry therefore starts
    // with a new signal and the full ceiling.
    const outcome = await runWithCeiling((own) => attempt(call, own), ceilingMs, signal, tool.name);
    if (outcome.ok) return outcome.value;
    if (outcome.reason !== 'error') return settle(call, outcome);
    // Only a late approval leads to another round. The person is asked outside the ceiling, so the
    // time they take isn't charged to the tool.
    if (!(outcome.error instanceof LateApprovalNeeded)) throw outcome.error;
    await askPerson(call);
  }
}

/** A tool that ends in time after all is answered with what it did. */
async function settle(
  { tool, category }: ToolCall,
  { reason, error, settlement }: Exclude<CeilingOutcome<ToolExecutionResult>, { ok: true }>,
): Promise<ToolExecutionResult> {
  // A tool that declares it gets 30 seconds to settle, others get one.
  const last = await settledWithin(settlement, tool.awaitCancellationSettlement ? 'awaited' : 'other');
  if (last?.ok) return last.value;
  // A tool that failed within the grace period has ended, and one without a settlement has nothing
  // to wait for; neither gets the note. A 'write' tool still silent after its second does, a
  // 'read' tool doesn't, since it changes nothing.
  const mayStillRun = !last && settlement !== undefined && category !== 'read';
  if (reason === 'user-abort') throw new CallCancelled(mayStillRun);
  const note = mayStillRun ? ` ${t('be_executor.mayStillRun', { name: tool.name })}` : '';
  return { output: error.message + note, isError: true };
}

async function settledWithin<T>(settlement: Promise<T> | undefined, kind: keyof typeof SETTLING_MS) {
  const late = Promise.withResolvers<undefined>();
  const timer = setTimeout(() => late.resolve(undefined), SETTLING_MS[kind]);
  try {
    // With no settlement the race ends at once with undefined, without waiting for the timer.
    return await Promise.race([settlement, late.promise]);
  } finally {
    // Otherwise the timer would stay pending for up to 30 seconds after the tool had settled.
    clearTimeout(timer);
  }
}

async function attempt(call: ToolCall, signal: AbortSignal): Promise<ToolExecutionResult> {
  const { tool, permissionContext, sessionId, request } = call;
  // The authority of a remote controller is refreshed before anything else, so a revoked one is
  // turned away before any effect is noted.
  if (!(await refreshRemoteControllerBoundToSession(permissionContext.remoteControllerAuthority, sessionId))) {
    call.deny(CONTROLLER_REVOKED, CONTROLLER_REVOKED);
  }
  // The new invocation isn't entered yet, so this reaches the enclosing one: a tool that calls
  // another has, say, 'write:note' noted among its own effects.
  currentToolInvocation()?.noteEffect(`${call.category}:${tool.name}`);
  const effects = new Set<string>();
  return runInToolInvocation(invocationOf(call, signal, effects), async () => {
    // These checks stand outside the try below. What they throw has to reach the retry loop, and
    // mustn't become the output of a tool that never ran.
    await assertStillAllowed(call, signal);
    const changed = await request.options.replayRootBinding?.check();
    if (changed !== undefined) throw new CallRefusal(changed);
    // Must come before the tool starts, since the context built for it reads the grant from the
    // call. Each attempt issues its own.
    call.routeGrant = call.shell?.issueRouteGrant();
    try {
      return await runTool(call, signal);
    } catch (error) {
      // After an abort the error goes to the ceiling, which knows why the tool was stopped. Any
      // other failure becomes an error result that the agent can read.
      if (signal.aborted) throw error;
      return { output: failureText(call, error), isError: true };
    } finally {
      // Runs on success and failure alike, because a tool that failed may have had effects before.
      noteEffects(call, effects);
    }
  });
}

/** What changes from here on is this call's doing, and whoever shows the agent's work can tell. */
function runTool(call: ToolCall, signal: AbortSignal): Promise<ToolExecutionResult> {
  const { tool, input, sessionId, meta } = call;
  const run = () => tool.execute(input, contextOf(call, signal));
  // Observation is filed under a session, so without one the tool runs directly.
  if (sessionId === undefined) return run();
  return runWithAgentObservationInvocation({ sessionId, toolUseId: meta.toolUseId }, run, undefined, signal);
}

function invocationOf(call: ToolCall, abortSignal: AbortSignal, effects: Set<string>): ToolInvocation {
  const { tool, meta, sessionId, cwd, permissionContext, issued } = call;
  const { headless, approvalSurface, unattributedApproval } = permissionContext;
  // A call without an issued request has no such evidence, and its fields are then left out.
  const { admissionDenial, floor, exfiltration } = issued?.pipelineRequest ?? {};
  return {
    toolName: tool.name,
    toolUseId: meta.toolUseId,
    sessionId,
    executionCwd: cwd,
    headless: headless === true,
    ...(approvalSurface && { approvalSurface }),
    ...(unattributedApproval && { unattributedApproval }),
    abortSignal,
    permissionContext,
    permissionEvidence: {
      ...(admissionDenial && { admissionDenial }),
      ...(floor && { floor }),
      ...(exfiltration && { exfiltration }),
      ...(permissionContext.manualRerun && { manualRerun: true }),
      ...(permissionContext.ownerUnattended && { ownerUnattended: true }),
      ...(permissionContext.permissionStoreError && { permissionStoreError: permissionContext.permissionStoreError }),
    },
    noteApprovalUnavailable: () => call.noteApprovalUnavailable(),
    // A set, so an effect that is repeated counts once.
    noteEffect: (effect) => void effects.add(effect),
  };
}

function contextOf(call: ToolCall, abortSignal: AbortSignal): ToolExecutionContext {
  const { tool, cwd, sessionId, meta, permissionContext, approvalMemory, services, request, permit, routeGrant } = call;
  const { options } = request;
  const { toolResultChunkReader, callbacks } = options;
  const { keepOutput } = services;
  // The defaults differ on purpose of caution: an unset memoryWriteTainted counts as true, while
  // unset supportsA2AParentDelivery and memoryIncludeUnscoped count as false. Reading stored
  // results and capturing output are offered to builtin tools only, and capturing needs a session
  // as well.
  return {
    cwd,
    abortSignal,
    headless: permissionContext.headless === true,
    extraAllowedDirectories: [...call.allowedDirectories, ...call.openedPaths],
    blockReadsOutsideWorkingDirectories: services.readsAreConfined?.() === true,
    metadata: {
      ...(sessionId !== undefined && { sessionId }),
      toolUseId: meta.toolUseId,
      ...(approvalMemory.kind === 'key' && { approvalMemoryScope: approvalMemory.scope }),
      spawnDepth: options.spawnDepth ?? 0,
      a2aCausalContext: options.a2aCausalContext,
      supportsA2AParentDelivery: options.supportsA2AParentDelivery === true,
      memoryWriteTainted: options.memoryWriteTainted !== false,
      memoryIncludeUnscoped: options.memoryIncludeUnscoped === true,
      ...(options.memoryProject && { memoryProject: options.memoryProject }),
      ...(options.turnMessageId !== undefined && { turnMessageId: options.turnMessageId }),
      ...(options.overlayTriggerOrigin !== undefined && { overlayTriggerOrigin: options.overlayTriggerOrigin }),
      ...(tool.source === 'builtin' && {
        toolResultChunkReader,
        ...(keepOutput &&
          sessionId !== undefined && { toolOutputCaptureFactory: () => keepOutput(sessionId, meta.toolUseId) }),
      }),
    },
    showOutput: (text) => callbacks?.onToolOutput?.(tool.name, text, meta),
    ...(tool.category === 'network' && { authorizeNetworkTarget: createNetworkGuard(call) }),
    authorizeBrowserSite: createBrowserSiteGuard(call),
    ...(permit !== undefined && { hostShellExecutionPermit: permit }),
    ...(routeGrant !== undefined && { executionRouteGrant: routeGrant }),
    ...(isForUsersTerminal(call) && { hostTerminalRoute: { recheck: () => assertStillAllowed(call, abortSignal) } }),
  };
}

/** Between the start of the tool and the first key that it types, the user may have changed their mind. */
const isForUsersTerminal = ({ approvalMemory }: ToolCall): boolean =>
  approvalMemory.kind === 'key' &&
  approvalMemory.scope.kind === 'terminal-command' &&
  approvalMemory.scope.lane === 'manual';

/** A schema lists all that is wrong with an input, each with its place. */
function failureText({ tool }: ToolCall, error: unknown): string {
  // Recognised by its shape, not its class: any error with a list of issues is spelled out, others
  // give just their message.
  const issues: unknown = error instanceof Error && 'issues' in error ? error.issues : undefined;
  if (!Array.isArray(issues)) return errorMessageOf(error);
  // A path of 'items', 0, 'name' with the message 'Required' reads 'items.0.name: Required'; an
  // empty path leaves the message alone. The parts are made strings first, because join throws on
  // a symbol.
  const reason = issues
    .map(({ path, message }: { path: PropertyKey[]; message: string }) =>
      path.length > 0 ? `${path.map(String).join('.')}: ${message}` : message,
    )
    .join('; ');
  return t('be_executor.invalidInput', { name: tool.name, reason });
}

/** What others' tools had the host do while they ran. */
function noteEffects({ tool, meta, services }: ToolCall, effects: ReadonlySet<string>): void {
  // Builtin tools aren't logged here, nor are runs in which nothing was noted.
  if (tool.source === 'builtin' || effects.size === 0) return;
  // A single effect that doesn't start with 'read:' marks the run as mutating: 'read:a' alone
  // doesn't, 'read:a' with 'write:b' does. The declared category is logged beside it for
  // comparison.
  logPermissionShadow(
    {
      event: 'effect-shadow',
      tool,
      declaredCategory: tool.category,
      correlationId: meta.toolUseId,
      hostObservable: true,
      hasMutatingEffect: [...effects].some((effect) => !effect.startsWith('read:')),
      effects: [...effects],
    },
    services.auditLogger,
  );
}
