/*
 * Registers the project home as a main view whose code loads when it is first rendered.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';

export default defineSlots({
  mainViews: [
    {
      key: 'project-home',
      order: 10,
      titleKey: 'sidebar.view.projectHome',
      icon: 'home',
      view: lazy(() => import('./project-home-view.tsx')),
    },
  ],
});
