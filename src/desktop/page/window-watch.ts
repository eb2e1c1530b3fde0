// What only the page can know of its window: how it stands, which keys and wheels it gets, where its links lead.
import type { WindowNews } from '../link-messages.ts';
import { followContextMenu } from './context-menu.ts';

declare class IdleDetector extends EventTarget {
  readonly screenState: 'locked' | 'unlocked' | null;
  start(options: { threshold: number }): Promise<void>;
}

export function followWindow(
  tell: (news: WindowNews) => void,
  acceleratorOf: (keys: string) => string | undefined,
): void {
  const changed = () => tell({ kind: 'state', focused: document.hasFocus(), visible: !document.hidden });
  for (const name of ['resize', 'focus', 'blur', 'pageshow', 'move']) addEventListener(name, changed);
  document.addEventListener('visibilitychange', changed);
  // Closing asks the page first, which asks the application: it may hold the window.
  addEventListener('beforeunload', (event) => event.preventDefault());

  const takeAccelerator = (event: KeyboardEvent) => {
    const accelerator = event.isTrusted && !event.isComposing && acceleratorOf(heldKeys(event));
    if (!accelerator) return;
    event.preventDefault(); // the browser has keys of its own for many of them
    event.stopImmediatePropagation();
    if (!event.repeat) tell({ kind: 'accelerator', accelerator });
  };
  // A key alone, such as F10, belongs first to what has the focus: programs in a terminal use many of them.
  const isAlone = ({ altKey, ctrlKey, metaKey }: KeyboardEvent) => !altKey && !ctrlKey && !metaKey;
  addEventListener('keydown', (event) => isAlone(event) || takeAccelerator(event), { capture: true });
  addEventListener('keydown', (event) => isAlone(event) && !event.defaultPrevented && takeAccelerator(event));
  followContextMenu((menu) => tell({ kind: 'menu', menu }));
  addEventListener(
    'wheel',
    (event) => {
      if (!event.ctrlKey || !event.isTrusted) return; // a pinch arrives in the same way
      event.preventDefault();
      if (event.deltaY) tell({ kind: 'zoom', direction: event.deltaY < 0 ? 'in' : 'out' });
    },
    { capture: true, passive: false },
  );
  addEventListener('click', (event) => {
    if (event.defaultPrevented) return; // the page follows the link in its own way
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute('download')) return;
    if (link.protocol === 'javascript:' || (link.origin === location.origin && !/^_blank$/i.test(link.target))) return;
    event.preventDefault();
    tell({ kind: 'open', url: link.href });
  });

  const idle = typeof IdleDetector === 'function' ? new IdleDetector() : undefined;
  idle?.addEventListener('change', () => tell({ kind: 'screen', locked: idle.screenState === 'locked' }));
  idle?.start({ threshold: 60_000 }).catch(() => {}); // this system doesn't tell
}

/** The modifiers' letters in order, and the key's code: the form in which the main process names them. */
function heldKeys({ altKey, ctrlKey, metaKey, shiftKey, keyCode }: KeyboardEvent): string {
  return `${altKey ? 'A' : ''}${ctrlKey ? 'C' : ''}${metaKey ? 'M' : ''}${shiftKey ? 'S' : ''}+${keyCode}`;
}
