/*
 * Registers the insights view among the main views, with its code loaded on first render.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';

export default defineSlots({
  mainViews: [
    {
      key: 'insights',
      order: 70,
      titleKey: 'sidebar.view.insights',
      icon: 'zap',
      view: lazy(() => import('./insights-view.tsx')),
    },
  ],
});
