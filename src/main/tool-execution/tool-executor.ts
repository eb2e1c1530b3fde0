/*
 * Carries out the tool calls that a model made in one round and gives back their answers in the
 * order of the calls. `#runInOrder` cuts the list into runs, and a call goes through `executeOne`
 * into `runToolCall`, except for meta tools handed to an intercepting handler. A call ends as a
 * result or as a control that first wants a rationale. In a conversation batch such a control
 * stops the rest, and `executeSealedRationaleResume` takes the held call up again from a sealed
 * request. Batches, resumes and operation grants share one set of services, so one rate limiter
 * and one audit writer serve the whole executor.
 */
import { randomUUID } from 'node:crypto';
import type { RationaleRequiredControl } from '../conversation/rationale-ports.ts';
import type { ToolExecutorPort } from '../conversation/tool-ports.ts';
import { createLogger } from '../logging/logger.ts';
import { AuditLogger } from '../permissions/audit/audit-logger.ts';
import { AuditWriter } from './audit/audit-writer.ts';
import type {
  ConversationBatchOutcome,
  ExecuteOptions,
  InterceptedMetaToolHandler,
  ToolUse,
  ToolUseResult,
} from './contracts.ts';
import { HookRunner } from './in-process-hooks.ts';
import {
  type GrantRequest,
  inspectOperationGrant,
  type InspectedGrant,
  issueOperationGrant,
  type IssueRequest,
} from './decision/operation-grants.ts';
import { runToolCall } from './pipeline.ts';
import type { ToolExecutorServices } from './ports.ts';
import { leavesTimeToJustify } from './rationale/contracts/request-anchor.ts';
import type { RationaleRuntime } from './rationale/rationale-candidate.ts';
import { RateLimiter } from './rate-limiter.ts';
import type { ResumeContext } from './rationale/sealed-resume.ts';
import type { CallRequest, CallServices, RationaleBatch } from './tool-call.ts';

const log = createLogger('permission-shadow');

/** Handled by the conversation itself: they change what the turn can see. */
const META_TOOLS = new Set(['request_plugin', 'tool_search']);

type CallOutcome = ToolUseResult | RationaleRequiredControl;
type RunOne = (toolUse: ToolUse, displayOrder: number) => Promise<CallOutcome>;

/**
 * The two kinds of outcome carry no common tag, so the presence of `tool_use_id` decides. A
 * control must therefore not gain a top-level field of that name, or it would pass for a finished
 * result.
 */
const isResult = (outcome: CallOutcome): outcome is ToolUseResult => 'tool_use_id' in outcome;
const isControl = (outcome: CallOutcome): outcome is RationaleRequiredControl => !isResult(outcome);

/** Runs the tool calls of one conversation. */
export class ToolExecutor implements ToolExecutorPort {
  readonly #services: CallServices;

  constructor(services: ToolExecutorServices) {
    warnOnceAboutShadowLog(services);
    const auditLogger = services.auditLogger ?? new AuditLogger();
    // The spread comes first so that the defaults below replace fields that are absent or
    // undefined. The audit writer gets the same logger that the services carry, fallback included,
    // so both write to one place.
    this.#services = {
      ...services,
      auditLogger,
      hookRunner: services.hookRunner ?? new HookRunner(),
      audit: new AuditWriter(auditLogger, services.scriptHooks),
      rateLimiter: new RateLimiter(),
      // The closure reads `this.#services` when it is called, not here, where the field is still
      // unassigned.
      runAgain: (request) => runToolCall(this.#services, request),
    };
  }

