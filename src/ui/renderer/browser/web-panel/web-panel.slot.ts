/*
 * Adds the browser's services and its main view to the shell; the code of the view is loaded when
 * it is first rendered, because its import sits inside lazy.
 */
import { lazy } from 'react';
import { defineSlots } from '../../shell/slot-lists.ts';
import { BrowserWorkspaceStore } from '../workspace/browser-workspace-store.ts';
import { TabThumbnailScheduler } from '../workspace/tab-thumbnail-scheduler.ts';
import { connectPageOwners } from './page-owners.ts';

export default defineSlots({
  services: [
    {
      key: 'browser-workspace',
      order: 5,
      create: ({ api: { browserWorkspace } }) => ({
        browserWorkspace: new BrowserWorkspaceStore(browserWorkspace),
        tabThumbnails: new TabThumbnailScheduler(browserWorkspace),
      }),
    },
    {
      key: 'page-owners',
      order: 30,
      create(services) {
        // Called for its effect alone: the empty object adds no service.
        connectPageOwners(services);
        return {};
      },
    },
  ],
  mainViews: [
    {
      key: 'web',
      order: 80,
      titleKey: 'sidebar.view.web',
      icon: 'globe',
      ownFrame: true,
      view: lazy(() => import('./web-pane.tsx')),
    },
  ],
});
