import type { AppWindow } from '../../desktop/types.ts';

/** Lets every page save what it has, then closes it: a page cannot hold its window any more. */
export async function closeAppWindowDocuments(windows: readonly AppWindow[], signal: AbortSignal): Promise<void> {
  const open = windows.filter((window) => !window.destroyed);
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(new Error('Main window document close aborted'));
  if (signal.aborted) abort();
  signal.addEventListener('abort', abort, { once: true });
  const closed = open.map((window) => new Promise<void>((resolve) => window.on('closed', resolve)));
  try {
    if (!signal.aborted) for (const window of open) window.closeDocument();
    await Promise.race([Promise.all(closed), aborted.promise]);
  } finally {
    signal.removeEventListener('abort', abort);
  }
}
