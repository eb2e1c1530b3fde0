import type { FloatingFrame } from '../../../desktop/link-messages.ts';
import type { AppWindow, NativeView, PageContents } from '../../../desktop/types.ts';
import { t } from '../../../i18n/translate.ts';
import { createLogger } from '../../logging/logger.ts';
import { registerEditableContextMenu } from '../../menus/editable-context-menu.ts';
import type { BrowserTabAuthority } from '../contracts.ts';

const log = createLogger('browser');

interface PopupNeeds {
  readonly tabs: BrowserTabAuthority;
  readonly wire: (popup: PageContents, owner: AppWindow) => void;
}

/** Small pages that others open, to sign in for example. Each lies over its window in a frame that names its site. */
export class BrowserPopups {
  readonly #needs: PopupNeeds;

  constructor(needs: PopupNeeds) {
    this.#needs = needs;
  }

  open(opener: PageContents, view: NativeView, owner: AppWindow): void {
    const { tabs, wire } = this.#needs;
    const { contents } = view;
    try {
      wire(contents, owner);
    } catch (error) {
      log.warn({ err: error }, 'a popup was closed: its window has gone');
      return view.close();
    }
    let hasFocus = false;
    contents.on('focus', () => (hasFocus = true));
    contents.on('blur', () => (hasFocus = false));
    const handle = tabs.registerPopup(opener.id, contents, {
      select: async () => hasFocus || focusBrowserPopup(view, owner),
      close: () => view.close(),
      title: () => contents.title(),
    });
    if (handle === null) return view.close();

    view.float(frameOf(contents));
    contents.on('did-navigate', () => view.float(frameOf(contents)));
    contents.on('destroyed', () => view.close()); // its frame goes with it
    const mode = () => tabs.liveTabInWindow(handle, owner.id)?.controlMode;
    registerEditableContextMenu(contents, owner, { allowsNativeContextMenu: () => mode() === 'human' });
    contents.on('context-menu', ({ x, y }) => {
      if (mode() === 'human') return;
      this.#showMenu(handle, contents, owner, { x, y }).catch((error: unknown) => {
        log.warn({ err: error }, 'the menu of a popup was not shown');
      });
    });
  }

  // The tabs of a window have their buttons for this. A popup has this menu.
  async #showMenu(handle: string, popup: PageContents, owner: AppWindow, at: { x: number; y: number }): Promise<void> {
    const { tabs } = this.#needs;
    const origin = await owner.guestOrigin(popup);
    const tab = tabs.liveTabInWindow(handle, owner.id);
    if (!origin || tab?.guest !== popup) return;
    const isPaused = tab.controlMode === 'human-paused';
    const item = {
      label: t(isPaused ? 'agentBrowser.resume' : 'agentBrowser.stop'),
      click: () => {
        if (isPaused) tabs.resumePopup(owner.id, handle);
        else tabs.pausePopup(owner.id, handle);
      },
    };
    await owner.dialogs.popupMenu([item], origin.x + at.x, origin.y + at.y);
  }
}

/** The site, not the title: that is the page's own word, and it may ask for a password. */
function frameOf(page: PageContents): FloatingFrame {
  const url = URL.parse(page.url());
  return { title: url?.host ? url.host : page.url(), closeLabel: t('desktopShell.closePopup') };
}

const FOCUS_MS = 3000;

/** True once the page has the keyboard. */
async function focusBrowserPopup(view: NativeView, owner: AppWindow): Promise<boolean> {
  const { contents } = view;
  if (contents.destroyed || owner.destroyed) return false;
  const focused = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => focused.resolve(false), FOCUS_MS);
  const stops = [
    contents.on('focus', () => focused.resolve(true)),
    contents.on('destroyed', () => focused.resolve(false)),
  ];
  view.float(frameOf(contents)); // before the other popups
  if (!owner.focused) owner.show();
  contents.focus();
  try {
    return await focused.promise;
  } finally {
    clearTimeout(timer);
    for (const stop of stops) stop();
  }
}
