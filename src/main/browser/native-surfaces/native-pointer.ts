/*
 * Checks the input messages a window's document sends for its pages and passes those that fit to
 * the right page. A message must first parse and carry a higher sequence than the last one from
 * that window; then its page is looked up, its identity and position are tested, and it is sent on
 * in the page's own coordinates. A press opens a gesture, kept per window, which holds input to
 * the pressed page until its last button is released. A gesture cut short is reported to the
 * document as a cancel, so both sides agree on what is held.
 */
import {
  type BrowserNativeInput,
  type BrowserNativeInputState,
  parseBrowserNativeInput,
} from '../../../shared/browser-native-input.ts';
import type { SurfaceBounds } from '../../../shared/browser-native-surface.ts';
import type { NativeSurfaceEntry } from './native-surface-host.ts';

interface PointerNeeds {
  /** The page of a tab, when it is shown. */
  find: (windowId: number, tabId: string) => NativeSurfaceEntry | undefined;
  userFocus: (pageId: number, explicit: boolean) => void;
  tell: (windowId: number, state: BrowserNativeInputState) => void;
}

/** From a press to the release of the last button, all input belongs to the page that was pressed. */
interface NativeGesture {
  readonly entry: NativeSurfaceEntry;
  /**
   * Copied at the press, because the epoch of the entry can rise while a button is still held.
   */
  readonly epoch: number;
  readonly pageId: number;
  /** Of the last press: the window knows the gesture by it. */
  sequence: number;
  readonly buttons: Set<string>;
}

// The user's pointer reaches the window's document, which hands on what falls on the place of a page. Whatever does not fit
// is dropped, and a press that was dropped is taken back in the document too.
export class NativePointer {
  readonly #needs: PointerNeeds;
  readonly #gestures = new Map<number, NativeGesture>();
  readonly #sequences = new Map<number, number>();

  constructor(needs: PointerNeeds) {
    this.#needs = needs;
  }

