// Presses, keys and drags of an agent. Each is proved to have reached its page: the user works in the same window, and a
// report that nothing stands behind would send the agent on from a wrong idea.
import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { BrowserActionError, type BrowserTabAuthority } from '../contracts.ts';
import { type InterceptedDrag, parseInterceptedDragData } from '../tabs/intercepted-drag.ts';
import type { AgentPage } from './agent-page.ts';
import type { Key } from './key-table.ts';

/**
 * Viewport coordinates in CSS pixels, the same that elementFromPoint and Input.dispatchMouseEvent
 * use. They go stale as soon as the page scrolls.
 */
export interface Point {
  readonly x: number;
  readonly y: number;
}

export type InputTabs = Pick<BrowserTabAuthority, 'watchMouse' | 'watchWheel' | 'armMouse'>;

/**
 * The limit for one protocol command. The two below limit the waiting for what should follow a
 * command that was already answered.
 */
const COMMAND_MS = 5_000;
const REPORT_MS = 2_000;
const PAYLOAD_MS = 1_000;
const ROUND_MS = 10;

/**
 * `mayHaveActed` tells whether the page may have received part of the input, in which case
 * repeating the action could do it twice.
 */
const undelivered = (message: string, mayHaveActed = false) =>
  new BrowserActionError('input-not-delivered', message, mayHaveActed);

export class PageInput {
  readonly #tabs: InputTabs;
  readonly #windows = new KeyedQueue<number>();

  constructor(tabs: InputTabs) {
    this.#tabs = tabs;
  }

