// A page on which an agent acts may want to open windows. Such a page does not get one: the address goes to the agent, who
// needs the user's consent for its site and opens it as a tab.
import { errorMessageOf } from '../../../shared/error-message.ts';
import { type BrowserActionContext, BrowserActionError, type BrowserTabRecord } from '../contracts.ts';

const CHANGED = 'Browser popup authority changed';
type Opening = Promise<{ error?: unknown }>;

/**
 * One lease's hold on the windows that one page asks for. Openings start at once and gather in
 * #pending, and settled() waits for them later. Retiring is final: #failure is set once and not
 * cleared, so a new grant needs a new authority.
 */
class PopupAuthority {
  readonly leaseId: string | undefined;
  readonly #tab: BrowserTabRecord;
  readonly #guest: BrowserTabRecord['guest'];
  /**
   * Resolves with the failure instead of rejecting, so an authority that ends while nobody waits
   * leaves no unhandled rejection.
   */
  readonly #ended = Promise.withResolvers<{ error: unknown }>();
  readonly #leaveCaller: () => void;
  readonly #isCancelled: () => boolean;
  #openTab: ((url: string) => Promise<void>) | undefined;
  #pending: Opening[] = [];
  #failure: { error: unknown } | undefined;

  constructor({ tab, leaseId, callerSignal, openSitePopup }: BrowserActionContext) {
    this.#tab = tab;
    // Kept from the time of the grant: when the tab gets another page, isActive turns false.
    this.#guest = tab.guest;
    this.leaseId = leaseId;
    this.#openTab = openSitePopup;
    this.#isCancelled = () => callerSignal?.aborted === true;
    const retire = () => this.retire();
    // A signal that has aborted already fires no event, which is why isActive also reads its flag.
    callerSignal?.addEventListener('abort', retire, { once: true });
    this.#leaveCaller = () => callerSignal?.removeEventListener('abort', retire);
  }

  /**
   * Worked out anew at each read, as the tab's page, mode and lease can change without a word to
   * this object.
   */
  get isActive(): boolean {
    const { guest, opener, controlMode, lease } = this.#tab;
    const isHeld = guest !== null && guest === this.#guest && !guest.destroyed && opener === 'agent';
    const isInControl = controlMode !== 'human-paused' && this.leaseId !== undefined && lease?.id === this.leaseId;
    return !this.#failure && isHeld && isInControl && !this.#isCancelled();
  }

  /**
   * The outcome becomes a value right away, because settled() may come much later and a bare
   * rejection would go unhandled until then.
   */
  open(url: string, hasBody: boolean): void {
    this.#pending.push(
      this.#open(url, hasBody).then(
        () => ({}),
        (error: unknown) => ({ error }),
      ),
    );
  }

  /**
   * Openings under way are not stopped; their results are dropped, and whoever waits in settled()
   * gets this failure instead.
   */
  retire(): void {
    if (this.#failure) return;
    this.#failure = { error: new Error(CHANGED) };
    this.#leaveCaller();
    this.#openTab = undefined;
    this.#pending = [];
    this.#ended.resolve(this.#failure);
  }

  async settled(): Promise<void> {
    if (!this.isActive) this.retire();
    // More popups may be offered during the wait. With two pending and a third offered meanwhile,
    // the first round waits for two and the next for one. The race lets a retirement end the wait
    // even if an opening never finishes.
    while (!this.#failure && this.#pending.length > 0) {
      const openings = this.#pending.splice(0);
      const results = await Promise.race([Promise.all(openings), this.#ended.promise.then((end) => [end])]);
      const failed = results.find((result) => 'error' in result);
      if (failed) throw popupFailure(failed.error);
    }
    if (this.#failure) throw popupFailure(this.#failure.error);
  }

  /**
   * Being async, it turns these throws into the opening's error, which settled() reports.
   */
  async #open(url: string, hasBody: boolean): Promise<void> {
    if (!this.isActive) throw new Error(CHANGED);
    if (hasBody) throw new Error('it sends a form, which a new tab cannot do');
    if (!this.#openTab) throw new Error('Browser popup opening unavailable');
    await this.#openTab(url);
  }
}

const popupFailure = (error: unknown) =>
  new BrowserActionError('popup-failed', `Browser popup could not open: ${errorMessageOf(error)}`, true);

export class PopupAuthorities {
  readonly #byGuest = new Map<number, PopupAuthority>();

  /**
   * A repeated grant for a lease whose authority is still active changes nothing, so its pending
   * openings survive. One that is inactive from the start is retired but stays in the map, so that
   * settled() fails for its lease.
   */
  grant(context: BrowserActionContext): void {
    const { tab, leaseId, authorizeSite } = context;
    if (!tab.guest || !authorizeSite) return;
    const { id } = tab.guest;
    const present = this.#byGuest.get(id);
    if (present?.leaseId === leaseId && present?.isActive) return;
    present?.retire();
    const authority = new PopupAuthority(context);
    this.#byGuest.set(id, authority);
    if (!authority.isActive) authority.retire();
  }

  /** False: the page may have its own window, as far as pages may. */
  offer(guestId: number, url: string, hasBody: boolean): boolean {
    const authority = this.#byGuest.get(guestId);
    if (!authority?.isActive) return false;
    authority.open(url, hasBody);
    return true;
  }

  /**
   * A lease that does not hold the authority has nothing to wait for and returns without an error.
   */
  async settled(guestId: number, leaseId: string): Promise<void> {
    const authority = this.#byGuest.get(guestId);
    if (authority?.leaseId === leaseId) await authority.settled();
  }

  /** Of one lease, or whoever has it. */
  retire(guestId: number | undefined, leaseId?: string): void {
    if (guestId === undefined) return;
    const authority = this.#byGuest.get(guestId);
    if (!authority || (leaseId !== undefined && authority.leaseId !== leaseId)) return;
    authority.retire();
    this.#byGuest.delete(guestId);
  }
}
