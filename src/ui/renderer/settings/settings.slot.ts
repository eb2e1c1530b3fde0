/*
 * Registers the settings view as a main view whose code is loaded on first render.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';

export default defineSlots({
  mainViews: [
    {
      key: 'settings',
      order: 90,
      titleKey: 'sidebar.view.settings',
      icon: 'settings',
      view: lazy(() => import('./settings-view.tsx')),
    },
  ],
});
