/*
 * Sets up the sign-in statuses as a window service and registers the pane for plugin views. The
 * service follows the cards of the plugin store and writes its statuses back into that store.
 * Questions are repeated when the window gains focus and, for awaited plugins, on a timer.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { PluginAuthStatuses, type SignInCard } from './plugin-auth-statuses.ts';

const WAITING_MS = 5000;

function createPluginAuth({ api, pluginViews, viewNavigation }: WindowServices): Partial<WindowServices> {
  const { callPluginMethod } = api;
  const pluginAuth = new PluginAuthStatuses({ callPluginMethod, publish: pluginViews.setAuthStatuses });
  const follow = () => pluginAuth.follow(pluginViews.getSnapshot().cards as readonly SignInCard[]);
  pluginViews.subscribe(follow);
  // The subscription reports later changes; this call takes in the cards that are already there.
  follow();
  window.addEventListener('focus', pluginAuth.refreshAll);
  // The user signs in elsewhere, and the view that they asked for opens when that is done.
  setInterval(() => {
    // A plugin that is slower than the interval gets no second question, as refresh skips one that
    // is still being asked.
    for (const pluginId of viewNavigation.waitingFor) void pluginAuth.refresh(pluginId);
  }, WAITING_MS);
  return { pluginAuth };
}

export default defineSlots({
  services: [{ key: 'plugin-auth', order: 12, create: createPluginAuth }],
  mainViews: [
    {
      key: 'plugin',
      order: 200,
      titleKey: 'sidebar.pluginsLabel',
      icon: 'plugin',
      ownFrame: true,
      view: lazy(() => import('./plugin-view-host.tsx')),
    },
  ],
});
