/*
 * Offers the tour store as a window service and its view as an overlay, loaded when first
 * rendered.
 */
import { lazy } from 'react';
import { defineSlots } from '../slot-lists.ts';
import { TourStore } from './tour-store.ts';

export default defineSlots({
  services: [{ key: 'tour', order: 50, create: ({ api }) => ({ tour: new TourStore(api.tour) }) }],
  overlays: [{ key: 'tour', order: 70, view: lazy(() => import('./spotlight-tour.tsx')) }],
});
