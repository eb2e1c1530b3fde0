/*
 * Takes a call from raw input to the facts that a decision rests on, each step reading and writing
 * the shared ToolCall. The steps that may change call.input (runInProcessHooks, placeShellInput)
 * have to come before deriveFacts, which copies the input once and builds category, targets,
 * prepared command and approval keys from that copy. Work that may take long is awaited through
 * untilAborted with the signal of the call. Refusals of hooks go through refuseForHook, and errors
 * about the input through withInputErrors.
 */
import { t } from '../../i18n/runtime.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { currentInvocationOrigin } from '../conversation/invocation-origin.ts';
import { PermissionContractError } from '../permissions/contracts.ts';
import { approvalScopeKeys } from './decision/approval-scope.ts';
import { toHookChainEntries } from './audit/audit-rows.ts';
import { refuseCommand } from './decision/decide-call.ts';
import { effectiveCategory } from './decision/effective-category.ts';
import { assertJsonInput } from './input-check.ts';
import { resolveOperation } from './registry/operation-policy.ts';
import { targetsOf } from './decision/permission-intent.ts';
import { logPermissionShadow } from './audit/permission-shadow.ts';
import { scriptHookCallOf } from './script-hooks.ts';
import { CallRefusal, denial, type ToolCall } from './tool-call.ts';
import { untilAborted } from './until-aborted.ts';

// What happens to a call before anybody decides about it. Hooks of the host may change the input, so everything that is
// derived from it comes after them: what is decided about is what will run.

export function checkInput(call: ToolCall): void {
  withInputErrors(call, () => assertJsonInput(call.input));
}

/**
 * The remaining count is stored before the answer is looked at, so a refused call carries its 0 as
 * well.
 */
export function limitRate(call: ToolCall): void {
  const { tool, trust, services } = call;
  const { allowed, remaining } = services.rateLimiter.check(tool.name, trust);
  call.rateLimitRemaining = remaining;
  if (allowed) return;
  const reason = t('be_executor.rateLimited', { name: tool.name });
  call.deny(reason, 'rate-limit');
}

/**
 * Feedback is kept whether the hook left the input alone or changed it. A changed input goes
 * through checkInput again, since the first check only covered the one it replaces.
 */
export async function runInProcessHooks(call: ToolCall): Promise<void> {
  const { tool, services, signal } = call;
  const work = services.hookRunner.runPreHooks({ toolName: tool.name, toolInput: call.input });
  const answer = await untilAborted(signal, work);
  if (answer.action === 'deny') return refuseForHook(call, answer.reason);
  if (answer.feedback) call.hookFeedback.push(answer.feedback);
  if (answer.action !== 'modify') return;
  call.input = answer.updatedInput;
  checkInput(call);
}

/** A command runs where the last one of its conversation ended. It is judged and shown with that folder. */
export function placeShellInput(call: ToolCall): void {
  const { tool, input, cwd, sessionId, services } = call;
  const { shellCalls } = services;
  if (shellCalls?.isShellTool(tool)) call.input = shellCalls.placeInput?.(input, { sessionId, cwd }) ?? input;
}

/**
 * Each fact needs the ones before it: the rule of the operation goes into the category, and the
 * cache key of the prepared command goes into the approval keys. Swapping the parts would derive a
 * fact from one that is still undefined.
 */
