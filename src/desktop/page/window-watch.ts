// What only the page can know of its window: how it stands, which keys and wheels it gets, where its links lead.
import type { WindowNews } from '../link-messages.ts';
import { followContextMenu } from './context-menu.ts';
import { dropStrayKeys } from './stray-keys.ts';
import { followKeys } from './window-keys.ts';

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

  dropStrayKeys(); // before anybody else hears of them
  followKeys(tell, acceleratorOf);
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

  // A panel's page lies in a frame, where starting one crashes the browser's page process. Its window tells already.
  const idle = top === self && typeof IdleDetector === 'function' ? new IdleDetector() : undefined;
  idle?.addEventListener('change', () => tell({ kind: 'screen', locked: idle.screenState === 'locked' }));
  idle?.start({ threshold: 60_000 }).catch(() => {}); // this system doesn't tell
}
