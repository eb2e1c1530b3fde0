/*
 * Takes a tool call from the model's request to its result. `runToEnd` finds the tool, leases its
 * plugin generation and hands over to `runAdmitted`, which goes through `STEPS`, passes the resume
 * gates, executes and writes the answer. The steps share one `ToolCall` and change it as they go,
 * which is why their order counts. Refusals and most errors come back as results, not exceptions;
 * instead of a result the caller may get a control that asks the model for a rationale. A command
 * stopped by the sandbox may go the whole way a second time.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../i18n/runtime.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { RationaleRequiredControl } from '../conversation/rationale-ports.ts';
import { PermissionContractError } from '../permissions/contracts.ts';
import { decideCall } from './decision/decide-call.ts';
import { executeCall } from './execution-attempt.ts';
import type { PermissionContext, ToolExecutionResult, ToolRecord, ToolUseResult } from './contracts.ts';
import { answerCancelled, answerExecuted, answerRefused, type CallEnd } from './finish-call.ts';
import { currentToolInvocation } from './invocation-context.ts';
import type { GenerationLease } from './ports.ts';
import {
  checkInput,
  deriveFacts,
  limitRate,
  placeShellInput,
  runInProcessHooks,
  runScriptPreHooks,
} from './prepare-call.ts';
import { trustLevelOf } from './rate-limiter.ts';
import { finishResume, passResumeGates } from './rationale/sealed-resume.ts';
import { CallRefusal, type CallRequest, type CallServices, ToolCall } from './tool-call.ts';

// The one way on which a tool call becomes an effect. The order of the steps is what they rely on: what is decided about
// is the input that runs, and whoever is asked is asked last.

const STEPS: readonly ((call: ToolCall) => void | Promise<void>)[] = [
  checkInput,
  limitRate,
  runInProcessHooks,
  placeShellInput,
  deriveFacts,
  runScriptPreHooks,
  decideCall,
];

export async function runToolCall(
  services: CallServices,
  request: CallRequest,
): Promise<ToolUseResult | RationaleRequiredControl> {
  const outcome = await runToEnd(services, request);
  // A control has no `result` field and is passed on as it is.
  return 'result' in outcome ? outcome.result : outcome;
}

async function runToEnd(services: CallServices, request: CallRequest): Promise<CallEnd | RationaleRequiredControl> {
  const startedAt = performance.now();
  const { toolUse, options } = request;
  const offered = options.getOfferedToolNames?.();
  // Without a list of offered tools each registered one can be called. With a list, a tool that is
  // not on it is treated just like one that does not exist.
  const tool = !offered || offered.has(toolUse.name) ? services.toolRegistry.findByName(toolUse.name) : undefined;
  if (!tool) return notRun(await answerUnknownTool(services, request, startedAt));
  const call = new ToolCall(services, request, {
    tool,
    startedAt,
    trust: trustLevelOf(tool.source),
    cwd: options.executionCwd ?? currentToolInvocation()?.executionCwd ?? process.cwd(),
    permissionContext: permissionContextOf(services, request),
  });
  const lease = await admit(call, tool);
  // Admission answers with a lease or, when it fails, with a finished tool result; only the result
  // has a `tool_use_id`.
  if ('tool_use_id' in lease) return notRun(lease);
  try {
    return await lease.run(() => runAdmitted(call));
  } finally {
    // Runs for each outcome, also for a control or a thrown error. The shell is disposed of while
    // the lease is still held, and the lease goes last.
    call.shell?.dispose?.();
    await lease.release();
  }
}

const notRun = (result: ToolUseResult): CallEnd => ({ result, hasRun: false });

function permissionContextOf(
  { approvalGate }: CallServices,
  { options, rationaleBatch, resume }: CallRequest,
): PermissionContext {
  // Later spreads win: a given context replaces the `unknown` origin, but a missing approval gate
  // makes approvals unavailable whatever that context says.
  return {
    trustOrigin: 'unknown',
    ...options.permissionContext,
    ...(!approvalGate && { approvalSurface: 'unavailable' }),
    ...((rationaleBatch || resume) && { rationaleAvailable: true }),
  };
}

/**
 * Stands in for tools without a plugin generation, so that `runToEnd` needs no separate path for
 * them.
 */
const NO_LEASE: GenerationLease = { run: (work) => work(), release: () => undefined };

/** The generation of a plugin stays alive for as long as one of its tools is at work. */
async function admit(call: ToolCall, { pluginGeneration }: ToolRecord): Promise<GenerationLease | ToolUseResult> {
  if (!pluginGeneration) return NO_LEASE;
  const { pluginId, generationId } = pluginGeneration;
  try {
    const access = call.services.pluginGenerationAccess?.();
    if (!access) throw new Error('plugin generation access is unavailable');
    // The `await` brings a rejected lease into the `catch` below, where it becomes a tool result;
    // without it the error would leave this function.
    return await access.acquireExact(pluginId, generationId);
  } catch (error) {
    const content = `Plugin generation admission denied: ${errorMessageOf(error)}`;
    const { tool, request, meta, startedAt } = call;
    await auditWithoutPermission(call.services, request, { tool, content, startedAt });
    // This is the only callback such a call gets, since `onToolStart` is sent later, in
    // `runAdmitted`.
    request.options.callbacks?.onToolEnd?.(tool.name, content, true, meta, undefined, since(startedAt));
    return failure(request, content, startedAt);
  }
}

