import { lazy } from 'react';
import { defineSlots } from '../../shell/slot-lists.ts';
import { connectPageOwners } from './page-owners.ts';

export default defineSlots({
  services: [
    {
      key: 'page-owners',
      order: 30,
      create(services) {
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
