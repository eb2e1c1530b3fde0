/*
 * Turns mouse and wheel events over a page's placeholder element into messages for the main
 * process. Capture listeners on the document find the element under the pointer, read the page's
 * identity from its attribute, and send the checked input under a rising sequence number. The held
 * press, the hovered page and that number are shared by all listeners of one installation. Answers
 * come back over a subscription that can cancel a press or set the cursor. The returned function
 * ends both directions.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import {
  type BrowserInputModifier,
  type BrowserNativeInput,
  parseBrowserNativeInput,
  parseBrowserNativeInputState,
} from '../shared/browser-native-input.ts';
import { BROWSER_NATIVE_PAGE_ATTRIBUTE, type BrowserNativeSurfaceIdentity } from '../shared/browser-native-surface.ts';
import type { Channels } from './channels.ts';

const { nativeInput, nativeInputState } = CHANNELS.browser;

/**
 * The keys are also the list of events that get listened to, so a new entry here is forwarded
 * without further wiring.
 */
const TYPES = { mousedown: 'mouseDown', mouseup: 'mouseUp', mousemove: 'mouseMove', wheel: 'mouseWheel' } as const;
const LINE_HEIGHT = 16;

// Over a page that the main process has laid on the window, the pointer reaches the element that keeps its place. What the
// user does there goes on to the page, which answers with the cursor that it wants.
export function installBrowserNativeInput(
  { send, subscribe }: Pick<Channels, 'send' | 'subscribe'>,
  document: Document = globalThis.document,
): () => void {
  // The page that took the last press, with the sequence number of that press. While it is set,
  // moves and releases go to this page wherever the pointer is, so a drag survives crossing the
  // page's edge.
  let gesture: (BrowserNativeSurfaceIdentity & { sequence: number }) | undefined;
  // The page last seen under the pointer, which is still owed a mouseLeave. It stays set when a
  // drag ends outside every page, and the next event then sends the leave.
  let hover: BrowserNativeSurfaceIdentity | undefined;
  // Counts across all pages and includes the leaves. The number is taken before the input is
  // parsed, so a rejected input leaves a gap.
  let nextSequence = 0;

  const leave = (event: MouseEvent, modifiers: BrowserInputModifier[]) => {
    if (!hover) return;
    const { clientX: x, clientY: y } = event;
    const rest = { button: 'left', clickCount: 0, modifiers } as const;
    send(nativeInput, { ...hover, sequence: ++nextSequence, type: 'mouseLeave', x, y, ...rest });
    hover = undefined;
  };

  const forward = (event: MouseEvent): void => {
    if (!event.isTrusted) return;
    const type = TYPES[event.type as keyof typeof TYPES];
    const isHeld = event.buttons !== 0;
    // A move without buttons means that the release was never heard here. Without this reset the
    // old page would go on receiving moves made over others.
    if (type === 'mouseDown' || (type === 'mouseMove' && !isHeld)) gesture = undefined;
    const hit = surfaceAt(document, event);
    // Must run before hover is replaced, or the old page would be forgotten without its leave.
    // Going from page a to page b therefore sends a's mouseLeave first and b's mouseMove second.
    if (!gesture && hover && !(hit && isSame(hit, hover))) leave(event, []);
    if (hit) hover = hit;
    // A drag that began elsewhere is none of the page's business.
    if (!gesture && (type === 'mouseUp' || (type === 'mouseMove' && isHeld))) return;
    // A wheel or a press belongs to whatever is under the pointer now, even during a drag. Moves
    // and releases prefer the page that holds the press.
    const target = type === 'mouseWheel' || type === 'mouseDown' ? hit : (gesture ?? hit);
    if (!target) return;

    const input = parseBrowserNativeInput(inputOf(event, type, target, ++nextSequence, document));
    // A rejected input starts no gesture and leaves the event's default action in place.
    if (!input) return;
    if (type === 'mouseDown') gesture = { ...identityOf(target), sequence: input.sequence };
    // On a release, buttons lists those still down, so the gesture lasts until the last one is up.
    if (type === 'mouseUp' && !isHeld) gesture = undefined;
    event.preventDefault();
    // Only the wheel is kept from other listeners; mouse events still reach the window's own
    // handlers.
    if (type === 'mouseWheel') event.stopImmediatePropagation();
    send(nativeInput, input);
  };

  const refuseMenu = (event: MouseEvent) => {
    if (!event.isTrusted || !surfaceAt(document, event)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  const stopFollowing = subscribe(nativeInputState, (payload) => {
    const state = parseBrowserNativeInputState(payload);
    if (!state) throw new Error('invalid-native-browser-input-state');
    if (state.type === 'cancel') {
      // The sequence must match too, so a late cancel for an earlier press cannot end a newer one
      // on the same page. Hover is dropped whatever the number, and no mouseLeave is sent for it.
      if (gesture && isSame(gesture, state) && gesture.sequence === state.sequence) gesture = undefined;
      if (hover && isSame(hover, state)) hover = undefined;
      return;
    }
    // A custom image needs a keyword after it in CSS, and auto is what shows if the image cannot
    // be used.
    const cursor =
      state.type === 'cursor' ? state.cursor : `url("${state.dataUrl}") ${state.hotspot.x} ${state.hotspot.y}, auto`;
    for (const element of document.querySelectorAll<HTMLElement>(`[${BROWSER_NATIVE_PAGE_ATTRIBUTE}]`)) {
      const surface = surfaceOf(element);
      if (surface && isSame(surface, state)) element.style.cursor = cursor;
    }
  });

  const life = new AbortController();
  // Capture runs these before handlers on the elements below. Passive has to be switched off
  // explicitly, because browsers may treat wheel listeners on the document as passive and would
  // then ignore preventDefault.
  const listen = (type: string, listener: (event: MouseEvent) => void) =>
    document.addEventListener(type, listener as EventListener, { capture: true, passive: false, signal: life.signal });
  for (const type of Object.keys(TYPES)) listen(type, forward);
  listen('contextmenu', refuseMenu);
  // In the capture phase this also hears the mouseleave of elements inside the document. The first
  // one clears hover, so those that follow send nothing.
  listen('mouseleave', (event) => event.isTrusted && leave(event, modifiersOf(event)));
  return () => {
    life.abort();
    stopFollowing();
    gesture = undefined;
  };
}

/**
 * The attribute is only text in the DOM, so its identity is tried out in a harmless mouseMove that
 * the shared parser must accept. The result holds the three identity fields and nothing else from
 * the attribute.
 */
function surfaceAt(document: Document, { clientX, clientY }: MouseEvent): BrowserNativeSurfaceIdentity | undefined {
  const element = document.elementFromPoint(clientX, clientY)?.closest(`[${BROWSER_NATIVE_PAGE_ATTRIBUTE}]`);
  const surface = element ? surfaceOf(element) : undefined;
  const probe = { type: 'mouseMove', x: clientX, y: clientY, button: 'left', clickCount: 0, modifiers: [] };
  const sound = surface && parseBrowserNativeInput({ ...surface, sequence: 1, ...probe });
  return sound ? identityOf(sound) : undefined;
}

/**
 * Checks no more than that the text is JSON for an object; surfaceAt has the fields checked by the
 * parser.
 */
function surfaceOf(element: Element): BrowserNativeSurfaceIdentity | undefined {
  try {
    const value: unknown = JSON.parse(element.getAttribute(BROWSER_NATIVE_PAGE_ATTRIBUTE) ?? '');
    return typeof value === 'object' && value ? (value as BrowserNativeSurfaceIdentity) : undefined;
  } catch {
    return undefined;
  }
}

function inputOf(
  event: MouseEvent,
  type: BrowserNativeInput['type'],
  target: BrowserNativeSurfaceIdentity,
  sequence: number,
  document: Document,
): BrowserNativeInput {
  const { clientX: x, clientY: y, detail } = event;
  return {
    ...identityOf(target),
    sequence,
    type,
    x,
    y,
    button: event.button === 1 ? 'middle' : event.button === 2 ? 'right' : 'left',
    clickCount: Math.min(3, Math.max(0, detail)),
    modifiers: modifiersOf(event),
    ...(type === 'mouseWheel' && wheelDeltas(event as WheelEvent, document)),
  };
}

/**
 * Converts to pixels: mode 0 is pixels already, 1 counts lines and 2 counts pages of the window's
 * height. The sign is turned, so one page down in a window 600 high becomes -600. An unknown mode
 * counts as pixels.
 */
function wheelDeltas({ deltaX, deltaY, deltaMode }: WheelEvent, document: Document) {
  const unit = [1, LINE_HEIGHT, document.documentElement.clientHeight][deltaMode] ?? 1;
  return { deltaX: -deltaX * unit, deltaY: -deltaY * unit };
}

/**
 * The buttons value is a bit set in which 2 is the right button and 4 the middle one. Shift with a
 * value of 5 gives shift, leftbuttondown and middlebuttondown.
 */
function modifiersOf({ shiftKey, ctrlKey, altKey, metaKey, buttons }: MouseEvent): BrowserInputModifier[] {
  const held: [isHeld: unknown, name: BrowserInputModifier][] = [
    [shiftKey, 'shift'],
    [ctrlKey, 'control'],
    [altKey, 'alt'],
    [metaKey, 'meta'],
    [buttons & 1, 'leftbuttondown'],
    [buttons & 4, 'middlebuttondown'],
    [buttons & 2, 'rightbuttondown'],
  ];
  return held.flatMap(([isHeld, name]) => (isHeld ? name : []));
}

/**
 * Strips whatever else the object carries, such as the sequence number of a gesture.
 */
const identityOf = ({ tabId, webContentsId, epoch }: BrowserNativeSurfaceIdentity) => ({ tabId, webContentsId, epoch });

/**
 * A different epoch makes a different page, even in the same tab.
 */
const isSame = (a: BrowserNativeSurfaceIdentity, b: BrowserNativeSurfaceIdentity): boolean =>
  a.tabId === b.tabId && a.webContentsId === b.webContentsId && a.epoch === b.epoch;
