/*
 * Turns the end of a tool call into the answer for the model, a row in the audit and the closing
 * callback. A call comes in as executed, refused or cancelled; each way first updates the shared,
 * mutable `call` and then passes through `answer`, which audits, reports and builds the result in
 * that order. Executed calls run their hooks before that, because the feedback of the hooks
 * belongs in the text and their chain in the audit row. Along with the result goes whether the
 * tool may have had an effect.
 */
import { t } from '../../i18n/runtime.ts';
import type { OutputCaptureMeta } from '../../shared/chat-message.ts';
import { definedFields } from '../../shared/defined-fields.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import { toHookChainEntries } from './audit/audit-rows.ts';
import type { ToolCallMeta, ToolExecutionResult, ToolUseResult } from './contracts.ts';
import { CallCancelled } from './execution-attempt.ts';
import { listDenial } from './rerun/recently-denied.ts';
import { scriptHookCallOf } from './script-hooks.ts';
import { type CallRefusal, denial, type ToolCall } from './tool-call.ts';

const log = createLogger('tool-executor');

/** What a call answers, and whether its tool has acted. */
export interface CallEnd {
  readonly result: ToolUseResult;
  /**
   * Also true for a cancelled call whose tool may still be at work.
   */
  readonly hasRun: boolean;
}

export async function answerExecuted(call: ToolCall, executed: ToolExecutionResult): Promise<CallEnd> {
  const { isError, metadata, image } = executed;
  // Has to finish before the next line, since the hooks push their remarks onto
  // `call.hookFeedback`.
  await runPostHooks(call, executed);
  const feedback = call.hookFeedback.length > 0 ? [t('be_executor.hookFeedback'), ...call.hookFeedback] : [];
  // Output `done` with the single remark `use tabs` becomes four lines: `done`, an empty one, the
  // translated heading and `use tabs`. Without remarks the output stays as it is.
  const content = feedback.length > 0 ? [executed.output, '', ...feedback].join('\n') : executed.output;
  const result = await answer(call, {
    content,
    isError,
    hasRun: true,
    ...(metadata?.['uiPayload'] !== undefined && { uiPayload: metadata['uiPayload'] }),
    ...(metadata?.['outputArtifact'] !== undefined && {
      outputArtifact: metadata['outputArtifact'] as OutputCaptureMeta,
    }),
    ...(image && { image }),
    ...(metadata?.['browserPreview'] !== undefined && {
      browserPreview: metadata['browserPreview'] as ToolCallMeta['browserPreview'],
    }),
  });
  return { result, hasRun: true };
}

export async function answerRefused(call: ToolCall, { message, decision }: CallRefusal): Promise<CallEnd> {
  // A real denial keeps its decision and is listed with its reason. Any other refusal gets a
  // `not-run` decision made from the message, so the audit row still says why nothing happened.
  const isDenied = decision?.decision === 'deny';
  if (isDenied) await listDenial(call, decision.reason);
  else call.decision = denial(message, 'not-run', call.decision);
  return { result: await answer(call, { content: message, isError: true, isDenied }), hasRun: false };
}

export async function answerCancelled(call: ToolCall, error: unknown): Promise<CallEnd> {
  // Only a `CallCancelled` can say that the tool goes on; with any other error the call counts as
  // not run.
  const mayStillRun = error instanceof CallCancelled && error.mayStillRun;
  const note = mayStillRun ? ` ${t('be_executor.mayStillRun', { name: call.tool.name })}` : '';
  const content = `${t('be_executor.toolExecutionCancelled')}${note}`;
  // This and the limit below must be set before `answer`, which copies both into the audit row.
  call.decision = denial('user aborted turn', 'user-abort', call.decision);
  call.rateLimitRemaining = Infinity;
  const result = await answer(call, { content, isError: true, terminationReason: 'user-abort' });
  return { result, hasRun: mayStillRun };
}

/**
 * What differs between the three endings; `answer` takes the rest from the call itself.
 */
interface Answer extends Pick<ToolUseResult, 'uiPayload' | 'outputArtifact' | 'image'> {
  readonly content: string;
  readonly isError: boolean;
  readonly browserPreview?: ToolCallMeta['browserPreview'];
  readonly hasRun?: boolean;
  /** Somebody or something said no. The call may also just have been impossible. */
  readonly isDenied?: boolean;
  readonly terminationReason?: 'user-abort';
}