  /** A window has one keyboard and one pointer. The user gets them back where he had them. */
  async inTurn<T>(page: AgentPage, work: () => Promise<T>): Promise<T> {
    // The queue is keyed by window, not by tab, so two tabs of one window do not mix their
    // presses. The abort is checked inside the turn, since it may have come while waiting, and
    // before any focus is borrowed.
    const turn = this.#windows.run(page.tab.windowId, async () => {
      page.signal.throwIfAborted();
      const giveBack = await page.guest.borrowFocus();
      try {
        return await work();
      } finally {
        await giveBack().catch(() => {}); // the window is gone, and its focus with it
      }
    });
    // The caller hears of an abort at once, while the queued function still runs on to its finally
    // and gives the focus back.
    return untilAborted(page.signal, turn);
  }

  /** `isLeaving`: a page that is being left tells nothing of the release. */
  async click(page: AgentPage, point: Point, isLeaving: () => boolean = () => false): Promise<void> {
    const { id } = page.guest;
    // Watching starts before the first event is sent, or a quick report could be missed.
    const watch = this.#tabs.watchMouse(id);
    try {
      await mouse(page, 'mouseMoved', point);
      this.#tabs.armMouse(id, 'mouseDown');
      await mouse(page, 'mousePressed', point, { button: 'left', buttons: 1, clickCount: 1 });
      await reported(page, () => watch.delivery().pressed);
      const isPressed = watch.delivery().pressed;
      if (isPressed) this.#tabs.armMouse(id, 'mouseUp');
      else watch.stop(); // no button stays down, whatever became of the press
      // Sent even if the press was never reported, so that the button does not stay down.
      await mouse(page, 'mouseReleased', point, { button: 'left', clickCount: 1 });
      if (isPressed) await reported(page, () => watch.delivery().released || isLeaving());
      const { released, elsewhere } = watch.delivery();
      if (elsewhere > 0) throw reachedAnother();
      // A press nobody reported fails with `mayHaveActed` false. A press reported without its
      // release fails with true, unless the page is being left.
      if (!isPressed || !(released || isLeaving()))
        throw undelivered('this page did not report the press, so the action did not complete; try again', isPressed);
    } finally {
      // May be the second stop, after the one for an unreported press.
      watch.stop();
    }
  }

  async wheel(page: AgentPage, point: Point, delta: { deltaX: number; deltaY: number }): Promise<void> {
    const watch = this.#tabs.watchWheel(page.guest.id);
    try {
      await mouse(page, 'mouseMoved', point);
      await mouse(page, 'mouseWheel', point, delta);
      await reported(page, () => watch.delivery().ended);
      const { started, ended, elsewhere } = watch.delivery();
      if (elsewhere > 0) throw reachedAnother();
      // A wheel turn that started but did not end may have scrolled the page, so `started` becomes
      // `mayHaveActed`.
      if (!started || !ended)
        throw undelivered('this page did not report the press, so the action did not complete; try again', started);
    } finally {
      watch.stop();
    }
  }

  /** False when the page has heard nothing of it. */
  async press(page: AgentPage, { key, code, keyCode, text }: Key): Promise<boolean> {
    let isHeard = false;
    const leave = page.guest.on('input-event', (event) => {
      // The user may strike the same key at this moment; only the agent's own keydown is proof.
      isHeard ||= event.type === 'keydown' && event.fromAgent && event.key === key;
    });
    try {
      const event = { key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode };
      // Only a key with text types a character. Keys such as arrows go as rawKeyDown, which brings
      // no text along.
      const typed = text === undefined ? { type: 'rawKeyDown' } : { type: 'keyDown', text, unmodifiedText: text };
      await page.send('Input.dispatchKeyEvent', { ...event, ...typed }, COMMAND_MS);
      await page.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }, COMMAND_MS);
      await reported(page, () => isHeard);
      return isHeard;
    } finally {
      leave();
    }
  }

  async drag(page: AgentPage, drag: DragEnds): Promise<void> {
    const { id } = page.guest;
    const watch = this.#tabs.watchMouse(id);
    // Shared by #drag, takePayload and release: it records how far the drag got, so that cleaning
    // up undoes just that much.
    const state: DragState = { isHeld: false, isIntercepting: false };
    const leave = page.session.onEvent((method, params) => {
      if (method === 'Input.dragIntercepted') takePayload(page, state, params.data);
    });
    try {
      await this.#drag(page, drag, state, () => watch.delivery());
    } catch (error) {
      // Once the drop is on its way, every error is reworded to warn against repeating it.
      throw state.drop ? dropFailure(state.drop, error) : error;
    } finally {
      leave();
      watch.stop(); // the release below answers no press that somebody waits for
      await release(page, drag, state);
    }
  }

  async #drag(
    page: AgentPage,
    { source, target, isDraggable, targetAgain }: DragEnds,
    state: DragState,
    delivery: () => { pressed: boolean; released: boolean; elsewhere: number },
  ): Promise<void> {
    const { id } = page.guest;
    // Must come before the press. Otherwise the browser would start a native drag of its own
    // instead of handing over the payload.
    await input(page, 'setInterceptDrags', { enabled: true });
    state.isIntercepting = true;
    await mouse(page, 'mouseMoved', source);
    this.#tabs.armMouse(id, 'mouseDown');
    await mouse(page, 'mousePressed', source, { button: 'left', buttons: 1, clickCount: 1 });
    state.isHeld = true;
    await reported(page, () => delivery().pressed);
    if (!delivery().pressed) throw undelivered('the drag did not reach only the intended page');
    state.mayIntercept = true;
    // A drag begins once the pointer has left the place of the press.
    const halfway = { x: (source.x + target.x) / 2, y: (source.y + target.y) / 2 };
    // From (100, 200) to (300, 400) the pointer passes (200, 300) first, with the button held in
    // both moves.
    for (const point of [halfway, target]) await mouse(page, 'mouseMoved', point, { button: 'left', buttons: 1 });
    if (isDraggable) await reported(page, () => Boolean(state.payload ?? state.refusal), PAYLOAD_MS);
    if (state.refusal) throw state.refusal;

    const { payload } = state;
    if (!payload) {
      if (isDraggable)
        throw new BrowserActionError(
          'drag-not-intercepted',
          'the page did not provide a native drag payload; no drop was sent',
        );
      // Without a payload this is a drag made of pointer events alone, and releasing the button at
      // the target completes it.
      this.#tabs.armMouse(id, 'mouseUp');
      await mouse(page, 'mouseReleased', target, { button: 'left', clickCount: 1 });
      state.isHeld = false;
      await reported(page, () => delivery().released);
      // A payload can still arrive during the release. Then the browser did treat this as a native
      // drag, and the release was no drop.
      if (state.payload ?? state.refusal)
        throw new BrowserActionError(
          'drag-not-intercepted',
          'the native drag payload arrived too late; no destination drop was sent',
        );
      const { released, elsewhere } = delivery();
      if (!released || elsewhere > 0) throw undelivered('the drag did not reach only the intended page', true);
      return;
    }
    // From here the drag events are sent by hand, so the browser's own drag and its interception
    // have to end first.
    await input(page, 'cancelDragging');
    state.isHeld = false;
    await input(page, 'setInterceptDrags', { enabled: false });
    state.isIntercepting = false;
    // The page may have moved things since the press, so the target is located anew just before
    // the drop.
    const point = await targetAgain();
    const data = { items: payload.items, dragOperationsMask: payload.dragOperationsMask };
    // Noted before dragEnter is sent: if that fails halfway, release still sends the dragCancel.
    state.entered = data;
    for (const type of ['dragEnter', 'dragOver']) await input(page, 'dispatchDragEvent', { type, ...point, data });
    // Set before sending, because a command that fails may have reached the page all the same.
    state.drop = 'sent';
    await input(page, 'dispatchDragEvent', { type: 'drop', ...point, data });
    state.drop = 'answered';
    if (delivery().elsewhere > 0) throw undelivered('the drag did not reach only the intended page');
  }
}