  async executeAll(toolUses: ToolUse[], options: ExecuteOptions = {}): Promise<ToolUseResult[]> {
    const batchId = randomUUID();
    const outcomes = await this.#runInOrder(toolUses, (toolUse, displayOrder) =>
      this.executeOne({ toolUse, batchId, displayOrder, options }),
    );
    // No `rationaleBatch` is passed on this path, so the filter mainly narrows the type. A control
    // that did turn up would be missing from the answers.
    return outcomes.filter(isResult);
  }

  executeConversationTools(toolUses: ToolUse[], options: ExecuteOptions): Promise<ToolUseResult[]> {
    return this.executeAll(toolUses, options);
  }

  async executeConversationBatch(toolUses: ToolUse[], options: ExecuteOptions): Promise<ConversationBatchOutcome> {
    const { rationaleRuntime: runtime, interceptedMetaToolHandler: handler } = options;
    const anchor = runtime && (runtime as RationaleRuntime).requestAnchor;
    // With neither an anchor nor a handler there is nothing to intercept or to justify, so the
    // plain path does, and the batch counts as completed.
    if (!anchor && !handler) {
      return { outcome: 'completed', results: await this.executeAll(toolUses, options) };
    }
    const batchId = randomUUID();
    const originalToolUseIds = toolUses.map(({ id }) => id);
    const completed: ToolUseResult[] = [];
    // The list is replaced after a run, not changed in place, so a batch object handed out earlier
    // keeps the ids as they stood. With a and b side by side and c after them, a and b both see an
    // empty list and c sees [a, b].
    let completedToolUseIds: readonly string[] = [];
    const runOne: RunOne = async (toolUse, displayOrder) => {
      if (handler && this.#isIntercepted(toolUse)) {
        const result = await intercept(handler, toolUse);
        // An intercepted call does not pass through `executeOne`, which reports the other results,
        // so it is reported here.
        await options.onToolResult?.(result);
        return result;
      }
      // Asked anew for each call, because earlier runs may have used up the time that the anchor
      // leaves. Without enough time the call goes ahead with no batch.
      const rationaleBatch: RationaleBatch | undefined =
        runtime && anchor && leavesTimeToJustify(anchor)
          ? { runtime, batchId, originalToolUseIds, completedToolUseIds }
          : undefined;
      return this.executeOne({ toolUse, batchId, displayOrder, options, ...(rationaleBatch && { rationaleBatch }) });
    };
    // Answering false at the first run that holds a control keeps later calls from starting.
    // Results of that same run still count as completed.
    const outcomes = await this.#runInOrder(toolUses, runOne, (run) => {
      completed.push(...run.filter(isResult));
      completedToolUseIds = completed.map(({ tool_use_id }) => tool_use_id);
      return run.every(isResult);
    });
    // Calls that ran side by side can bring several controls at once. From a run of [result,
    // control 1, control 2] the caller gets the result and control 1, and the ticket of control 2
    // is aborted.
    const controls = outcomes.filter(isControl);
    const [control] = controls;
    if (!control) return { outcome: 'completed', results: completed };
    // Only one call can be justified at a time. The others were not made.
    for (const { ticketId } of controls.slice(1))
      await Promise.resolve(runtime?.abort(ticketId)).catch(() => undefined);
    return { outcome: 'rationale-required', completedResults: completed, control };
  }

  async executeSealedRationaleResume(request: unknown, options: ExecuteOptions): Promise<ToolUseResult> {
    const { resumes } = (options.rationaleResumeRuntime ?? {}) as Partial<RationaleRuntime>;
    // Nothing is read out of the request before it proves valid, hence the fixed id in the
    // refusal. The request is revoked as well, so that it cannot be offered again.
    if (!resumes?.isValidRequest(request)) {
      resumes?.revoke(request);
      return {
        tool_use_id: 'rationale-resume',
        content: 'Rationale resume blocked: invalid or expired sealed resume request',
        is_error: true,
        durationMs: 0,
      };
    }
    const { control } = request;
    const { toolUseId: id, toolName: name, originalInput: input } = control.sealedAction;
    // `started` and `isFinished` are read from this very object in the `finally` block, after the
    // call has had it. Passing a copy would hide how far the resume came.
    const resume: ResumeContext = { request, resumes, isFinished: false };
    try {
      const { batchId } = control.triggeringBatchDisposition;
      const outcome = await this.executeOne({
        toolUse: { id, name, input },
        batchId,
        displayOrder: 0,
        options,
        resume,
      });
      return outcome as ToolUseResult; // without a batch nothing is given back for its reasons
    } finally {
      // Runs after a throw as well. A resume that did not start gives its request up, one that
      // started without finishing is closed as unsuccessful, and a finished one is left alone.
      if (resume.started === undefined) resumes.revoke(request);
      else if (!resume.isFinished) await resumes.finish(resume.started, false);
    }
  }

  /**
   * Reports a result to the listener before returning it, and waits for the listener, so a
   * listener that rejects makes the call reject. A control is not reported, since the call has no
   * answer yet.
   */
  async executeOne(request: CallRequest): Promise<CallOutcome> {
    const outcome = await runToolCall(this.#services, request);
    if (isResult(outcome)) await request.options.onToolResult?.(outcome);
    return outcome;
  }

  /**
   * A name that the registry does not know counts as not parallel-safe, so such a call runs alone.
   */
  isParallelSafeToolUse({ name }: ToolUse): boolean {
    return this.#services.toolRegistry.findByName(name)?.parallelSafe === true;
  }

  getHookRunner(): HookRunner {
    return this.#services.hookRunner;
  }

  inspectPluginOperationGrant(request: GrantRequest): InspectedGrant {
    const { toolRegistry, pluginOperationGrants: grants, operationDomainKey, pluginGenerationAccess } = this.#services;
    // Read at each inspection, so the grant is judged against the generations of that moment.
    // Without the accessor the value is undefined.
    const generations = pluginGenerationAccess?.();
    return inspectOperationGrant({ toolRegistry, grants, operationDomainKey, generations }, request);
  }

  issueInspectedPluginOperationGrant(request: IssueRequest) {
    return issueOperationGrant(this.#services.pluginOperationGrants, request);
  }

  /**
   * Inspects and issues in one step. `ttlMs` is taken out first because it belongs to the issuing,
   * and it is passed on only when given, so that an undefined value does not appear as a key.
   */
  issuePluginOperationGrant({ ttlMs, ...request }: GrantRequest & { ttlMs?: number }) {
    const inspected = this.inspectPluginOperationGrant(request);
    const { toolName, principal } = request;
    return this.issueInspectedPluginOperationGrant({
      toolName,
      principal,
      inspected,
      ...(ttlMs !== undefined && { ttlMs }),
    });
  }

  revokePluginOperationGeneration(ownerPluginId: string, generationId: string): void {
    this.#services.pluginOperationGrants?.revokeGeneration(ownerPluginId, generationId);
  }

  revokePluginOperationSession(session: unknown): void {
    this.#services.pluginOperationGrants?.revokeSession(session);
  }

  revokePluginOperationAccount(...identity: readonly unknown[]): void {
    this.#services.pluginOperationGrants?.revokeAccount(...identity);
  }

  /**
   * Calls that say so run side by side, all others alone, and the answers keep the order of the calls. `afterRun` hears
   * the outcomes of each run; when it answers false, the rest is left.
   */
  async #runInOrder(
    toolUses: readonly ToolUse[],
    runOne: RunOne,
    afterRun: (outcomes: CallOutcome[]) => boolean = () => true,
  ): Promise<CallOutcome[]> {
    // The length doubles as the start of the next run. That holds because a rejected call throws
    // before anything is pushed, so a run adds exactly as many outcomes as it had calls.
    const outcomes: CallOutcome[] = [];
    while (outcomes.length < toolUses.length) {
      const start = outcomes.length;
      const isTogether = (toolUse: ToolUse) => this.isParallelSafeToolUse(toolUse) && !this.#isIntercepted(toolUse);
      // Finds how many calls from here may share a run. For [safe, safe, other, safe] it gives 2,
      // then 0, then -1, which makes runs of 2, 1 and 1. The minimum of 1 lets a call that must be
      // alone move the loop on.
      const alone = toolUses.slice(start).findIndex((toolUse) => !isTogether(toolUse));
      const count = alone === -1 ? toolUses.length - start : Math.max(1, alone);
      const run = toolUses.slice(start, start + count);
      // One that breaks off must not leave the others running into the next turn.
      const settled = await Promise.allSettled(run.map((toolUse, at) => runOne(toolUse, start + at)));
      const ended = settled.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
      const broken = settled.find((outcome) => outcome.status === 'rejected');
      // Told before the rejection is thrown, so `afterRun` hears of calls that finished beside a
      // broken one.
      const goesOn = afterRun(ended);
      if (broken) throw broken.reason;
      outcomes.push(...ended);
      if (!goesOn) break;
    }
    return outcomes;
  }

  /**
   * The source is checked too: a plugin or MCP tool that bears one of these names takes the
   * ordinary way.
   */
  #isIntercepted({ name }: ToolUse): boolean {
    return META_TOOLS.has(name) && this.#services.toolRegistry.findByName(name)?.source === 'builtin';
  }
}

