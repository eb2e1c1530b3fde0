/*
 * Runs a task under a time budget and answers with whichever comes first: the task's end, the
 * expiry of the budget or an abort by the parent. Budgets of nested runs are kept in async local
 * storage, so that a wait for approval can pause each one that encloses it. An interrupted task
 * isn't killed: its signal is aborted, and the outcome carries a settlement that tells how it
 * ended. Failures of the task come back as outcomes, not as rejections.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { setImmediate as nextStep } from 'node:timers/promises';
import { MAX_TIMER_DELAY_MS, resolveShellTimeoutMs, TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import type { ToolInput, ToolRecord } from './contracts.ts';

// No tool holds a turn forever. The clock stops while a person is asked, in the tool itself or anywhere inside it, so that
// nobody loses an answer by thinking about it.

export type CeilingOutcome<T> =
  | { readonly ok: true; readonly value: T }
  | {
      readonly ok: false;
      readonly reason: 'ceiling' | 'user-abort' | 'error';
      readonly error: Error;
      /** The task was still running: what becomes of it. */
      readonly settlement?: Promise<CeilingOutcome<T>>;
    };

export type ToolApprovalWait = <T>(wait: () => Promise<T>) => Promise<T>;

type Ceiled = Pick<ToolRecord, 'source' | 'category' | 'resolveHostCeilingMs'>;

const { globalCeilingMs, shellCeilingGraceMs, shellDefaultMs } = TOOL_TIMEOUT_POLICY;

/**
 * Node fires a timer with a longer delay after 1 ms, so without this limit a huge ceiling would
 * expire at once.
 */
export function resolveEffectiveCeilingMs(tool: Ceiled, input: ToolInput): number {
  return Math.min(resolveRequestedCeilingMs(tool, input), MAX_TIMER_DELAY_MS);
}

/** A shell ends by its own deadline, whose clean-up and partial output must not be cut off: the grace covers them. */
export function resolveRequestedCeilingMs(tool: Ceiled, input: ToolInput): number {
  // Comes first, so that a plugin can't gain time by its category or by a ceiling of its own.
  if (tool.source !== 'builtin') return globalCeilingMs;
  if (tool.resolveHostCeilingMs) return tool.resolveHostCeilingMs();
  if (tool.category !== 'shell') return globalCeilingMs;
  const seconds = input['timeoutSeconds'];
  // Zero, negative numbers, NaN, Infinity and strings count as not given and lead to the default.
  const isGiven = typeof seconds === 'number' && Number.isFinite(seconds) && seconds > 0;
  return Math.max(globalCeilingMs, isGiven ? resolveShellTimeoutMs(seconds) : shellDefaultMs) + shellCeilingGraceMs;
}

/**
 * Outermost budget first. Each run adds to a copy, so calls side by side don't see each other's
 * budgets.
 */
const enclosingBudgets = new AsyncLocalStorage<readonly Budget[]>();

export async function runWithCeiling<T>(
  task: (signal: AbortSignal) => Promise<T>,
  ceilingMs: number,
  parent: AbortSignal | undefined,
  toolName: string,
): Promise<CeilingOutcome<T>> {
  if (parent?.aborted) return { ok: false, reason: 'user-abort', error: abortErrorOf(parent) };
  const ceilingError = () => new Error(`tool execution exceeded global ceiling (${ceilingMs}ms): ${toolName}`);
  const controller = new AbortController();
  const interrupted = Promise.withResolvers<'ceiling' | 'user-abort'>();
  // Both calls count only the first time, so the reason and the error always come from the same
  // interruption.
  const interrupt = (reason: 'ceiling' | 'user-abort', error: Error) => {
    interrupted.resolve(reason);
    controller.abort(error);
  };
  const budget = new Budget(ceilingMs, () => interrupt('ceiling', ceilingError()));
  const onParentAbort = () => interrupt('user-abort', abortErrorOf(parent!));
  parent?.addEventListener('abort', onParentAbort, { once: true });

  const failed = (error: unknown): CeilingOutcome<T> => {
    // Asked before the parent and whatever was thrown, because a task cut off by the ceiling may
    // fail with any error.
    if (budget.isExpired) return { ok: false, reason: 'ceiling', error: ceilingError() };
    return { ok: false, reason: parent?.aborted ? 'user-abort' : 'error', error: asError(error) };
  };
  const run = async (): Promise<CeilingOutcome<T>> => {
    try {
      // Lets the event loop turn once, so that a stop right after the call is seen before the task
      // starts. The budget is already running.
      await nextStep();
      controller.signal.throwIfAborted();
      return { ok: true, value: await task(controller.signal) };
    } catch (error) {
      return failed(error);
    }
  };
  const settlement = enclosingBudgets.run([...(enclosingBudgets.getStore() ?? []), budget], run);
  try {
    const first = await Promise.race([settlement, interrupted.promise]);
    // A string can only be an interruption, as the settlement gives an object.
    return typeof first === 'string'
      ? { ok: false, reason: first, error: asError(controller.signal.reason), settlement }
      : first;
  } finally {
    // Also reached when the task goes on after an interruption; a later pause of this budget then
    // does nothing.
    budget.finish();
    parent?.removeEventListener('abort', onParentAbort);
  }
}

