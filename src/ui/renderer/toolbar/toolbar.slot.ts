/*
 * Creates the toolbar's stores as services of the window and registers the view that shows them.
 * The stores get the window's api, and the view reads them back as window services.
 */
import { t } from '../../../i18n/runtime.ts';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { AppUpdate } from './app-update.ts';
import { BootstrapProgress } from './bootstrap-progress.ts';
import { PluginUpdates, type UpdateEvents } from './plugin-updates.ts';
import WindowToolbar from './window-toolbar.tsx';
import { Zoom } from './zoom.ts';

function createToolbar({ api, startSettings, notify }: WindowServices): Partial<WindowServices> {
  // The cast admits that the api may lack this part, in which case PluginUpdates is given
  // undefined.
  const { gitMarketplace } = api as { gitMarketplace?: UpdateEvents };
  return {
    appUpdate: new AppUpdate(api, () => notify({ severity: 'info', message: t('app.manualInstallRequiredToast') })),
    bootstrapProgress: new BootstrapProgress(api),
    pluginUpdates: new PluginUpdates(gitMarketplace),
    zoom: new Zoom(api, startSettings.appearance.zoomLevel),
  };
}

export default defineSlots({
  services: [{ key: 'toolbar', order: 3, create: createToolbar }],
  toolbar: [{ key: 'toolbar', order: 10, view: WindowToolbar }],
});