async function answer(call: ToolCall, given: Answer): Promise<ToolUseResult> {
  const { tool, meta, startedAt, services, request, shell, authorizationRequired } = call;
  const { uiPayload, outputArtifact, image, browserPreview, hasRun, isDenied, terminationReason } = given;
  // Half a character, where some tool cut its text, makes a provider refuse this and every later request of the chat.
  let content = given.content.toWellFormed();
  // Can still turn true below, when the audit row of a call that has run is lost.
  let { isError } = given;
  // A failed audit must not keep the callback and the result from coming, or the call would stay
  // without an answer. So the error is caught here and, at least, logged.
  try {
    await services.audit.auditToolCall({
      sessionId: call.sessionId,
      toolName: tool.name,
      source: tool.source,
      trust: call.trust,
      input: call.input,
      output: content,
      isError,
      startedAt,
      decision: call.decision,
      rateLimitRemaining: call.rateLimitRemaining,
      trustOrigin: call.permissionContext.trustOrigin,
      category: call.category,
      directory: call.cwd,
      terminationReason,
      isDenied: isDenied === true,
      hookChain: call.hookChain,
      audit: call.audit,
    });
  } catch (error) {
    log.error('the permission audit of %s could not be written: %s', tool.name, errorMessageOf(error));
    // Refused and cancelled calls leave this undefined, so their text stays unchanged.
    if (hasRun) {
      // Told of a mere failure, the model would do it all again.
      content = `${t('be_executor.auditLostAfterRun', { name: tool.name })}\n${content}`;
      isError = true;
    }
  }
  // `startedAt` has to come from `performance.now()` as well, not from the wall clock. The span
  // includes the hooks after the tool and the audit write; 12.6 ms is given as 13.
  const durationMs = Math.round(performance.now() - startedAt);
  const executionPlan = shell?.shownPlan;
  // Nobody is ever told `false`: the callback and the result carry the field only for a cancelled
  // call.
  const cancelled = terminationReason !== undefined;
  // Comes after the audit, so that it shows the same text and error flag as the model gets,
  // including a notice about a lost row.
  request.options.callbacks?.onToolEnd?.(
    tool.name,
    content,
    isError,
    {
      ...meta,
      ...(executionPlan !== undefined && { executionPlan }),
      ...(browserPreview && { browserPreview }),
      ...(cancelled && { cancelled }),
    },
    uiPayload,
    durationMs,
  );
  return definedFields<ToolUseResult>({
    tool_use_id: meta.toolUseId,
    content,
    is_error: isError,
    durationMs,
    executionPlan,
    authorizationRequired,
    uiPayload,
    outputArtifact,
    image,
    cancelled: cancelled ? true : undefined,
  });
}

async function runPostHooks(call: ToolCall, { output, isError }: ToolExecutionResult): Promise<void> {
  const { tool, input, sessionId, services } = call;
  // Stands outside the `try`: an error of the in-process hooks reaches the caller of
  // `answerExecuted`, while one of the script hooks is only logged.
  const feedback = await services.hookRunner.runPostHooks({
    tool,
    toolInput: input,
    result: { content: output, is_error: isError },
    ...(sessionId !== undefined && { sessionId }),
  });
  if (feedback) call.hookFeedback.push(feedback);
  if (!services.scriptHooks) return;
  try {
    const told = { ...scriptHookCallOf(call), toolOutput: output, isError };
    const chain = await services.scriptHooks.runToolHooks('post', told);
    call.hookChain.push(...toHookChainEntries('post', chain));
    // A result without feedback gives an empty array, which `flatMap` drops, so no blank remarks
    // get into the text.
    call.hookFeedback.push(...chain.results.flatMap(({ blockFeedback }) => blockFeedback ?? []));
    // Reached only when script hooks are configured and their chain did not throw.
    if (isError) await failureEvent(call, output);
  } catch (error) {
    log.warn('the hooks after %s failed: %s', tool.name, errorMessageOf(error)); // the tool has run all the same
  }
}

const failureEvent = ({ services, sessionId, permissionContext, tool, startedAt }: ToolCall, errorMessage: string) =>
  services.audit.fireLifecycleEvent('PostToolUseFailure', sessionId, permissionContext.trustOrigin, {
    toolName: tool.name,
    errorMessage,
    durationMs: Math.round(performance.now() - startedAt),
  });
