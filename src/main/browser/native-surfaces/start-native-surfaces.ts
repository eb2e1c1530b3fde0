/*
 * Connects the page host to the rest of the app: questions about tabs go to the tab authority, and
 * state goes out as messages to the window. The window is looked up by its id for each message, so
 * none is held here.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { AppWindow, PageContents } from '../../../desktop/types.ts';
import { emit } from '../../ipc/handle.ts';
import { appWindowById } from '../../windows/app-windows.ts';
import type { BrowserTabAuthority } from '../contracts.ts';
import { BrowserNativeSurfaceHost } from './native-surface-host.ts';

const { browser } = CHANNELS;

interface NativeSurfaceNeeds {
  tabs: BrowserTabAuthority;
  /** Makes the page one of the web browser. */
  attach: (page: PageContents, window: AppWindow) => void;
}

export const startNativeSurfaces = ({ tabs, attach }: NativeSurfaceNeeds): BrowserNativeSurfaceHost =>
  new BrowserNativeSurfaceHost({
    attach,
    windowForId: appWindowById,
    authorizeCreate: (...request) => tabs.authorizeNativeSurface(...request),
    bind: (windowId, request) => tabs.bindTab(windowId, request),
    // Only what the user does on purpose takes the page from an agent, which moves the focus itself.
    userFocus: (pageId, explicit = false) => {
      // A focus report without the flag ends here, so a page focused by a program does not count
      // as user input.
      if (explicit) tabs.userInput(pageId);
    },
    userNavigate(windowId, tabId) {
      const tab = tabs.liveRendererTab(windowId, tabId);
      // Reached only while the tab is still live; otherwise the navigation pauses nothing.
      if (tab) tabs.pauseRecord(tab, true);
    },
    inputStateChanged: (windowId, state) => emit(appWindowById(windowId), browser.nativeInputState, state),
    changed: (windowId, surface, tabId) =>
      emit(appWindowById(windowId), browser.nativeSurfaceChanged, { tabId, surface }),
  });
