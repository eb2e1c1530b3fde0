import type { AppWindow, NativeView, PageContents } from '../../../desktop/types.ts';
import { t } from '../../../i18n/translate.ts';
import { createLogger } from '../../logging/logger.ts';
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
    const handle = tabs.registerPopup(opener.id, contents, {
      select: () => this.#select(view, owner),
      close: () => view.close(),
      title: () => contents.title(),
    });
    if (handle === null) return view.close();

    const show = () => view.float({ title: siteOf(contents), closeLabel: t('desktopShell.closePopup') });
    show();
    contents.on('did-navigate', show);
    contents.on('destroyed', () => view.close()); // its frame goes with it
    contents.on('context-menu', ({ x, y }) => {
      this.#showMenu(handle, contents, owner, { x, y }).catch((error: unknown) => {
        log.warn({ err: error }, 'the menu of a popup was not shown');
      });
    });
  }

  async #select(view: NativeView, owner: AppWindow): Promise<boolean> {
    if (view.contents.destroyed || owner.destroyed) return false;
    if (!owner.focused) owner.show();
    view.contents.focus();
    return true;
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
      enabled: isPaused || tab.controlMode === 'agent-active',
      click: () => {
        if (isPaused) tabs.resumePopup(owner.id, handle);
        else tabs.pausePopup(owner.id, handle);
      },
    };
    await owner.dialogs.popupMenu([item], origin.x + at.x, origin.y + at.y);
  }
}

function siteOf(page: PageContents): string {
  const url = URL.parse(page.url());
  return url?.host ? url.host : page.url();
}
