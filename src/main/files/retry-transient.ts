import { setTimeout as delay } from 'node:timers/promises';

// On Windows a virus scanner or an open editor may hold a file for a moment, which reads as a missing right.
const TRANSIENT = new Set(['EBUSY', 'EMFILE', 'ENFILE', 'EAGAIN', ...(process.platform === 'win32' ? ['EPERM'] : [])]);
const PAUSES_MS = [20, 100, 300];

/** Tries again while another program may only have been in the way. */
export async function retryTransient<T>(run: () => Promise<T>): Promise<T> {
  for (const pause of PAUSES_MS) {
    try {
      return await run();
    } catch (error) {
      if (!TRANSIENT.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
      await delay(pause);
    }
  }
  return run();
}