export interface DragEnds {
  readonly source: Point;
  readonly target: Point;
  /** The browser takes such an element away as data, and the drop has to bring it. */
  readonly isDraggable: boolean;
  /** Both ends must still be there when it comes to the drop. */
  readonly targetAgain: () => Promise<Point>;
}

interface DragState {
  isHeld: boolean;
  isIntercepting: boolean;
  /** The page has the press, and the pointer is on its way. */
  mayIntercept?: boolean;
  /**
   * At most one of `payload` and `refusal` is set, and the first interception decides which.
   */
  payload?: InterceptedDrag;
  refusal?: Error;
  entered?: object;
  drop?: 'sent' | 'answered';
}

function takePayload(page: AgentPage, state: DragState, data: unknown): void {
  // Later interceptions change nothing, so the data dropped is the data first taken.
  if (state.payload ?? state.refusal) return;
  try {
    if (!state.mayIntercept || !state.isHeld)
      throw new BrowserActionError(
        'invalid-drag-source',
        'the intercepted payload did not follow the observed source press; no drop was sent',
      );
    state.payload = parseInterceptedDragData(data, page.guest.url());
  } catch (error) {
    // Kept instead of thrown, since this runs inside an event listener; #drag looks for it at its
    // next step.
    state.refusal = error as Error;
  }
}

/** No page is left with a button held down, also when the agent has lost it: hence not through the page of the action. */
async function release({ session }: AgentPage, { target }: DragEnds, state: DragState): Promise<void> {
  // Each step gets five seconds and its errors are swallowed, so one failing step cannot keep the
  // next from running or hide the error of the drag itself.
  const clean = (method: string, params?: object) =>
    Promise.race([session.send(`Input.${method}`, params), sleep(COMMAND_MS, undefined, { ref: false })]).catch(
      () => {},
    );
  // Only a target that was entered and got no drop has to be told that the drag is off.
  if (state.entered && !state.drop)
    await clean('dispatchDragEvent', { type: 'dragCancel', ...target, data: state.entered });
  if (state.isHeld) {
    await clean('cancelDragging');
    await clean('dispatchMouseEvent', { type: 'mouseReleased', ...target, button: 'left', clickCount: 1 });
  }
  if (state.isIntercepting) await clean('setInterceptDrags', { enabled: false });
}

function dropFailure(drop: 'sent' | 'answered', error: unknown): Error {
  if (drop === 'sent')
    return new BrowserActionError(
      'drag-outcome-unknown',
      'the destination drop was sent but its outcome is unknown; do not repeat it automatically',
      true,
    );
  // An 'input-not-delivered' raised after the answered drop keeps its code, but `mayHaveActed`
  // becomes true.
  return new BrowserActionError(
    error instanceof BrowserActionError ? error.code : 'drag-outcome-unknown',
    'the destination acknowledged the drop before this action stopped; do not repeat it automatically',
    true,
  );
}

const reachedAnother = () =>
  undelivered(
    'the press reached another page in this window, so this action did not complete; take a new snapshot and try again',
  );

const input = (page: AgentPage, method: string, params?: object) => page.send(`Input.${method}`, params, COMMAND_MS);

const mouse = (page: AgentPage, type: string, { x, y }: Point, more?: object) =>
  input(page, 'dispatchMouseEvent', { type, x, y, ...more });

/** Pages tell of their input a moment after the browser has answered for it. */
async function reported({ signal }: AgentPage, isSo: () => boolean, withinMs = REPORT_MS): Promise<void> {
  // Running out of time is no error here, so callers have to check afterwards what was really
  // reported. The condition is tested before the first sleep, and an abort rejects the sleep.
  const deadline = performance.now() + withinMs;
  while (!isSo() && performance.now() < deadline) await sleep(ROUND_MS, undefined, { signal });
}

/**
 * Resolves when the browser has answered the move; whether the page noticed is not checked.
 */
export const movePointer = (page: AgentPage, point: Point): Promise<void> => mouse(page, 'mouseMoved', point);
