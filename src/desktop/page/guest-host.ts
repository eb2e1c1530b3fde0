// Runs in an isolated world of every frame of a guest, and reports what the protocol does not: the user's input, the cursor,
// the context menu, the focus and the icons. A guest's own bridge, if it has one, speaks through `guestLink`.
import type { GuestLink } from '../../shared/guest-element.ts';
import type { FromPage, GuestNews, ToPage } from '../link-messages.ts';
import { browserWire as wire } from './browser-wire.ts';
import { HEAD_INTERVAL_MS, MAX_ICON_LENGTH, MAX_ICONS_TRIED, MAX_TITLE_LENGTH } from '../head-limits.ts';
import { AGENT_TWIST } from '../page-input.ts';
import { followContextMenu, takesText } from './context-menu.ts';
import type { GuestLayer } from './guest-page.ts';
import { isAgentKey } from './stray-keys.ts';
import { followGuestKeys } from './window-keys.ts';
import { LAYER, linkWorlds } from './world-link.ts';

interface World {
  __qorHost: (text: string) => void;
  __qorReceive: (text: string) => void;
  guestLink: GuestLink;
}
const world = globalThis as unknown as World;
const report = world.__qorHost;
const post = (message: FromPage) => report(wire.encode(message));
const tell = (news: GuestNews) => post(['guest', news]);

/**
 * Set by the first request for notifications, which only the top frame makes. Until then an answer
 * is dropped.
 */
let answerNotifications: ((permission: NotificationPermission) => void) | undefined;
const listeners = new Map<string, Set<(...args: any[]) => void>>();
world.__qorReceive = (text) => {
  for (const message of wire.decode(text) as ToPage[]) {
    if (message[0] === 'answer') answerNotifications?.(message[2] as NotificationPermission);
    // The set is copied first, so a listener may remove itself or add others without disturbing
    // the round.
    if (message[0] === 'event') for (const listener of [...(listeners.get(message[1]) ?? [])]) listener(...message[2]);
  }
};
world.guestLink = {
  send: (channel, ...args) => post(['send', channel, args]),
  on(channel, listener) {
    const set = listeners.get(channel) ?? new Set();
    // Adding to a set returns the set. A function registered twice on a channel is therefore
    // called once, and either of the returned functions removes it.
    listeners.set(channel, set.add(listener));
    return () => void set.delete(listener);
  },
};

function isOverText(x: number, y: number): boolean {
  const node = document.caretPositionFromPoint(x, y)?.offsetNode;
  if (node?.nodeType !== Node.TEXT_NODE) return false;
  const range = document.createRange();
  range.selectNodeContents(node);
  // The caret position can be the nearest text and not one under the point, as in the empty space
  // after a short line. The boxes of the text decide.
  return [...range.getClientRects()].some((b) => x >= b.left && x <= b.right && y >= b.top && y <= b.bottom);
}

/**
 * A computed cursor of 'auto' does not tell what is shown, so it is worked out here: the hand over
 * a link, the beam over text or a field, else the arrow. A cursor set by the page wins.
 */
function cursorAt(target: Element, x: number, y: number): string {
  const { cursor } = getComputedStyle(target);
  if (cursor !== 'auto') return cursor;
  if (target.closest('a[href]')) return 'pointer';
  return takesText(target) || isOverText(x, y) ? 'text' : 'default';
}

let shownCursor = '';
function watchInput(event: Event): void {
  // Events that the page's scripts dispatch are not the user's input.
  if (!event.isTrusted) return;
  const { type } = event;
  // Key events have no coordinates, and theirs are reported as 0, 0.
  const { clientX: x, clientY: y, button, twist, buttons } = event as Partial<PointerEvent>;
  // The target seen from the window is the host of a shadow tree; the path begins at the element
  // inside it.
  const target = event.composedPath()[0];
  if (type === 'pointermove' && target instanceof Element) {
    const cursor = cursorAt(target, x ?? 0, y ?? 0);
    if (cursor !== shownCursor) tell({ kind: 'cursor', cursor: (shownCursor = cursor) });
  }
  // A move without a button matters only for the cursor. With a button held it is reported as
  // well, so drags can be followed.
  if (type !== 'pointermove' || buttons)
    tell({
      kind: 'input',
      type,
      x: x ?? 0,
      y: y ?? 0,
      button,
      twist: isAgentKey(event) ? AGENT_TWIST : twist,
      key: (event as KeyboardEvent).key,
    });
}
const INPUT = ['pointermove', 'pointerdown', 'pointerup', 'wheel', 'touchstart', 'touchend', 'keydown'];
// Capturing on the window hears events that a handler deeper in the page stops. Passive, because
// nothing here cancels them and scrolling need not wait.
for (const type of INPUT) addEventListener(type, watchInput, { capture: true, passive: true });

followContextMenu((menu) => tell({ kind: 'menu', menu }));
followGuestKeys((keys, press) => tell({ kind: 'keys', keys, press }));

if (top === self) {
  const layer: GuestLayer = {
    requestNotifications: () =>
      new Promise((resolve) => {
        answerNotifications = resolve;
        tell({ kind: 'notifications' });
      }),
  };
  if (isSecureContext) linkWorlds(false)(LAYER, layer); // elsewhere the page itself would take the other end
  // The document is asked instead of trusting the event's name: when the focus goes into a frame
  // inside the page, the window is blurred while the document still has focus.
  for (const type of ['focus', 'blur'])
    addEventListener(type, ({ isTrusted }) => isTrusted && tell({ kind: 'focus', focused: document.hasFocus() }));
  let shown = '';
  // Makes the first wait negative, so the first read is not held back.
  let readAt = -Infinity;
  let later: ReturnType<typeof setTimeout> | undefined;
  const readHead = () => {
    // A direct read also takes the place of one that was waiting.
    clearTimeout(later);
    later = undefined;
    readAt = performance.now();
    const favicons = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')]
      .map(({ href }) => href)
      .filter(({ length }) => length <= MAX_ICON_LENGTH)
      .slice(0, MAX_ICONS_TRIED);
    // A web page that names no icon is given the customary address at the root of its site.
    if (!favicons.length && /^https?:$/.test(location.protocol))
      favicons.push(new URL('/favicon.ico', location.href).href);
    const head = { title: document.title.slice(0, MAX_TITLE_LENGTH), favicons };
    // The left side is read before the assignment on the right, so this compares the old text with
    // the new and tells only of changes.
    if (shown !== (shown = JSON.stringify(head))) tell({ kind: 'head', ...head });
  };
  // Some pages change their title with every frame, or faster.
  const readSoon = () => {
    // A change 200 ms after a read waits for the rest of HEAD_INTERVAL_MS. Further changes until
    // then share the timer already set, and the read sees the latest state.
    const wait = readAt + HEAD_INTERVAL_MS - performance.now();
    if (wait <= 0) readHead();
    else later ??= setTimeout(readHead, wait);
  };
  addEventListener('DOMContentLoaded', () => {
    readHead();
    // The text of the title is a node below the head, hence characterData and subtree.
    const changes = { childList: true, characterData: true, attributeFilter: ['href', 'rel'], subtree: true };
    if (document.head) new MutationObserver(readSoon).observe(document.head, changes);
  });
}
