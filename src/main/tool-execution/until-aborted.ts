/** Stops waiting when the signal fires, whether or not what is waited for takes notice of it. */
export async function untilAborted<T>(signal: AbortSignal | undefined, work: Promise<T> | T): Promise<T> {
  if (!signal) return work;
  const aborted = Promise.withResolvers<never>();
  const onAbort = () => aborted.reject(abortReasonOf(signal));
  if (signal.aborted) onAbort();
  else signal.addEventListener('abort', onAbort, { once: true });
  try {
    return await Promise.race([aborted.promise, work]);
  } finally {
    signal.removeEventListener('abort', onAbort);
    void Promise.resolve(work).catch(() => undefined); // nobody waits for it any more
  }
}

const abortReasonOf = ({ reason }: AbortSignal): Error =>
  reason instanceof Error ? reason : new Error('aborted', { cause: reason });
