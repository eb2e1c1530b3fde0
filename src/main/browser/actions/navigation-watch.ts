// A click or a key may lead to another page. The action ends when that page is there, or has failed.
import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserActionError, type BrowserGuest } from '../contracts.ts';
import type { NavigationGate } from './navigation-gate.ts';
import type { PageSession } from './page-session.ts';

/**
 * How often outcome looks again while it waits, so it notices an ending at most about this long
 * after it came.
 */
const ROUND_MS = 25;
/** Pages answer a click a moment later. */
const REACTION_MS = 100;
const MAX_CHARS = 200;

const short = (text: string) => text.slice(0, MAX_CHARS);

export class NavigationWatch implements Disposable {
  readonly #guest: BrowserGuest;
  readonly #lifetime = new DisposableStack();
  #isRequested = false;
  /**
   * Stays undefined until a navigation has been requested and has ended. The first outcome is
   * kept: a crash after 'done' no longer turns the action into a failure.
   */
  #end: 'done' | BrowserActionError | undefined;

  constructor(guest: BrowserGuest, session: Pick<PageSession, 'onEvent'>, mainFrameId: string) {
    this.#guest = guest;
    const begin = () => {
      this.#isRequested = true;
    };
    // An ending counts only after a request. Without this check, the did-stop-loading of an
    // earlier load would pass for the end of a navigation that this action has yet to start.
    const end = (outcome: 'done' | BrowserActionError) => {
      if (this.#isRequested) this.#end ??= outcome;
    };
    // Begins first, since end would otherwise drop a failure that came without any request seen
    // before it, such as a click that closes its own tab.
    const fail = (code: string, message: string) => {
      begin();
      end(new BrowserActionError(code, message, true));
    };
    const events = [
      session.onEvent((method, params) => {
        // A link that opens in another tab leaves this page where it is, so there is nothing to
        // wait for here.
        const isRequest = method === 'Page.frameRequestedNavigation' && params.disposition === 'currentTab';
        if (isRequest && params.frameId === mainFrameId) begin();
      }),
      guest.on('did-start-navigation', ({ isMainFrame }) => isMainFrame && begin()),
      guest.on('will-navigate', ({ isMainFrame }) => isMainFrame && begin()),
      guest.on('did-navigate', () => end('done')),
      guest.on('did-navigate-in-page', ({ isMainFrame }) => isMainFrame && end('done')),
      guest.on('did-stop-loading', () => end('done')),
      guest.on('did-fail-load', ({ isMainFrame, url, errorDescription }) => {
        if (!isMainFrame) return;
        fail('load-failed', `the action started loading ${short(url)}, which failed: ${short(errorDescription)}`);
      }),
      guest.on('render-process-gone', () => fail('tab-gone', "the tab's page crashed while loading")),
      guest.on('destroyed', () => fail('tab-gone', 'the tab was closed while its page was loading')),
    ];
    for (const leave of events) this.#lifetime.defer(leave);
  }

  get requested(): boolean {
    return this.#isRequested;
  }

  /** Throws when the page that was asked for did not come. The user's time to decide does not count. */
  async outcome(signal: AbortSignal, maxMs: number, gate: NavigationGate): Promise<void> {
    const from = short(this.#guest.url());
    await sleep(REACTION_MS, undefined, { signal });
    // Earlier pauses are taken out at the start. With 300 ms paused at time 1000, start is 700; at
    // time 6000 with 4300 ms paused, 6000 - 700 - 4300 leaves 1000 ms that count.
    const start = performance.now() - gate.pausedMs;
    // A request waiting at the gate keeps the loop going even when an end is already noted.
    while (gate.waiting || (this.#isRequested && !this.#end)) {
      gate.assertAllowed();
      if (!gate.waiting && performance.now() - start - gate.pausedMs > maxMs) break;
      await sleep(ROUND_MS, undefined, { signal });
    }
    // Asked once more, because the refusal may have come during the last sleep. It goes before the
    // other checks, so a refusal wins over a noted 'done'.
    gate.assertAllowed();
    if (!this.#isRequested) return;
    if (this.#end instanceof BrowserActionError) throw this.#end;
    if (this.#end) return;
    const seconds = Math.round(maxMs / 1000);
    throw new BrowserActionError(
      'navigation-incomplete',
      `the action started a navigation from ${from} that did not finish within ${seconds}s; take a new browser_snapshot to see the page`,
      true,
    );
  }

  [Symbol.dispose](): void {
    this.#lifetime.dispose();
  }
}
