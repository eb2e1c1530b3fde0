import { AsyncLocalStorage } from 'node:async_hooks';
import { CodedError } from '../../shared/coded-error.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';

// The ledger and the files that it speaks of change together: a capture holds the lock until the tool has written.
const queue = new KeyedQueue();
const holder = new AsyncLocalStorage<{ isHeld: boolean }>();

/** With a largest wait: one write that hangs on a lost network drive must not stop every chat. */
export function withLedgerLock<T>(run: () => Promise<T>, maxWaitMs?: number): Promise<T> {
  if (holder.getStore()?.isHeld) {
    return Promise.reject(new CodedError('code-checkpoint-nested', 'A file change must not begin inside another one'));
  }
  const givenUp = Promise.withResolvers<never>();
  let isGivenUp = false;
  let timer: NodeJS.Timeout | undefined;
  const work = queue.run('ledger', async () => {
    clearTimeout(timer);
    if (isGivenUp) return givenUp.promise;
    const hold = { isHeld: true };
    try {
      return await holder.run(hold, run);
    } finally {
      hold.isHeld = false;
    }
  });
  if (maxWaitMs === undefined) return work;
  timer = setTimeout(() => {
    isGivenUp = true;
    givenUp.reject(
      new CodedError('code-checkpoint-busy', 'The code checkpoints are held by a write that does not end'),
    );
  }, maxWaitMs);
  return Promise.race([work, givenUp.promise]);
}
