type Work<Args extends unknown[], Value> = (...args: Args) => Promise<Value>;

/** Calls start in their order. One that would have to wait behind too many others fails at once. */
export function limitConcurrency<Args extends unknown[], Value>(
  work: Work<Args, Value>,
  maxRunning: number,
  maxWaiting: number,
): Work<Args, Value> {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (...args) => {
    if (running >= maxRunning) {
      if (waiting.length >= maxWaiting) throw new Error('too many proxy lookups waiting');
      await new Promise<void>((resolve) => waiting.push(resolve)); // takes over the place of one that has ended
    } else running += 1;
    try {
      return await work(...args);
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
