// The keys of a window. The browser that shows it has commands of its own on many of them, and none of those may act on our
// page: they open its windows, its history and its dialogs.
import type { KeyPress, WindowNews } from '../link-messages.ts';
import { isAgentKey } from './stray-keys.ts';

const isMac = navigator.platform.startsWith('Mac');

/** With Control or Command held: what text fields know, a new start of the page, and on macOS what hides or ends a program. */
const LEFT_TO_BROWSER = isMac ? /[acvxzrhmq]/i : /[acvxyzr]/i;

export function followKeys(
  tell: (news: WindowNews) => void,
  acceleratorOf: (keys: string) => string | undefined,
): void {
  const takeAccelerator = (event: KeyboardEvent) => {
    const accelerator = event.isTrusted && !event.isComposing && acceleratorOf(heldKeys(event));
    if (!accelerator) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!event.repeat) tell({ kind: 'accelerator', accelerator });
  };
  addEventListener('keydown', (event) => isAlone(event) || takeAccelerator(event), { capture: true });
  afterPage((event) => {
    if (isAlone(event)) takeAccelerator(event);
    if (isBrowserCommand(event)) event.preventDefault();
  });
}

/** In a foreign page that a window shows: what it leaves over is told, and may be a key of the application. */
export function followGuestKeys(tell: (keys: string, press: KeyPress) => void): void {
  afterPage((event) => {
    if (isBrowserCommand(event)) event.preventDefault();
    const isTyped = isAlone(event) && !/^F\d/.test(event.key);
    if (event.isTrusted && !isAgentKey(event) && !event.repeat && !isTyped) {
      const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
      tell(heldKeys(event), { key, code, ctrlKey, metaKey, altKey, shiftKey });
    }
  });
}

// A key alone, such as F10, belongs first to what has the focus: programs in a terminal use many of them.
const isAlone = ({ altKey, ctrlKey, metaKey }: KeyboardEvent): boolean => !altKey && !ctrlKey && !metaKey;

function afterPage(take: (event: KeyboardEvent) => void): void {
  const takeWhatIsLeft = (event: KeyboardEvent) => {
    if (!event.defaultPrevented && !event.isComposing) take(event);
  };
  // Listeners are called in the order of their coming, so this one comes anew for each key, after those of the page.
  const comeLast = () => {
    removeEventListener('keydown', takeWhatIsLeft);
    addEventListener('keydown', takeWhatIsLeft);
  };
  addEventListener('keydown', comeLast, { capture: true });
}

/** The modifiers' letters in order, and the key's code: the form in which the main process names them. */
function heldKeys({ altKey, ctrlKey, metaKey, shiftKey, keyCode }: KeyboardEvent): string {
  return `${altKey ? 'A' : ''}${ctrlKey ? 'C' : ''}${metaKey ? 'M' : ''}${shiftKey ? 'S' : ''}+${keyCode}`;
}

function isBrowserCommand(event: KeyboardEvent): boolean {
  const { key, altKey, shiftKey } = event;
  if (event.getModifierState('AltGraph')) return false; // types a character
  if (/^F(?:[1367]|12)$/.test(key)) return true;
  if (altKey && !isMac) return /^(?:Arrow(?:Left|Right)|Home|[a-z])$/i.test(key);
  if (!(isMac ? event.metaKey : event.ctrlKey)) return false;
  if (key === 'Delete') return shiftKey;
  if (/^[cr]$/i.test(key) && shiftKey) return true;
  return key.length === 1 && !LEFT_TO_BROWSER.test(key);
}
