/*
 * Joins the tab authority to the running app. Its link turns what the authority has to say into
 * messages to app windows, its persistence keeps the bindings in the main window's stored layout,
 * and a window that closes has its tabs released. Windows are looked up by id at each sending, so
 * no window object is held here beyond its life.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { Emitter } from '../../../shared/event.ts';
import type { BootstrapContext } from '../../composition/service-map.ts';
import { need } from '../../composition/service-map.ts';
import { currentAgentObservationIdentity } from '../../conversation/agent-observation.ts';
import { emit } from '../../ipc/handle.ts';
import { appWindowById, mainWindow, onAppWindowClosed } from '../../windows/app-windows.ts';
import type { BrowserTabAuthority, BrowserTabLink } from '../contracts.ts';
import { createTabAuthority } from './tab-authority.ts';
import type { TabBindingPersistence } from './workspace-bindings.ts';

const { browser } = CHANNELS;

const controlSent = new Emitter<number>();

/** A window has been told of other tabs, or of a change in one. */
export const onBrowserControlSent = controlSent.event;

const link: BrowserTabLink = {
  // False tells the authority that no document is there to carry the operation out.
  sendTabOp(windowId, operation) {
    const window = appWindowById(windowId);
    if (!window || window.contents.destroyed) return false;
    emit(window, browser.tabOp, operation);
    return true;
  },
  sendControl(windowId, state) {
    emit(appWindowById(windowId), browser.control, state);
    // Fired after the sending, so a listener hears of a state that has already gone out.
    controlSent.fire(windowId);
  },
  sendBindings: (windowId, state) => emit(appWindowById(windowId), browser.sessionBindingsChanged, state),
  isWindowFocused: (windowId) => appWindowById(windowId)?.focused === true,
};

export function startTabAuthority(context: BootstrapContext): BrowserTabAuthority {
  const authority = createTabAuthority({
    link,
    persistence: bindingsInSettings(context),
    currentTurn: currentAgentObservationIdentity,
  });
  onAppWindowClosed(({ id }) => authority.releaseWindow(id));
  return authority;
}

// One layout is stored: that of the main window.
function bindingsInSettings(context: BootstrapContext): TabBindingPersistence {
  const { settingsService, memoryManager, sideChatMemoryManager, subAgentMemoryManager } = need(
    context,
    ...(['settingsService', 'memoryManager', 'sideChatMemoryManager', 'subAgentMemoryManager'] as const),
  );
  const stores = [memoryManager.sessions, sideChatMemoryManager.sessions, subAgentMemoryManager.sessions];
  // Looked up at each call, since the main window and its layout can change. For another window it
  // is undefined: load then yields nothing and save writes nothing.
  const layoutOf = (windowId: number) =>
    mainWindow()?.id === windowId ? settingsService.get('system').mainLayout : undefined;
  return {
    load: layoutOf,
    // The bindings go into the layout as it is stored now, not into the one given out by load, so
    // changes made to it in between are kept.
    async save(windowId, withBindings) {
      const layout = layoutOf(windowId);
      if (layout) await settingsService.patch({ system: { mainLayout: withBindings(layout) } });
    },
    // Either trace in any of the three stores is enough.
    sessionExists: (sessionId) =>
      stores.some((store) => store.hasSessionTranscript(sessionId) || store.hasSessionMetadataFile(sessionId)),
    legacyPaneSession: (tabId) => sideChatMemoryManager.sessions.findPaneSession(tabId),
  };
}
