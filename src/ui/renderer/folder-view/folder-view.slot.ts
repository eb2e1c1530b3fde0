/*
 * Registers the folder view with the shell as a main view whose code loads when first rendered.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';

export default defineSlots({
  mainViews: [
    {
      key: 'folder',
      order: 100,
      titleKey: 'sidebar.view.folder',
      icon: 'folder',
      ownFrame: true,
      view: lazy(() => import('./folder-view.tsx')),
    },
  ],
});
