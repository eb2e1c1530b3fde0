/*
 * Builds the user's side of the browser: gives the workspace service its access to tabs, windows,
 * dialogs and the desktop, and joins it to the guests and the partition. States go out from the
 * service to their window on the changed channel, while downloads and permission requests come in
 * from the partition. A permission request may lead to a dialog in the window that shows the
 * guest, and an error on the way counts as a refusal. Both services exist before the partition's
 * listeners are set, since those call into them.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { DesktopHostServices } from '../../composition/host-services.ts';
import { t } from '../../../i18n/translate.ts';
import { BROWSER_PARTITION } from '../../../shared/browser-partition.ts';
import { emit } from '../../ipc/handle.ts';
import { createLogger } from '../../logging/logger.ts';
import { appWindowById } from '../../windows/app-windows.ts';
import type { BrowserTabAuthority } from '../contracts.ts';
import { BrowserGuests } from '../guests/browser-guests.ts';
import { onBrowserControlSent } from '../tabs/start-tab-authority.ts';
import type { PermissionPrompt } from './site-permissions.ts';
import { BrowserWorkspaceService } from './workspace-service.ts';
import { BrowserWorkspaceStore } from './workspace-store.ts';

const log = createLogger('browser-workspace');

export interface BrowserWorkspaceServices {
  /** The user's bookmarks, history, site rules and downloads, and pictures of his tabs. */
  browserWorkspace: BrowserWorkspaceService;
  /** Takes care of every page of the web browser. */
  browserGuests: BrowserGuests;
}

interface WorkspaceNeeds {
  readonly tabs: BrowserTabAuthority;
  readonly desktop: Pick<DesktopHostServices, 'getAuthPartition' | 'copyImage'>;
}

export function startBrowserWorkspace({ tabs, desktop }: WorkspaceNeeds): BrowserWorkspaceServices {
  const partition = desktop.getAuthPartition(BROWSER_PARTITION);
  const browserWorkspace = new BrowserWorkspaceService({
    store: new BrowserWorkspaceStore(),
    // What the tab authority calls a document id is the generation here. A live tab that has no
    // guest counts as none, so callers find no page to work on.
    liveTab(windowId, tabId) {
      const tab = tabs.liveRendererTab(windowId, tabId);
      return tab?.guest ? { guest: tab.guest, documentGeneration: tab.documentId } : undefined;
    },
    listTabs: (windowId) =>
      tabs.controlState(windowId).tabs.flatMap(({ rendererTabId, url, title }) => {
        // A tab without a renderer id, or whose id leads to no live tab, gives an empty list,
        // which flatMap drops.
        const live = rendererTabId === null ? undefined : tabs.liveRendererTab(windowId, rendererTabId);
        return live && rendererTabId !== null
          ? [{ tabId: rendererTabId, documentGeneration: live.documentId, url, title }]
          : [];
      }),
    permissionContext(guestId) {
      const tab = tabs.tabOfGuest(guestId);
      if (!tab?.guest || !tabs.isLive(tab)) return undefined;
      // The address is read at each call, so a second look after a dialog sees a page that has
      // gone on meanwhile.
      return { guestId, windowId: tab.windowId, documentGeneration: tab.documentId, url: tab.guest.url() };
    },
    // A window that is gone counts as hidden.
    isWindowVisible: (windowId) => appWindowById(windowId)?.visible === true,
    promptPermission,
    // While this is false the site policy refuses fullscreen without a question, and each state
    // reports it under its capabilities.
    fullscreenAvailable: () => false, // no window lends its screen to a page
    copyImage: (png) => desktop.copyImage(png),
    forgetNotifications: (origin) => partition.forgetNotifications(origin),
    onError: (error) => log.warn({ err: error }, 'browser workspace operation failed'),
  });
  browserWorkspace.onChanged(({ windowId, state }) =>
    emit(appWindowById(windowId), CHANNELS.browserWorkspace.changed, state),
  );
  onBrowserControlSent((windowId) => browserWorkspace.tabsChanged(windowId));

  const browserGuests = new BrowserGuests({ tabs, workspace: browserWorkspace });
  partition.onDownload((download) => browserGuests.admitDownload(download));
  partition.onPermission(async ({ contents, permission, url }) => {
    try {
      // Awaited here because a bare return would let a rejection slip past the catch, and the page
      // would get an error in place of a refusal.
      return await browserWorkspace.requestPermission(contents, permission, url);
    } catch (error) {
      log.warn({ err: error, permission }, 'browser permission request failed');
      return false;
    }
  });
  return { browserWorkspace, browserGuests };
}

async function promptPermission({ windowId, origin, permissions }: PermissionPrompt): Promise<boolean> {
  const window = appWindowById(windowId);
  // Nobody would see the question, so it is answered with no.
  if (!window?.visible) return false;
  const names = permissions.map((permission) => t(`browserWorkspace.permission.${permission}`)).join(', ');
  // Button 0 blocks, and is also the default and the answer when the dialog is cancelled, so only
  // a deliberate choice of button 1 allows.
  const { button } = await window.dialogs.showMessage({
    title: t('browserWorkspace.permissionPrompt.title'),
    detail: t('browserWorkspace.permissionPrompt.message', { origin, permissions: names }),
    buttons: [t('browserWorkspace.permissionPrompt.block'), t('browserWorkspace.permissionPrompt.allowOnce')],
    defaultButton: 0,
    cancelButton: 0,
  });
  // The dialog may stand open for long. Its answer counts only while the window is still visible
  // and the id still leads to the same window object.
  return button === 1 && window.visible && appWindowById(windowId) === window;
}
