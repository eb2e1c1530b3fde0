/*
 * Creates the services of the window's shell and wires them to each other. A restored layout fills
 * both the surfaces and the panes before the keeper that saves them is made. Plugin facts flow
 * from the plugin views into the navigation, which acts on the focused pane. Layout and sidebar
 * save through one shared writer. Some services, such as notifications, projects and sessions, are
 * looked up at the time of use, so they may be missing or arrive after this function has run.
 */
import { t } from '../../../i18n/runtime.ts';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { formatIpcError } from '../format-ipc-error.ts';
import { patchSettings } from '../hooks/patch-settings.ts';
import { chooseSettingsTab } from '../sidebar/places/settings-tab.ts';
import { ArrangementWriter } from './arrangement-writer.ts';
import { ConversationActions } from './conversation-actions.ts';
import { LayoutKeeper, paneStateOf, restoreMainLayout, surfacesOf } from './panes/layout-keeper.ts';
import { MainSurfaces } from './surfaces/main-surfaces.ts';
import { PaneLayout } from './panes/pane-layout.ts';
import { PluginViewNavigation } from './plugin-view-navigation.ts';
import { PluginViews } from './plugin-views.ts';
import { SideTabSinks } from './surfaces/side-tab-sinks.ts';
import { SidebarState } from './sidebar-state.ts';
import { defineSlots } from './slot-lists.ts';
import { SurfaceCommands } from './surfaces/surface-commands.ts';
import type { WindowServices } from './window-services.ts';

function createShell(services: WindowServices): Partial<WindowServices> {
  const { api, startSettings, browserTabs: pages, chatGroups } = services;
  const { system } = startSettings;
  const restored = restoreMainLayout(system.mainLayout);

  const notify = (severity: 'warning' | 'error', message: string) => {
    services.notify?.({ severity, message });
  };
  const arrangement = new ArrangementWriter({
    save: (patch) => patchSettings(api, patch),
    onWaiting: (error) => {
      console.warn('[qor] the arrangement of the window waits to be saved:', error);
      notify('warning', t('app.arrangementWaiting'));
    },
  });

  const surfaces = new MainSurfaces(pages);
  if (restored) surfacesOf(restored).forEach(surfaces.adopt);
  const layout = new PaneLayout(restored && paneStateOf(restored, system.activeView));
  layout.onPaneClosed((paneId) => {
    // The pane is closed whatever comes of this; a failed release is only logged.
    const released = api.chatGroup(paneId).chatGroupRelease();
    released.catch((error: unknown) => console.warn('[qor] a closed pane kept its conversation:', error));
  });
  const sinks = new SideTabSinks();
  /** A conversation without a project works in the application's own workspace. */
  const ownWorkspace = () => services.projects?.getSnapshot().projects.find(({ isDefault }) => isDefault)?.projectRoot;
  // Undefined means that the pane has no chat, or that no default project is known. A chat without
  // a project gets the root of the default one.
  const projectRootOf = (paneId: string) => {
    const chat = chatGroups.read(paneId);
    return chat ? (chat.currentSessionProject.projectRoot ?? ownWorkspace()) : undefined;
  };

  const conversations = new ConversationActions({
    api,
    layout,
    chats: chatGroups,
    sessions: () => services.sessionsList?.getSnapshot().sessions ?? [],
    refreshSessions: async () => services.sessionsList?.refreshSessions(),
    onNoRoom: () => notify('warning', t('app.newPaneNoRoom')),
    onFailed: ({ error, message }) => notify('error', formatIpcError(error, message)),
  });
  const plugins = new PluginViews(api);
  // The focused pane is read at the time of the call. A view that waited for a sign-in therefore
  // opens in the pane focused by then, which may not be the one it was chosen from.
  const setActiveView = (view: string) => layout.setPaneContent(layout.getSnapshot().focusedId, { view });
  const activeView = () => layout.contentOf(layout.getSnapshot().focusedId).view;
  const navigation = new PluginViewNavigation({
    callPluginMethod: api.callPluginMethod,
    refreshAuthStatus: (pluginId) => services.pluginAuth?.refresh(pluginId),
    activeView,
    setActiveView,
    pushError: (message) => notify('error', message),
    t,
  });
  // Until the lists are loaded they are empty, and following them would send a restored plugin
  // view home as if its plugin were gone. Subscribing comes before the first refresh, so its
  // result is not missed.
  plugins.subscribe(() => {
    if (plugins.getSnapshot().loaded) navigation.follow(plugins.getSnapshot());
  });
  void plugins.refresh();
  // The settings tab is chosen before the view, so that the settings are told their tab before
  // they are opened.
  api.onViewActivate((view, settingsTab) => {
    if (settingsTab) chooseSettingsTab(api, settingsTab as SettingsTab);
    navigation.handleViewSelect(view);
  });

  const keeper = new LayoutKeeper(
    {
      layout,
      surfaces,
      sinks,
      projectRootOf,
      currentUrl: (tabId) => pages?.currentUrl(tabId),
      // Without browser pages there is nothing to listen to, but the keeper still gets a function
      // to call when it stops.
      onPagesChanged: (listener) => pages?.subscribe(listener) ?? (() => {}),
      save: (mainLayout, activeView) => arrangement.write({ mainLayout, activeView }),
    },
    restored,
  );
  // The page is about to go away, so the keeper is told to flush now and not at some later time.
  window.addEventListener('pagehide', keeper.flush);

  return {
    mainSurfaces: surfaces,
    paneLayout: layout,
    sideTabSinks: sinks,
    conversationActions: conversations,
    surfaceCommands: new SurfaceCommands({
      surfaces,
      layout,
      sinks,
      pages,
      conversations,
      projectRootOf,
      isProjectOpen: (root) => services.projects?.get(root) !== undefined,
      notify: (text) => notify('warning', t(text)),
    }),
    layoutKeeper: keeper,
    sidebar: new SidebarState(system, arrangement.write),
    pluginViews: plugins,
    viewNavigation: navigation,
  };
}

export default defineSlots({ services: [{ key: 'shell', order: 10, create: createShell }] });
