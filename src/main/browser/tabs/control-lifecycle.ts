// A piece of an agent's work on a page ends with its authority: when the user takes the tab, the lease goes, the page is
// another one, or the call is cancelled. A tab also renews its action signal without any of that, and work goes on then.
import {
  assertBrowserSignal,
  type BrowserActionContext,
  BrowserActionError,
  BrowserControlChange,
} from '../contracts.ts';
import type { BrowserGuest } from '../contracts.ts';

export interface BrowserControlLifecycle {
  readonly signal: AbortSignal;
  /** Watches nothing any more and leaves the signal as it is. */
  readonly stop: () => void;
  readonly cancel: () => void;
}

const TAB_CLOSED = 'the browser tab was closed';

export function browserControlLifecycle(
  { tab, signal: start, leaseId, callerSignal, approval }: BrowserActionContext,
  guest: BrowserGuest,
  onDestroyed?: (listener: () => void) => () => void,
): BrowserControlLifecycle {
  const isValid = () =>
    !guest.destroyed &&
    tab.guest === guest &&
    tab.controlMode !== 'human-paused' &&
    leaseId !== undefined &&
    tab.lease?.id === leaseId;
  const isApproved =
    !approval ||
    (approval.tabId === tab.handle &&
      approval.documentId === tab.documentId &&
      approval.controlGeneration === tab.controlGeneration);
  assertBrowserSignal(start);
  if (!isValid() || !isApproved)
    throw new BrowserActionError('document-changed', 'the navigation target or control lease changed before loading');

  const own = new AbortController();
  const lifetime = new DisposableStack();
  const stop = () => lifetime.dispose();
  const end = (reason: unknown) => {
    if (lifetime.disposed) return;
    stop();
    own.abort(reason);
  };
  const watch = (signal: AbortSignal) => {
    const follow = () => {
      const { reason } = signal;
      if (!(reason instanceof BrowserControlChange) || callerSignal?.aborted || !isValid()) return end(reason);
      // The authority installs the next controller right after it has aborted this one.
      queueMicrotask(() => {
        if (lifetime.disposed) return;
        if (isValid()) watch(tab.actions.signal);
        else end(new Error(TAB_CLOSED));
      });
    };
    if (signal.aborted) return follow();
    signal.addEventListener('abort', follow, { once: true });
    lifetime.defer(() => signal.removeEventListener('abort', follow));
  };

  const cancelled = () => end(callerSignal?.reason ?? new Error('navigation cancelled'));
  callerSignal?.addEventListener('abort', cancelled, { once: true });
  lifetime.defer(() => callerSignal?.removeEventListener('abort', cancelled));
  const leave = onDestroyed?.(() => end(new Error(TAB_CLOSED)));
  if (leave) lifetime.defer(leave);
  watch(start);
  if (callerSignal?.aborted) cancelled();
  return {
    signal: own.signal,
    stop,
    cancel() {
      own.abort(new Error('browser control action ended'));
      stop();
    },
  };
}
