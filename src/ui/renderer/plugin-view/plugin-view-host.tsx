/*
 * Shows a plugin's view in a pane, or a message in its place. The pane resolves its view key to a
 * view, a preparing flag and a sign-in error, and looks up the plugin's sign-in status in the same
 * store. The host turns that status into a generation number, which decides when the view is
 * mounted afresh.
 */
import { useSyncExternalStore } from 'react';
import { pluginViewLabel } from '../../../shared/plugin-view-label.ts';
import { McpAppCardView } from '../app-card/mcp-app-card-view.tsx';
import { useI18n } from '../i18n-provider.tsx';
import { EmptyState } from '../kit/empty-state.tsx';
import { PaneFrame } from '../shell/panes/pane-frame.tsx';
import { usePluginViewNavigation } from '../shell/plugin-view-navigation.ts';
import type { PluginViewEntry } from '../shell/plugin-views.ts';
import type { MainViewProps } from '../shell/slots.ts';
import { useWindowService } from '../shell/window-services.ts';
import { type PluginAuthStatus, useSignInGeneration } from './sign-in-status.ts';

export interface PluginViewHostProps {
  view: Pick<PluginViewEntry, 'payload'> | undefined;
  authStatus: PluginAuthStatus | undefined;
  authError: string | null;
  preparing?: boolean;
}

export function PluginViewHost({ view, authStatus, authError, preparing = false }: PluginViewHostProps) {
  const { t } = useI18n();
  // Called before the early return, so the hook runs on every render and goes on counting while a
  // message is shown.
  const generation = useSignInGeneration(authStatus);
  // A sign-in error hides a view that does exist. A new generation is a new key, so React discards
  // the card with its state and mounts another for the new user.
  if (view && !authError) return <McpAppCardView key={generation} payload={view.payload} originSessionId="" />;
  const reason = preparing ? 'be_pluginUiHost.pluginUiLoadingDesc' : 'be_pluginUiHost.pluginViewNotFound';
  return (
    <EmptyState
      align="center"
      className="size-full justify-center"
      role={authError ? 'alert' : 'status'}
      title={authError ?? t(reason)}
    />
  );
}

/** What a pane shows for the key of a plugin's view. */
export default function PluginPane({ viewKey }: MainViewProps) {
  const { locale } = useI18n();
  const plugins = useWindowService('pluginViews');
  const { authStatuses } = useSyncExternalStore(plugins.subscribe, plugins.getSnapshot);
  const { pluginPaneFor } = usePluginViewNavigation();
  const { view, preparing, authError } = pluginPaneFor(viewKey);
  // The plugin's id is the second part of the key: a key of the form x:y:z gives y. It also serves
  // as the title while there is no view.
  const pluginId = viewKey.split(':')[1]!;
  const entry = view as PluginViewEntry | undefined;
  return (
    <PaneFrame title={entry ? pluginViewLabel(entry, locale) : pluginId} icon="plugin">
      <PluginViewHost
        key={viewKey}
        view={entry}
        authStatus={authStatuses.get(pluginId) as PluginAuthStatus | undefined}
        {...{ authError, preparing }}
      />
    </PaneFrame>
  );
}