  take(windowId: number, payload: unknown): boolean {
    const input = parseBrowserNativeInput(payload);
    if (!input || input.sequence <= (this.#sequences.get(windowId) ?? 0)) return false;
    // The number is used up even if the input is refused below, so the same message cannot be
    // tried again.
    this.#sequences.set(windowId, input.sequence);
    const isHeld = input.modifiers.some((name) => name.endsWith('buttondown'));
    const old = this.#gestures.get(windowId);
    // Another page or epoch, or a button already counted as down, means that the old gesture
    // missed its end. A second, different button on the same page joins the gesture instead.
    const isPressedAnew =
      input.type === 'mouseDown' && old && (!belongsTo(old, input) || old.buttons.has(input.button));
    // A move without a held button also shows that a release was lost. Clearing comes before the
    // checks below, so this move is judged as plain hovering.
    if (isPressedAnew || (input.type === 'mouseMove' && !isHeld)) this.clearGesture(windowId);

    const entry = this.#needs.find(windowId, input.tabId);
    if (!entry || !this.#accepts(windowId, entry, input, isHeld)) return this.#reject(windowId, input);
    return this.#deliver(windowId, entry, input);
  }

  /** The page of the gesture is not shown any more. */
  drop(entry: NativeSurfaceEntry): void {
    if (this.#gestures.get(entry.windowId)?.entry === entry) this.clearGesture(entry.windowId);
  }

  clearGesture(windowId: number): void {
    const gesture = this.#gestures.get(windowId);
    if (!gesture) return;
    this.#gestures.delete(windowId);
    const { entry, pageId: webContentsId, epoch, sequence } = gesture;
    this.#needs.tell(windowId, { tabId: entry.tabId, webContentsId, epoch, type: 'cancel', sequence });
  }

  /**
   * Tells the document nothing. With the sequence gone as well, the next document can start again
   * at 1.
   */
  forget(windowId: number): void {
    this.#gestures.delete(windowId);
    this.#sequences.delete(windowId);
  }

  #accepts(windowId: number, entry: NativeSurfaceEntry, input: BrowserNativeInput, isHeld: boolean): boolean {
    const { type, button, epoch, webContentsId } = input;
    const place = entry.placement?.bounds;
    if (!place || entry.epoch !== epoch || entry.view?.contents.id !== webContentsId) return false;
    const gesture = this.#gestures.get(windowId);
    if (gesture && !belongsTo(gesture, input)) return false;
    // The right and lower edges lie outside: with x 100 and width 200, 299 is inside and 300 is
    // not.
    const isInside = contains(place, input) && contains(entry.placement?.clipBounds ?? place, input);
    switch (type) {
      case 'mouseDown':
      case 'mouseWheel':
        return isInside && entry.owner.focused;
      case 'mouseUp':
        // A release counts wherever it happens, provided that its button was pressed in this
        // gesture.
        return gesture?.buttons.has(button) ?? false;
      case 'mouseMove':
        // A gesture may leave the page, but a drag begun elsewhere must not enter it.
        return gesture !== undefined || (isInside && !isHeld);
      case 'mouseLeave':
        return true;
    }
  }

  #deliver(windowId: number, entry: NativeSurfaceEntry, input: BrowserNativeInput): boolean {
    const { type, x, y, button, clickCount, modifiers, deltaX, deltaY, sequence, epoch } = input;
    const { contents } = entry.view!;
    const isPress = type === 'mouseDown';
    if (isPress) {
      const known = this.#gestures.get(windowId);
      const gesture = known ?? { entry, epoch, pageId: contents.id, sequence, buttons: new Set() };
      gesture.sequence = sequence;
      gesture.buttons.add(button);
      // Stored before the focus calls below: if they lead to the page being hidden, drop finds the
      // gesture and cancels it.
      this.#gestures.set(windowId, gesture);
    }
    if (isPress || type === 'mouseWheel') this.#needs.userFocus(contents.id, true);
    if (isPress) contents.focus();
    if (!entry.attached || entry.retired) return this.#reject(windowId, input); // somebody has hidden it for that
    const { bounds } = entry.placement!;
    const scale = entry.owner.contents.zoom();
    // The origin is rounded as it was when the view was placed, then the zoom is taken out. With
    // the page at x 100, a pointer at 110 becomes 10 at zoom 1 and 5 at zoom 2; during a drag the
    // result may be negative.
    contents.sendInput({
      type,
      x: (x - Math.round(bounds!.x)) / scale,
      y: (y - Math.round(bounds!.y)) / scale,
      button,
      clickCount,
      modifiers,
      ...(deltaX !== undefined && { deltaX }),
      ...(deltaY !== undefined && { deltaY }),
    });
    const gesture = this.#gestures.get(windowId);
    if (type === 'mouseUp' && gesture?.buttons.delete(button) && gesture.buttons.size === 0)
      this.#gestures.delete(windowId);
    return true;
  }

  #reject(windowId: number, input: BrowserNativeInput): false {
    const { tabId, webContentsId, epoch, sequence } = input;
    const gesture = this.#gestures.get(windowId);
    // Refused input of the current gesture ends that gesture. Otherwise a refused press alone is
    // answered, and the rest is dropped silently.
    if (gesture && belongsTo(gesture, input)) this.clearGesture(windowId);
    else if (input.type === 'mouseDown')
      this.#needs.tell(windowId, { tabId, webContentsId, epoch, type: 'cancel', sequence });
    return false;
  }
}

const belongsTo = ({ entry, pageId, epoch }: NativeGesture, input: BrowserNativeInput): boolean =>
  entry.tabId === input.tabId && pageId === input.webContentsId && epoch === input.epoch;

const contains = ({ x, y, width, height }: SurfaceBounds, at: { x: number; y: number }): boolean =>
  at.x >= x && at.y >= y && at.x < x + width && at.y < y + height;
