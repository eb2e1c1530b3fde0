/*
 * Gives a started hook process its payload, waits for its end within a time limit and turns status
 * and output into allow or deny. The timer, the abort signal and a failed write only set a flag
 * and ask for release; the checks after the wait read those flags in a fixed order. An allow is
 * possible only once release has succeeded, the status is 0 and the output stays within its limit
 * and parses.
 */
import type { Readable, Writable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { createLogger } from '../../logging/logger.ts';
import type { HookFailure, HookRunResult } from '../contracts.ts';
import { parseHookDecision } from './hook-decision.ts';
import type { HookEventType } from './hook-events.ts';

// One run of one script: it gets its event, has its time, and says yes or no. Whatever goes wrong is a no.

const log = createLogger('script-hooks');

/**
 * Holds for stdout and stderr separately.
 */
const MAX_OUTPUT_BYTES = 1024 * 1024;
/**
 * Something the script left behind can keep stdout open after the script itself has ended, so the
 * wait for the rest is bounded.
 */
const OUTPUT_END_MS = 1000;

export interface HookEnd {
  readonly exitCode: number | null;
  readonly signal: string | null;
  /** Whoever holds the process ended it for time. */
  readonly timedOut?: boolean;
}

/** A started script in the hands of what confines it. */
export interface HeldHook {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  readonly completion: Promise<HookEnd>;
  /** Ends whatever is left of it, and fails where that cannot be proven. */
  release(): Promise<void>;
}

export interface HookIdentity {
  readonly hookPath: string;
  readonly commandIdentity?: string;
  readonly source?: string;
}

export interface HookRunOptions {
  readonly hook: HookIdentity;
  readonly type: HookEventType;
  readonly timeoutMs: number;
  readonly abortSignal?: AbortSignal | undefined;
}

export async function runScriptHook(
  held: HeldHook,
  payload: string,
  { hook, type, timeoutMs, abortSignal }: HookRunOptions,
): Promise<HookRunResult> {
  const startedAt = performance.now();
  const output = capture(held.stdout);
  const errors = capture(held.stderr);
  let end: HookEnd | undefined;
  let isCancelled = false;
  let isLate = false;
  let unwritten: unknown;
  let fault: unknown;

  // A failure is dropped here because release is awaited again further down and reported there. It
  // must therefore bear being called more than once.
  const stop = () => void held.release().catch(() => undefined);
  const onAbort = () => {
    isCancelled = true;
    stop();
  };
  const timeout = setTimeout(() => {
    isLate = true;
    stop();
  }, timeoutMs);
  // A signal that is already aborted sends no further event.
  if (abortSignal?.aborted) onAbort();
  else abortSignal?.addEventListener('abort', onAbort, { once: true });

  // Reads the flags, the end and the output at the time of the call, so it reports what is known
  // by then. Fields in `more` come last and win.
  const answer = (decision: HookRunResult['decision'], reason: string, more: Partial<HookRunResult> = {}) => ({
    ...hook,
    decision,
    reason,
    durationMs: Math.round(performance.now() - startedAt),
    timedOut: isLate,
    ...(typeof end?.exitCode === 'number' && { exitCode: end.exitCode }),
    rawStdout: output.text(),
    ...more,
  });
  const failed = (failure: HookFailure, reason: string) => answer('deny', reason, { failure });

  // Without a listener, an 'error' event of the stream would be thrown as an uncaught exception.
  held.stdin.on('error', (error) => {
    if (stoppedReading(error)) return;
    log.warn('hook stdin error: %s (%s)', hook.hookPath, errorMessageOf(error));
  });
  held.stdin.end(payload, (error?: Error | null) => {
    if (!error || stoppedReading(error)) return;
    unwritten = error;
    stop();
  });

  // A second, later limit in case completion does not settle even after the timer has asked for
  // release.
  const deadlineMs = timeoutMs + TOOL_TIMEOUT_POLICY.windowsProcessTreeKillMs;
  const settled = new AbortController();
  // Aborting the delay rejects it; the catch keeps that from becoming an unhandled rejection.
  const deadline = delay(deadlineMs, 'late' as const, { signal: settled.signal }).catch(() => 'late' as const);
  try {
    const first = await Promise.race([held.completion, deadline]);
    if (first === 'late') {
      // Not awaited, since release might hang as completion did, and the answer is a denial in
      // either case.
      stop();
      isLate = true;
      const code = 'hook-settle-deadline';
      return failed('timeout', t('be_scriptHookRunner.containedSettleDeadline', { ms: deadlineMs, code }));
    }
    end = first;
    isLate ||= first.timedOut === true;
  } catch (error) {
    fault = error;
  } finally {
    settled.abort();
    clearTimeout(timeout);
    abortSignal?.removeEventListener('abort', onAbort);
  }

  // The process may end before its last output has been read. The timer does not keep the program
  // alive.
  await Promise.race([output.ended, delay(OUTPUT_END_MS, undefined, { ref: false })]);
  try {
    // Needed after a good exit too, because processes the script started may still run. If it
    // fails, even a yes on stdout becomes a denial.
    await held.release();
  } catch (error) {
    const facts = { detail: errorMessageOf(error), code: 'hook-termination-unverified' };
    return failed('spawn-error', t('be_scriptHookRunner.containedTerminationUnverified', facts));
  }
  // The order decides which cause is named. A failed write comes first, as the stop it asked for
  // can bring about a fault of its own; a fault after a timeout or a cancellation is taken as
  // their result.
  if (unwritten) return failed('spawn-error', `failed to serialise hook payload: ${errorMessageOf(unwritten)}`);
  if (fault && !isLate && !isCancelled) {
    return failed('spawn-error', `hook process stream fault: ${errorMessageOf(fault)}`);
  }
  if (isCancelled) return answer('deny', 'Hook execution cancelled');
  if (isLate) {
    log.warn('hook timeout: %s (%dms)', hook.hookPath, timeoutMs);
    return failed('timeout', `hook timed out after ${timeoutMs}ms`);
  }
  // Set by now: either completion gave an end, or its error has led to a return above.
  const { exitCode, signal } = end!;
  if (exitCode !== 0) {
    const detail = errors.text().trim() || (signal ? `terminated by ${signal}` : `exit ${exitCode}`);
    if (exitCode === 2) return answer('deny', `hook blocked (exit 2): ${detail}`, { blockFeedback: detail });
    return failed('nonzero-exit', `hook exited non-zero (${exitCode}): ${detail}`);
  }
  // Checked before parsing, so that a decision is not read from a part of the output.
  if (output.isCut()) return failed('bad-output', 'hook stdout exceeded capture limit');
  const decision = parseHookDecision(output.text(), type);
  if (!decision) return failed('bad-output', 'hook stdout not valid decision JSON');
  const { action, reason, block } = decision;
  return answer(action, reason, block && { blockFeedback: reason });
}

/** A script need not read what it is told: its status and its output say how it went. */
const stoppedReading = (error: Error) =>
  ['EPIPE', 'ERR_STREAM_DESTROYED', 'ECONNRESET'].includes((error as NodeJS.ErrnoException).code ?? '');

function capture(stream: Readable) {
  const chunks: Buffer[] = [];
  let bytes = 0;
  // Reading goes on past the limit, so the script does not block on a full pipe, but the surplus
  // is not kept.
  stream.on('data', (chunk: Buffer) => {
    // With 1,048,000 bytes taken, the next chunk gives at most 576 more. The count below takes in
    // the whole chunk, which is how isCut notices the loss; exactly the limit is not a cut.
    if (bytes < MAX_OUTPUT_BYTES) chunks.push(chunk.subarray(0, MAX_OUTPUT_BYTES - bytes));
    bytes += chunk.length;
  });
  return {
    ended: finished(stream).catch(() => undefined),
    isCut: () => bytes > MAX_OUTPUT_BYTES,
    // Joined before decoding, so a character split between two chunks comes out whole.
    text: () => Buffer.concat(chunks).toString('utf8'),
  };
}
