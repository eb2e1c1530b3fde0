// An abortable task ends in one of three ways that callers treat apart: its own outcome, the caller's abort or a deadline.
import { MAX_TIMER_DELAY_MS } from '../../shared/tool-timeout-policy.ts';

export type DeadlineResult<T> =
  | { ok: true; value: T }
  | { ok: false; reason: 'caller-abort' | 'deadline' | 'error'; error: Error };

export interface DeadlineOptions {
  deadlineMs: number;
  callerAbortSignal?: AbortSignal;
  createDeadlineError?: (deadlineMs: number) => Error;
}

/** Settles on time even when the task ignores its signal; what such a task yields later is dropped. */
export async function runWithDeadline<T>(
  task: (signal: AbortSignal) => Promise<T>,
  { deadlineMs, callerAbortSignal: caller, createDeadlineError = deadlineError }: DeadlineOptions,
): Promise<DeadlineResult<T>> {
  const callerAbort = () => ({ ok: false, reason: 'caller-abort', error: callerError(caller) }) as const;
  if (caller?.aborted) return callerAbort();

  const { promise, resolve } = Promise.withResolvers<DeadlineResult<T>>();
  const controller = new AbortController();
  let interruption: DeadlineResult<T> | undefined;
  const interrupt = (result: DeadlineResult<T> & { ok: false }) => {
    if (interruption) return;
    interruption = result;
    resolve(result);
    controller.abort(result.error);
  };
  const onCallerAbort = () => interrupt(callerAbort());

  const timer = setTimeout(
    () => interrupt({ ok: false, reason: 'deadline', error: createDeadlineError(deadlineMs) }),
    Math.min(deadlineMs, MAX_TIMER_DELAY_MS),
  );
  caller?.addEventListener('abort', onCallerAbort, { once: true });

  setImmediate(async () => {
    if (interruption) return; // nobody waits for it any more
    try {
      resolve({ ok: true, value: await task(controller.signal) });
    } catch (error) {
      resolve(caller?.aborted ? callerAbort() : { ok: false, reason: 'error', error: taskError(error) });
    }
  });

  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    caller?.removeEventListener('abort', onCallerAbort);
  }
}

function deadlineError(deadlineMs: number): Error {
  return new Error(`deadline exceeded after ${deadlineMs}ms`);
}

function callerError(signal: AbortSignal | undefined): Error {
  return signal?.reason instanceof Error ? signal.reason : new Error('caller aborted');
}

function taskError(error: unknown): Error {
  return error instanceof Error ? error : new Error('task failed', { cause: error });
}
