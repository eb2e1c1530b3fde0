// While an agent acts in a page, its documents load only from where the user lets the agent go. A request waits here as long
// as he thinks about it, and no deadline counts that time.
import type { NavigationRequest } from '../../../desktop/types.ts';
import { validateExternalUrl } from '../../../shared/external-url.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import type { BrowserGuest } from '../contracts.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';

export interface GateRules {
  readonly signal: AbortSignal;
  /** Throws without the user's consent. */
  readonly authorize: (url: string, signal: AbortSignal) => Promise<void>;
  /** Where the user has the tab, he goes where he likes. */
  readonly isUsers: () => boolean;
  /** Nothing else may come instead of what was approved. */
  readonly onlyOrigin?: string;
}

export class NavigationGate implements Disposable {
  /** Where the page wanted to lead from the only origin that was allowed. */
  redirectedTo: string | undefined;
  readonly #rules: GateRules;
  readonly #lifetime = new DisposableStack();
  readonly #closing = new AbortController();
  #waiting = 0;
  #since = 0;
  #pausedMs = 0;
  #refusal: Error | undefined;

  constructor(guest: BrowserGuest, rules: GateRules) {
    this.#rules = rules;
    const admit = (request: NavigationRequest) => {
      if (request.isMainFrame && !rules.isUsers()) request.hold(this.admit(request.url).then(() => true));
    };
    this.#lifetime.defer(guest.on('will-navigate', admit));
    this.#lifetime.defer(guest.on('will-redirect', admit));
  }

  get waiting(): boolean {
    return this.#waiting > 0;
  }

  get pausedMs(): number {
    return this.#pausedMs + (this.waiting ? performance.now() - this.#since : 0);
  }

  assertAllowed(): void {
    if (this.#refusal) throw this.#refusal;
  }

  async admit(url: string): Promise<void> {
    const { authorize, onlyOrigin, signal } = this.#rules;
    if (onlyOrigin !== undefined && browserOrigin(url) !== onlyOrigin) {
      this.redirectedTo ??= url;
      throw new Error('Browser navigation denied');
    }
    if (this.#waiting++ === 0) this.#since = performance.now();
    try {
      const ending = AbortSignal.any([signal, this.#closing.signal]);
      ending.throwIfAborted();
      if (browserOrigin(url) === null || !validateExternalUrl(url).ok) throw new Error('Browser navigation denied');
      await untilAborted(ending, authorize(url, ending));
      ending.throwIfAborted();
    } catch (error) {
      this.#refusal = error instanceof Error ? error : new Error('Browser site approval denied');
      throw this.#refusal;
    } finally {
      if (--this.#waiting === 0) this.#pausedMs += performance.now() - this.#since;
    }
  }

  /** What still waits is refused. */
  [Symbol.dispose](): void {
    this.#lifetime.dispose();
    this.#closing.abort(new Error('Browser navigation gate closed'));
  }
}