async function runAdmitted(call: ToolCall): Promise<CallEnd | RationaleRequiredControl> {
  const { tool, input, meta, request } = call;
  request.options.callbacks?.onToolStart?.(tool.name, input, meta);
  let executed: ToolExecutionResult;
  try {
    for (const step of STEPS) {
      // An abort takes effect between steps: a step that is under way has to notice the signal
      // itself.
      call.signal?.throwIfAborted();
      await step(call);
    }
    // A step has left a question for the model. The tool must not run before it is answered, so
    // this returns ahead of the gates and the execution.
    if (call.control) return call.control;
    call.signal?.throwIfAborted();
    // The gates come after the decision and directly before execution, so a call that was refused
    // on the way never reaches them.
    await passResumeGates(call);
    executed = await executeCall(call);
  } catch (error) {
    // A broken permission contract is not an answer for the model: it goes up to the caller, while
    // `runToEnd` still releases the lease.
    if (error instanceof PermissionContractError) throw error;
    await finishResume(call, false);
    // Asked before the kind of error, because after an abort any failure is reported as a
    // cancellation.
    if (call.signal?.aborted) return answerCancelled(call, error);
    return answerRefused(call, error instanceof CallRefusal ? error : new CallRefusal(errorMessageOf(error)));
  }
  // Outside the `try`, so an error while finishing is not reported as a refusal of a tool that has
  // in fact run.
  await finishResume(call, !executed.isError);
  const end = await answerExecuted(call, executed);
  // The first run is answered in full before a retry is considered, and its answer stands when no
  // retry comes about.
  return (await retryOutsideSandbox(call, executed)) ?? end;
}

const RETRY_REASON =
  'The filesystem sandbox blocked this command. It may already have performed part of the operation; this approval retries the same command without filesystem isolation.';

/** The sandbox stopped the command half way: the user may let the same one run without it. */
async function retryOutsideSandbox(call: ToolCall, executed: ToolExecutionResult): Promise<CallEnd | undefined> {
  const { shell, signal, request, input, tool, services } = call;
  const cwd = executed.isError ? shell?.blockedFolder?.(executed.metadata) : undefined;
  // A retry needs a folder named by the shell, a call that is still wanted and a person who can be
  // asked. A resumed call is not retried.
  if (cwd === undefined || signal?.aborted || request.resume || !call.canAskPerson) return undefined;
  const { rationaleBatch: _batch, ...own } = request; // the question is for the user, not for the model
  // The retry takes the whole route under new ids, so its changed input is checked and decided
  // about like that of any other call. The three added fields override those of the first input.
  const again = await runToEnd(services, {
    ...own,
    batchId: randomUUID(),
    toolUse: {
      id: randomUUID(),
      name: tool.name,
      input: { ...input, cwd, executionMode: 'host', justification: RETRY_REASON },
    },
  });
  // Without a result there is nothing to show, so the answer of the first run is used.
  if (!('result' in again)) return undefined;
  // Refused, it must not hide what the command printed before it was stopped.
  const content = again.hasRun ? again.result.content : `${executed.output}\n\n${again.result.content}`;
  // The model knows only its own request, so the result carries the first call's id. `hasRun` is
  // true even if the retry was refused, because the first attempt did run.
  return { hasRun: true, result: { ...again.result, content, tool_use_id: call.meta.toolUseId } };
}

/** Also for a tool that exists and was not offered: the model can name whatever it likes. */
async function answerUnknownTool(
  services: CallServices,
  request: CallRequest,
  startedAt: number,
): Promise<ToolUseResult> {
  const { toolUse, batchId, displayOrder, options } = request;
  const { name } = toolUse;
  const content = t('be_executor.toolNotFound', { name });
  await auditWithoutPermission(services, request, { content: t('be_executor.toolNotFoundAudit'), startedAt });
  const meta = { groupId: batchId, toolUseId: toolUse.id, displayOrder };
  options.callbacks?.onToolEnd?.(name, content, true, meta, undefined, since(startedAt));
  return failure(request, content, startedAt);
}

async function auditWithoutPermission(
  { audit, permissionManager }: CallServices,
  { toolUse, options }: CallRequest,
  { tool, content, startedAt }: { tool?: ToolRecord; content: string; startedAt: number },
): Promise<void> {
  // These calls failed before any decision was made, so the denial is written here by hand, with
  // the text the model gets or a fixed one for unknown tools.
  const { sessionId, permissionContext } = options;
  const source = tool?.source ?? 'builtin';
  await audit.auditToolCall({
    sessionId,
    toolName: toolUse.name,
    source,
    trust: tool ? trustLevelOf(source) : 'high',
    input: toolUse.input,
    output: content,
    isError: true,
    isDenied: permissionContext !== undefined,
    startedAt,
    decision: { decision: 'deny', reason: content },
    rateLimitRemaining: Infinity,
    trustOrigin: permissionContext?.trustOrigin,
    audit: { toolUseId: toolUse.id },
  });
  const entry = { toolName: toolUse.name, source, category: 'write', inputSummary: '', reason: content } as const;
  // Both the manager and its list are optional; without them only the audit entry above is
  // written.
  await permissionManager
    ?.getRecentlyDenied?.()
    ?.append({ ...entry, ...(sessionId !== undefined && { sessionId }) })
    .catch(() => undefined); // it is only a list
}

const since = (startedAt: number) => Math.round(performance.now() - startedAt);

const failure = ({ toolUse }: CallRequest, content: string, startedAt: number): ToolUseResult => ({
  tool_use_id: toolUse.id,
  content,
  is_error: true,
  durationMs: since(startedAt),
});
