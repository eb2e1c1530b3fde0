// Waits that end. Each holds an ordinary timer: with nothing else open, Node would leave the process in the middle of
// the wait, with exit code 0.
export type CleanupResult =
  | { readonly status: 'completed' }
  | { readonly status: 'failed'; readonly error: unknown }
  | { readonly status: 'timed-out' };

// Runs the task until it ends or its time is up. A task that is too late is not awaited: it stops when it next looks at
// its signal.
export async function runWithCleanupTimeout(
  task: (signal: AbortSignal) => unknown,
  timeoutMs: number,
): Promise<CleanupResult> {
  const abort = new AbortController();
  const late = Promise.withResolvers<CleanupResult>();
  const timer = setTimeout(() => late.resolve({ status: 'timed-out' }), Math.max(1, Math.floor(timeoutMs)));
  const work = Promise.resolve()
    .then(() => task(abort.signal))
    .then(
      (): CleanupResult => ({ status: 'completed' }),
      (error: unknown): CleanupResult => ({ status: 'failed', error }),
    );
  const result = await Promise.race([work, late.promise]);
  clearTimeout(timer);
  if (result.status !== 'completed') abort.abort();
  return result;
}
