// Brings a tab to an address, and to nothing else: a site that sends its visitors on needs a consent of its own.
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { BrowserActionError, type BrowserGuest } from '../contracts.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import type { NavigationGate } from './navigation-gate.ts';

const ROUND_MS = 25;

export interface PageLoad {
  readonly guest: BrowserGuest;
  readonly url: string;
  readonly approvedOrigin: string;
  readonly signal: AbortSignal;
  /** Closed to all other origins. */
  readonly gate: NavigationGate;
  readonly readyMs?: number;
}

/** Answers where the tab has come to. */
export async function loadApprovedPage({
  guest,
  url,
  approvedOrigin,
  signal,
  gate,
  readyMs = TOOL_TIMEOUT_POLICY.browserNavigationReadyMs,
}: PageLoad): Promise<string> {
  signal.throwIfAborted();
  if (browserOrigin(url) !== approvedOrigin)
    throw new BrowserActionError('unapproved-origin', 'the requested URL does not match the approved origin');
  await gate.admit(url);

  let [hasCommitted, isReady] = [false, false];
  let failure: unknown;
  // Takes the listeners off again on each way out, by return or by throw.
  using listeners = new DisposableStack();
  listeners.defer(
    guest.on('did-navigate', () => {
      // An address without a web origin does not count as a commit.
      hasCommitted = browserOrigin(guest.url()) !== null;
    }),
  );
  listeners.defer(
    guest.on('did-navigate-in-page', (event) => {
      // A move within the document brings no new `dom-ready`, so it counts as committed and ready
      // at once.
      if (event.isMainFrame && event.url === url) hasCommitted = isReady = true;
    }),
  );
  listeners.defer(
    guest.on('dom-ready', () => {
      // Before the commit, this event may still belong to the old document.
      isReady ||= hasCommitted;
    }),
  );
  guest.load(url).then(
    () => {
      hasCommitted = isReady = browserOrigin(guest.url()) !== null;
    },
    (error: unknown) => {
      failure = error;
    },
  );

  // Time the gate spends paused is not counted. If `pausedMs` goes from 200 to 700 while 1000 ms
  // pass, the loop reckons 1000 + 200 - 700 = 500 ms.
  const start = performance.now() - gate.pausedMs;
  try {
    while (!isReady && failure === undefined && gate.redirectedTo === undefined) {
      await sleep(ROUND_MS, undefined, { signal });
      gate.assertAllowed();
      // While the gate is waiting, the deadline is not looked at.
      if (gate.waiting || performance.now() - start - gate.pausedMs < readyMs) continue;
      if (hasCommitted) break; // a page that goes on loading can be used all the same
      throw new BrowserActionError(
        'load-timeout',
        'the main browser document did not commit before the readiness deadline',
      );
    }
    // Comes before the failure, because a redirect that is held back can make the load fail as
    // well, and the redirect tells the agent more.
    if (gate.redirectedTo !== undefined) throw redirectFailure(approvedOrigin, gate.redirectedTo);
    if (failure !== undefined)
      throw new BrowserActionError('load-failed', `the page did not load: ${errorMessageOf(failure)}`, true);
    // Read from the tab, since a redirect within the origin may have changed the address.
    return guest.url();
  } catch (error) {
    // Ends a load still under way, so that the tab does not arrive after the error was reported.
    if (!guest.destroyed) guest.stop();
    signal.throwIfAborted(); // with its own reason
    throw error;
  }
}

const redirectFailure = (approvedOrigin: string, destination: string) =>
  new BrowserActionError(
    'cross-origin-redirect',
    `${approvedOrigin} redirected to ${browserOrigin(destination) ?? 'a non-web address'}; the redirect was not followed. Call browser_navigate with that URL to ask for it.`,
  );
