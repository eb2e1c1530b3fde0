/*
 * Connects the window's services to MainToolbar, which gets everything as props. Stores are read
 * through useSyncExternalStore, so a change in one of them draws the toolbar again, and the
 * handlers lead back to the same stores. The navigation part is put together from the view
 * history, the plugin views and the project of the focused pane. The hooks stand inside the JSX as
 * well, so no condition or early return may come before them.
 */
import { use, useCallback, useSyncExternalStore } from 'react';
import { pluginViewLabel } from '../../../shared/plugin-view-label.ts';
import { pluginViewKeyFor } from '../../../shared/view-key.ts';
import { useI18n } from '../i18n-provider.tsx';
import { NotificationHistory } from '../notices/notification-history.tsx';
import { useOpenNotification } from '../notices/open-notification.ts';
import { useOpenSettings } from '../notices/open-settings.ts';
import { usePaneLayout } from '../shell/panes/pane-layout.ts';
import { useSlots } from '../shell/slot-lists.ts';
import { SlotViews } from '../shell/slot-views.tsx';
import { useWindowService, WindowServicesContext } from '../shell/window-services.ts';
import { chooseSettingsTab } from '../sidebar/places/settings-tab.ts';
import { type Place, useViewHistory } from '../sidebar/places/view-history.ts';
import { projectAt, useOpenProjects } from '../sidebar/projects/open-projects.ts';
import { useProjectPreferences } from '../sidebar/projects/project-preferences.ts';
import { viewPathSegments } from '../sidebar/places/view-path-segments.ts';
import { useAppUpdate } from './app-update.ts';
import { MainToolbar } from './main-toolbar.tsx';
import { toolbarNeighboursOf } from './neighbours.ts';
import type { ViewNav } from './view-path-nav.tsx';

export default function WindowToolbar() {
  const { state, inFlight, download, install, skip } = useAppUpdate();
  const updates = useWindowService('pluginUpdates');
  const bootstrap = useWindowService('bootstrapProgress');
  const openSettings = useOpenSettings();
  // The developer tools may be absent. Then onOpenDevTools is undefined.
  const { devTools } = toolbarNeighboursOf(use(WindowServicesContext));
  return (
    <MainToolbar
      viewNav={useViewNav()}
      notificationHistory={
        <NotificationHistory history={useWindowService('noticeCenter')} openerOf={useOpenNotification()} />
      }
      controls={<SlotViews slots={useSlots('toolbarStatus')} props={{}} />}
      onOpenDevTools={devTools?.open}
      appUpdateState={state}
      appUpdateInFlight={inFlight}
      onDownloadAppUpdate={() => void download()}
      onInstallAppUpdate={() => void install()}
      onSkipAppUpdate={() => void skip()}
      pluginUpdates={{
        updates: useSyncExternalStore(updates.subscribe, updates.getSnapshot),
        onReview: () => openSettings('marketplace'),
        onSkip: updates.skip,
      }}
      bootstrapStatus={{
        status: useSyncExternalStore(bootstrap.subscribe, bootstrap.getSnapshot),
        onDismiss: bootstrap.dismiss,
        onRetry: () => void bootstrap.retry(),
      }}
    />
  );
}

/**
 * Builds the labels and handlers for the path. It subscribes to the plugin views too, because
 * their names can arrive or change while the place stays the same.
 */
function useViewNav(): ViewNav {
  const { t, locale } = useI18n();
  const api = useWindowService('api');
  const navigation = useWindowService('viewNavigation');
  const plugins = useWindowService('pluginViews');
  const { views } = useSyncExternalStore(plugins.subscribe, plugins.getSnapshot);
  const { here, backTo, forwardTo, canGoBack, canGoForward, goBack, goForward } = useViewHistory();
  const sessionProject = useProjectInUse();

  const names = {
    t,
    sessionProject,
    // Gives undefined for a key that no current plugin view has, and leaves it to viewPathSegments
    // to deal with that.
    pluginViewLabel: (viewKey: string) => {
      const view = views.find((entry) => pluginViewKeyFor(entry) === viewKey);
      return view && pluginViewLabel(view, locale);
    },
  };
  // Another place may belong to another project: it goes by the name of its view.
  const labelOf = (place: Place | null) =>
    place ? viewPathSegments(place, { ...names, sessionProject: undefined }).at(-1)?.label : undefined;
  // Back and forward take just the last segment of their place as label, while the breadcrumb
  // shows all segments of the current one. With no place to go to, the label is undefined and the
  // button falls back to its plain text.
  return {
    canGoBack,
    canGoForward,
    backLabel: labelOf(backTo),
    forwardLabel: labelOf(forwardTo),
    onBack: goBack,
    onForward: goForward,
    segments: viewPathSegments(here, names),
    onSelectSegment: ({ view, settingsTab }) => {
      // The tab is chosen before the view is opened, so the settings view finds the choice already
      // made. Targets without a tab leave the earlier choice alone.
      if (settingsTab) chooseSettingsTab(api, settingsTab);
      navigation.handleViewSelect(view);
    },
  };
}

/** The project of the conversation in the pane that is in use, by the name that the sidebar gives it. */
function useProjectInUse(): { projectName: string } | undefined {
  const chats = useWindowService('chatGroups');
  const { focusedId } = usePaneLayout();
  const { projects } = useOpenProjects();
  const { projectName } = useProjectPreferences();
  // useSyncExternalStore subscribes anew whenever it gets another function. The callback therefore
  // changes only with the store or the focused pane, not on each render.
  const subscribe = useCallback((listener: () => void) => chats.subscribe(focusedId, listener), [chats, focusedId]);
  // The pane in focus may have no conversation, and then there is no project either.
  const used = useSyncExternalStore(subscribe, () => chats.read(focusedId)?.currentSessionProject);
  const listed = projectAt(projects, used?.projectRoot);
  // A project in the open list goes by the name from the preferences. One that is not listed keeps
  // the name its session carries, and with neither name the result is undefined.
  const name = listed ? projectName(listed) : used?.projectName;
  return name ? { projectName: name } : undefined;
}