/**
 * Membership proves that a function was made here; being weak, the set keeps no wait alive.
 */
const issuedWaits = new WeakSet<ToolApprovalWait>();

/** For work that goes on elsewhere: the wait stops the clocks of the calls that it was captured in. */
export function captureToolApprovalWait(): ToolApprovalWait {
  // Read when captured, not when the wait runs: the work may go on in a context that has other
  // budgets or none.
  const budgets = enclosingBudgets.getStore() ?? [];
  const wait: ToolApprovalWait = async (run) => {
    const resumes = budgets.map((budget) => budget.pause());
    try {
      return await run();
    } finally {
      // In finally, so the clocks also start again when the question fails; the error still
      // reaches the caller.
      for (const resume of resumes.toReversed()) resume();
    }
  };
  issuedWaits.add(wait);
  return wait;
}

export const isIssuedToolApprovalWait = (value: unknown): value is ToolApprovalWait =>
  typeof value === 'function' && issuedWaits.has(value as ToolApprovalWait);

export const withToolApprovalWait = <T>(run: () => Promise<T>): Promise<T> => captureToolApprovalWait()(run);

/**
 * A countdown that overlapping waits can stop. The timer is armed only while no pause is open and
 * the budget is neither finished nor expired; both of these states are final.
 */
class Budget {
  isExpired = false;
  readonly #onExpiry: () => void;
  #remainingMs: number;
  #armedAt = 0;
  #pauses = 0;
  #isFinished = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(ceilingMs: number, onExpiry: () => void) {
    this.#remainingMs = ceilingMs;
    this.#onExpiry = onExpiry;
    this.#arm();
  }

  get #isOver(): boolean {
    return this.#isFinished || this.isExpired;
  }

  pause(): () => void {
    if (this.#isOver) return () => undefined;
    // Only the first pause takes the elapsed time off: 200 ms stopped after 50 leaves 150. Later
    // ones would subtract the same span again.
    if (this.#pauses === 0) {
      clearTimeout(this.#timer);
      this.#remainingMs = Math.max(0, this.#remainingMs - (performance.now() - this.#armedAt));
      // The time can be used up before the timer had its turn, when something blocked the event
      // loop. The budget then expires here instead of being rescued by the pause.
      if (this.#remainingMs === 0) {
        this.#expire();
        return () => undefined;
      }
    }
    this.#pauses += 1;
    let isPaused = true;
    return () => {
      // A second call of the same resume would otherwise end the pause of another wait.
      if (!isPaused) return;
      isPaused = false;
      this.#pauses -= 1;
      if (this.#pauses === 0 && !this.#isOver) this.#arm();
    };
  }

  finish(): void {
    this.#isFinished = true;
    clearTimeout(this.#timer);
  }

  #arm(): void {
    this.#armedAt = performance.now();
    this.#timer = setTimeout(() => this.#expire(), this.#remainingMs);
  }

  #expire(): void {
    if (this.#isOver) return;
    this.isExpired = true;
    this.#onExpiry();
  }
}

function abortErrorOf({ reason }: AbortSignal): Error {
  if (reason instanceof Error) return reason;
  return new Error(reason === undefined ? 'parent aborted' : String(reason));
}

const asError = (error: unknown): Error => (error instanceof Error ? error : new Error(String(error)));