export async function deriveFacts(call: ToolCall): Promise<void> {
  const { tool, input, cwd, services, sessionId, signal, meta } = call;
  await withInputErrors(call, async () => {
    call.operation = tool.operationPolicy && resolveOperation(tool.operationPolicy, input, currentInvocationOrigin());
    const declared = tool.categoryForInput?.(input) ?? tool.category;
    const found = effectiveCategory({
      tool,
      declared,
      input,
      hostClassifiesRisk: services.hostClassifiesRisk?.() === true,
      isSandboxContained: services.sandboxFsContained?.() === true,
      ...(call.operation && { operation: call.operation.rule }),
    });
    call.category = found.category;
    // Only calls that the host can classify are logged, with the declared category beside the
    // derived one and whether the latter was enforced.
    if (found.isClassifiable) {
      const { hostDerived: hostDerivedCategory, isEnforced: enforced } = found;
      const shadow = { tool, declaredCategory: declared, hostDerivedCategory, enforced, correlationId: meta.toolUseId };
      logPermissionShadow({ event: 'risk-shadow', ...shadow }, services.auditLogger);
    }
    call.targets = targetsOf(tool, input, cwd);
    // A path without a pattern adds nothing: of three targets with one match, the list gets one
    // entry.
    call.sensitivePathsAdjacent = call.targets.flatMap((path) => services.sensitivePatternNear?.(path) ?? []);
  });
  // Stands outside the wrappers around it because prepareShell wraps just the preparation itself.
  await prepareShell(call);
  await withInputErrors(call, async () => {
    // Undefined for calls without a prepared command; the key is then left out of the request
    // altogether.
    const planKey = call.shell?.cacheKey;
    const keys = await untilAborted(
      signal,
      approvalScopeKeys({
        tool,
        input,
        cwd,
        ...(sessionId !== undefined && { sessionId }),
        ...(planKey !== undefined && { planKey }),
      }),
    );
    call.approvalCacheKey = keys.approvalCacheKey;
    call.approvalMemory = keys.approvalMemory;
  });
}

/**
 * Goes by the category that the tool declares, not by call.category, which may have been derived
 * differently for this input. A built-in shell tool that isShellTool doesn't know passes without a
 * prepared command.
 */
async function prepareShell(call: ToolCall): Promise<void> {
  const { tool, input, cwd, services, signal, meta, allowedDirectories } = call;
  const { shellCalls } = services;
  if (tool.source !== 'builtin' || tool.category !== 'shell') return;
  if (!shellCalls) return call.deny(t('be_executor.shellUnavailable'), 'shell-unavailable');
  if (!shellCalls.isShellTool(tool)) return;
  const request = { tool, toolUseId: meta.toolUseId, input, cwd, allowedDirectories };
  // Stored before the objection is looked at, so the call already holds what was prepared when
  // refuseCommand gets it.
  call.shell = await withInputErrors(call, () => untilAborted(signal, shellCalls.prepare(request)));
  if (call.shell.objection) refuseCommand(call, call.shell.objection);
}

export async function runScriptPreHooks(call: ToolCall): Promise<void> {
  const { services, signal } = call;
  if (!services.scriptHooks) return;
  const chain = await untilAborted(signal, services.scriptHooks.runToolHooks('pre', scriptHookCallOf(call)));
  // Recorded before the decision is acted on, so that a refused call also shows which hooks ran.
  call.hookChain.push(...toHookChainEntries('pre', chain));
  if (chain.decision === 'deny') refuseForHook(call, chain.reason);
}

function refuseForHook(call: ToolCall, reason: string): never {
  return call.refuse(t('be_executor.hookDenied', { name: call.tool.name, reason }), denial(reason, 'hook-deny'));
}

/** What a tool's own functions have against an input is the model's to mend. */
function withInputErrors<T>(call: ToolCall, run: () => T): T {
  // Refusals and contract errors already say what they mean, and an error after an abort says
  // nothing about the input; these pass unchanged. Anything else becomes a refusal that names the
  // tool and the reason.
  const fail = (error: unknown): never => {
    if (error instanceof PermissionContractError || error instanceof CallRefusal || call.signal?.aborted) throw error;
    throw new CallRefusal(t('be_executor.invalidInput', { name: call.tool.name, reason: errorMessageOf(error) }));
  };
  try {
    const result = run();
    // The try block sees only what is thrown at once. A promise that fails later needs its own
    // handler, and a plain result stays synchronous for callers such as checkInput.
    return result instanceof Promise ? (result.catch(fail) as T) : result;
  } catch (error) {
    return fail(error);
  }
}
