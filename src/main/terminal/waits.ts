/** Answers once it is so, or false when the time passes or the wait is called off. */
export function settled(
  subscribe: (listener: () => void) => () => void,
  isSo: () => boolean,
  timeMs: number,
  signal?: AbortSignal,
): Promise<boolean> {
  if (isSo() || timeMs <= 0 || signal?.aborted) return Promise.resolve(isSo());
  return new Promise((resolve) => {
    const end = (result: boolean) => {
      clearTimeout(timer);
      stop();
      signal?.removeEventListener('abort', giveUp);
      resolve(result);
    };
    const giveUp = () => end(isSo());
    const timer = setTimeout(giveUp, timeMs);
    const stop = subscribe(() => {
      if (isSo()) end(true);
    });
    signal?.addEventListener('abort', giveUp, { once: true });
  });
}

/** Rejects with the reason when the wait is called off; the work goes on. */
export async function raceSignal<T>(work: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return work;
  signal.throwIfAborted();
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason as Error);
  signal.addEventListener('abort', abort, { once: true });
  try {
    return await Promise.race([work, aborted.promise]);
  } finally {
    signal.removeEventListener('abort', abort);
  }
}
