/*
 * Registers the memory view, loaded lazily when first rendered, and the service through which it
 * is reached.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import { MemoryPlace } from './memory-place.ts';

export default defineSlots({
  services: [
    {
      key: 'memory-place',
      order: 30,
      // The callback selects 'memory', the same key the main view has below.
      create: ({ viewNavigation }) => ({
        memoryPlace: new MemoryPlace(() => viewNavigation.handleViewSelect('memory')),
      }),
    },
  ],
  mainViews: [
    {
      key: 'memory',
      order: 50,
      titleKey: 'sidebar.view.memory',
      icon: 'layers',
      view: lazy(() => import('./memory-view.tsx')),
    },
  ],
});