async function intercept(handler: InterceptedMetaToolHandler, toolUse: ToolUse): Promise<ToolUseResult> {
  // A rejection, an empty answer and an answer for another call all end in the error below, which
  // carries the id of this call. The model thus gets an answer to the call that it made.
  const result = await handler(toolUse).catch(() => null);
  if (result?.tool_use_id === toolUse.id) return result;
  return {
    tool_use_id: toolUse.id,
    content: 'Intercepted meta-tool handling failed closed',
    is_error: true,
    durationMs: 0,
  };
}

/**
 * Shared by all executors of the process. Whichever of the two conditions is met first uses up the
 * single warning.
 */
let hasWarned = false;

/** What the host observes of others' tools is only worth something when it arrives. */
function warnOnceAboutShadowLog({ auditLogger }: ToolExecutorServices): void {
  if (hasWarned) return;
  if (!auditLogger) {
    hasWarned = true;
    log.warn(
      '[permission-shadow] ToolExecutor constructed without an AuditLogger — the host-effect reconciliation dataset is routed to a fresh fallback channel; verify the production executor wires the shared AuditLogger.',
    );
  } else if (auditLogger.isShadowChannelWritable?.() === false) {
    // Reached only on an explicit false. A logger that lacks the check yields undefined and is not
    // warned about.
    hasWarned = true;
    log.warn(
      '[permission-shadow] shadow reconciliation channel is unwritable (%s) — risk/effect shadow records will be silently dropped.',
      auditLogger.getPermissionShadowLogFile?.(),
    );
  }
}
