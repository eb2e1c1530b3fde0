// The user and an agent press and type in the same pages. The agent's own input carries the mark of its debug session;
// everything else is the user's, and takes the page from the agent at once. A press must also have been announced.
import type { BrowserGuestInput, DeliveryWatch, MouseDelivery, WheelDelivery } from '../contracts.ts';
import type { TabTable } from './tab-table.ts';

const WATCH_MS = 60_000;
const EXPECTATION_MS = 10_000;

type Pointer = 'mouseDown' | 'mouseUp';
interface Watch {
  readonly kind: 'mouse' | 'wheel';
  readonly guestId: number;
  readonly windowId: number;
  readonly deadline: number;
  isValid: boolean;
  expected: { readonly type: Pointer; readonly deadline: number } | undefined;
  /** Began and ended: the press and the release, or the turn of the wheel. */
  began: boolean;
  ended: boolean;
  elsewhere: number;
}

const POINTER: Readonly<Record<string, Pointer>> = { pointerdown: 'mouseDown', pointerup: 'mouseUp' };

export class InputArbitration {
  readonly #tabs: TabTable;
  readonly #pauseUsers: (guestId: number) => void;
  readonly #watches = new Set<Watch>();

  constructor(tabs: TabTable, pauseUsers: (guestId: number) => void) {
    this.#tabs = tabs;
    this.#pauseUsers = pauseUsers;
  }

  take(guestId: number, event?: BrowserGuestInput): void {
    if (event && !this.#isUsers(guestId, event)) return;
    for (const watch of this.#watches) if (watch.guestId === guestId) watch.isValid = false;
    this.#pauseUsers(guestId);
  }

  watchMouse(guestId: number): DeliveryWatch<MouseDelivery> {
    const watch = this.#open('mouse', guestId);
    return {
      delivery: () => ({ pressed: watch.began, released: watch.ended, elsewhere: watch.elsewhere }),
      stop: () => void this.#watches.delete(watch),
    };
  }

  watchWheel(guestId: number): DeliveryWatch<WheelDelivery> {
    const watch = this.#open('wheel', guestId);
    return {
      delivery: () => ({ started: watch.began, ended: watch.ended, elsewhere: watch.elsewhere }),
      stop: () => void this.#watches.delete(watch),
    };
  }

  arm(guestId: number, type: Pointer): void {
    const now = Date.now();
    const watch = this.#live().find((one) => one.kind === 'mouse' && one.guestId === guestId && !one.expected);
    if (!watch) throw new Error('no available native mouse dispatch expectation');
    const isInOrder = type === 'mouseDown' ? !watch.began : watch.began && !watch.ended;
    if (!isInOrder) throw new Error('invalid native mouse dispatch sequence');
    watch.expected = { type, deadline: Math.min(watch.deadline, now + EXPECTATION_MS) };
  }

  #isUsers(guestId: number, event: BrowserGuestInput): boolean {
    const pointer = POINTER[event.type];
    if (event.type === 'pointermove') return false; // the press before it has told already
    if (!pointer && event.type !== 'wheel') return !event.fromAgent;
    const accepted = pointer ? this.#takePointer(guestId, pointer, event) : this.#takeWheel(guestId, event);
    const isWatched = this.#live().some((watch) => watch.kind === 'mouse' && watch.guestId === guestId);
    return !accepted && (pointer !== 'mouseUp' || isWatched);
  }

  #takePointer(guestId: number, type: Pointer, { fromAgent, button }: BrowserGuestInput): boolean {
    const watch = this.#watchOf('mouse', guestId, fromAgent && type === 'mouseDown');
    const { expected } = watch ?? {};
    if (!watch || !fromAgent || button !== 0 || expected?.type !== type || expected.deadline < Date.now()) return false;
    watch.expected = undefined;
    watch[type === 'mouseDown' ? 'began' : 'ended'] = true;
    return true;
  }

  // The browser sends one event for each turn that is commanded.
  #takeWheel(guestId: number, { fromAgent }: BrowserGuestInput): boolean {
    const watch = this.#watchOf('wheel', guestId, fromAgent);
    if (!watch || !fromAgent || watch.began) return false;
    watch.began = true;
    watch.ended = true;
    return true;
  }

  /** Of the page. What an agent sent to another page of its window is noted: it was not meant for that. */
  #watchOf(kind: Watch['kind'], guestId: number, isAgents: boolean): Watch | undefined {
    const windowId = this.#tabs.attached.get(guestId)?.windowId;
    const watches = this.#live().filter((watch) => watch.kind === kind && watch.windowId === windowId);
    const own = watches.find((watch) => watch.guestId === guestId);
    if (isAgents && !own) for (const watch of watches) watch.elsewhere++;
    return own;
  }

  #open(kind: Watch['kind'], guestId: number): Watch {
    const attached = this.#tabs.attached.get(guestId);
    if (!attached || attached.guest.destroyed) throw new Error('no live native pointer recipient');
    const { windowId } = attached;
    for (const watch of this.#watches) if (watch.deadline < Date.now()) this.#watches.delete(watch);
    if ([...this.#watches].some((watch) => watch.windowId === windowId))
      throw new Error('another native pointer sequence is active in this window');
    const watch: Watch = {
      ...{ kind, guestId, windowId, deadline: Date.now() + WATCH_MS, isValid: true },
      ...{ expected: undefined, began: false, ended: false, elsewhere: 0 },
    };
    this.#watches.add(watch);
    return watch;
  }

  #live(): Watch[] {
    const now = Date.now();
    return [...this.#watches].filter(({ isValid, deadline }) => isValid && deadline >= now);
  }
}
